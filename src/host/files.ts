import { File, Paths } from 'expo-file-system';
import { startActivityAsync } from 'expo-intent-launcher';
import * as Sharing from 'expo-sharing';
import { Platform } from 'react-native';
import { safe_file_name, without_header } from './file-names';
import { file_of_photo } from './photo-library';
import { with_system_sheet } from './system-sheet';

/** Android's FLAG_GRANT_READ_URI_PERMISSION: lets the viewer read the file while it is open. */
const grant_reading = 1;

/** Writes a file into the app's documents and opens it in a viewer. Rejects when no app can open it. */
export async function save_and_open(name: string, data: string, type?: string): Promise<void> {
  // Escape the name: the library leaves brackets as they are, which Android refuses in addresses.
  const file = new File(`${Paths.document.uri}/${encodeURIComponent(safe_file_name(name))}`);
  file.create({ overwrite: true });
  file.write(without_header(data), { encoding: 'base64' });
  if (Platform.OS === 'android') {
    const view = { data: file.contentUri, type, flags: grant_reading };
    await startActivityAsync('android.intent.action.VIEW', view);
    return;
  }
  if (!(await Sharing.isAvailableAsync())) throw new Error('No application opens this file');
  await with_system_sheet(() => Sharing.shareAsync(file.uri, { mimeType: type, dialogTitle: file.name }));
}

/** Deletes the files that were opened. The app has no others directly in its documents. */
export function delete_opened_files() {
  try {
    for (const file of Paths.document.list()) if (file instanceof File) file.delete();
  } catch (error) {
    console.warn('The opened files could not be deleted', error);
  }
}

/** Reads a file or a photo on the device: its content as base64, and its size in bytes. */
export async function read_file(uri: string): Promise<{ data: string; size: number }> {
  const file = new File(await file_of_photo(uri));
  return { data: await file.base64(), size: file.size ?? 0 };
}
