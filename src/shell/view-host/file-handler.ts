/*
 * Turns a download into a data URL, saves it under a fixed base name and opens it. A failure ends
 * in a toast and false, not in a rejected promise.
 */
import type { DownloadedFile } from '../../../core/session/types';
import type { Translate } from '../../hooks/translate';
import { extension_of, extension_of_type, mime_of } from '../../host/file-names';
import { save_and_open } from '../../host/files';
import { show_toast } from '../../ui';

function read_as_data_url(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** Saves a report or a download, and opens it. Returns true when both worked. The file can also come as a data URL. */
export const file_handler =
  (translate: Translate) =>
  async (file: DownloadedFile | false, data_url?: string, name?: string): Promise<boolean> => {
    try {
      const url = file ? await read_as_data_url(file.data) : (data_url ?? '');
      // The Blob's own type helps out when `mimetype` is empty. Without a file, `name` gives only
      // the extension. If none is found, the file becomes `report.bin`.
      const extension = file ? extension_of_type(file.mimetype || file.data.type) : extension_of(name ?? '');
      // Awaited inside the `try`, so that a rejection reaches the `catch`.
      await save_and_open(`report.${extension || 'bin'}`, url, mime_of(url));
      return true;
    } catch (error) {
      console.warn('A file could not be opened', error);
      show_toast({ type: 'error', text: translate('No tienes ninguna aplicación para abrir este archivo.') });
      return false;
    }
  };
