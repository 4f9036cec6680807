import { alert } from '../host/alerts';
import { mime_of } from '../host/file-names';
import { save_and_open } from '../host/files';

/** Saves and opens a file that a conversation has downloaded: the core hands it over as a data URL. */
export const nativeChatFileHandler =
  (translate: (text: string) => string) =>
  async (_response: unknown, data_url = '', name = 'attachment'): Promise<void> => {
    try {
      await save_and_open(name, data_url, mime_of(data_url));
    } catch (error) {
      console.warn('A file could not be opened', error);
      alert(translate('No application available to open this file.'));
    }
  };
