import { getFileName } from '../../host/file-names';
import { read_file } from '../../host/files';
import type { PhotoItem } from '../../host/photo-library';

/** The ways to a file on the phone. */
export const file_ways = [
  { value: 'take_photo', text: 'Tomar Foto', icon: { name: 'camera-alt', size: 25 } },
  {
    value: 'select_photo',
    text: 'Seleccionar de galería',
    icon: { name: 'add-photo-alternate', size: 25 },
  },
  { value: 'select_file', text: 'Seleccionar archivo', icon: { name: 'picture-as-pdf', size: 25 } },
] as const;

/** A file that the phone has read: the core takes its content as it is. */
export interface NativeFileValue {
  /** Base64 without a "data:" header. */
  data: string;
  type: string;
  name: string;
  readed: true;
  /** In bytes. */
  size?: number;
}

/** Nothing when it can't be read. */
export async function read_picked_file(
  uri: string,
  type: string,
  name: string,
): Promise<NativeFileValue | undefined> {
  try {
    const { data, size } = await read_file(uri);
    return { data, type, name, readed: true, size };
  } catch (error) {
    console.warn('A picked file could not be read', error);
  }
}

export const name_of_photo = ({ image, type }: PhotoItem['node']) =>
  image.filename || getFileName(image.uri, type);
