import { mime_of } from '../host/file-names';
import { save_and_open } from '../host/files';
import { show_toast } from '../ui';

/** For a file that could not be saved, or that no app opens. */
export function tell_unopened(error: unknown) {
  console.warn('A file could not be opened', error);
  show_toast({ type: 'error', text: 'No tienes ninguna aplicación para abrir este archivo.' });
}

/** The session's file handler: saves or opens what the core has downloaded. */
export async function download(_file: unknown, data_url: string, name: string): Promise<void> {
  try {
    await save_and_open(name, data_url, mime_of(data_url));
  } catch (error) {
    tell_unopened(error);
  }
}
