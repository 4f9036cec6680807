/*
 * Puts a text on the system clipboard through Expo's module.
 */
import * as Clipboard from 'expo-clipboard';

export async function write_clipboard(text: string): Promise<void> {
  await Clipboard.setStringAsync(text);
}
