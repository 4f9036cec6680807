import type { Translate } from '../../hooks/translate';
import { getFileName } from '../../host/file-names';
import { read_file } from '../../host/files';
import type { PhotoItem } from '../../host/photo-library';

/** The ways to add a file on a phone. */
const ways = [
  { value: 'take_photo', text: 'Tomar Foto', icon: { name: 'camera-alt', size: 25 } },
  {
    value: 'select_photo',
    text: 'Seleccionar de galería',
    icon: { name: 'add-photo-alternate', size: 25 },
  },
  { value: 'select_file', text: 'Seleccionar archivo', icon: { name: 'picture-as-pdf', size: 25 } },
] as const;
export type FileWay = Omit<(typeof ways)[number], 'text'>;
export const file_ways = (translate: Translate) => ways.map(way => ({ ...way, text: translate(way.text) }));

/** A file whose content is already loaded. `readed` tells the core to take it as it is. */
export interface NativeFileValue {
  /** Base64 without a "data:" header. */
  data: string;
  type: string;
  name: string;
  readed: true;
  /** In bytes. */
  size?: number;
}

/** Reads a picked file. Undefined when that fails. */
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
