import { File, Paths } from 'expo-file-system';
import * as Sharing from 'expo-sharing';
import { safe_file_name, without_header } from './file-names';

/** Writes a file into the app's documents and offers the apps that can open it. Rejects when there is none. */
export async function save_and_open(name: string, data: string, type?: string): Promise<void> {
  const file = new File(Paths.document, safe_file_name(name));
  file.create({ overwrite: true });
  file.write(without_header(data), { encoding: 'base64' });
  if (!(await Sharing.isAvailableAsync())) throw new Error('No application opens this file');
  await Sharing.shareAsync(file.uri, { mimeType: type, dialogTitle: file.name });
}

/** Content as base64, and size in bytes, of a file on the device. */
export async function read_file(uri: string): Promise<{ data: string; size: number }> {
  const file = new File(uri);
  return { data: await file.base64(), size: file.size ?? 0 };
}
