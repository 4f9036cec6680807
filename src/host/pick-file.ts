import { getDocumentAsync } from 'expo-document-picker';
import { with_system_sheet } from './system-sheet';

interface PickedDocument {
  uri: string;
  name: string;
  type: string;
}

/** Lets the user choose one file in the system's picker. Undefined when the user cancels. */
export async function pick_file(types: string[]): Promise<PickedDocument | undefined> {
  const { assets } = await with_system_sheet(() =>
    getDocumentAsync({ type: types, copyToCacheDirectory: true, base64: false }),
  );
  const file = assets?.[0];
  return file && { uri: file.uri, name: file.name, type: file.mimeType ?? 'application/octet-stream' };
}

/** Lets the user choose an attachment: a photo or a PDF. */
export const pick_document = () => pick_file(['image/*', 'application/pdf']);
