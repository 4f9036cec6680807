import { extension_of, extension_of_type } from '../../host/file-names';
import { mime_of, save_and_open } from '../../host/files';
import { show_toast } from '../../ui';

function read_as_data_url(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** Writes a report or a download into a file and opens it. The core hands over either a file or a data URL. */
export async function fileHandler(file: Blob | false, data_url?: string, name?: string): Promise<void> {
  try {
    const url = data_url ?? (await read_as_data_url(file as Blob));
    const extension = data_url ? extension_of(name ?? '') : extension_of_type((file as Blob).type);
    await save_and_open(`report.${extension || 'bin'}`, url, mime_of(url));
  } catch (error) {
    console.warn('A file could not be opened', error);
    show_toast({ type: 'error', text: 'No tienes ninguna aplicación para abrir este archivo.' });
  }
}
