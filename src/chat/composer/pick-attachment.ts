import type { PickedFile } from '../../../core';
import { read_file } from '../../host/files';
import { pick_file } from '../../host/pick-file';

const office = 'application/vnd.openxmlformats-officedocument';

const types = [
  'image/*',
  'application/pdf',
  'application/msword',
  `${office}.wordprocessingml.document`,
  'application/vnd.ms-excel',
  `${office}.spreadsheetml.sheet`,
];

/** Lets the user pick a file of the device, and reads its content. Undefined if the user picks none. */
export async function pickAttachment(): Promise<PickedFile | undefined> {
  const file = await pick_file(types);
  if (!file) return;
  const { uri, type } = file;
  const { data, size } = await read_file(uri);
  const name = file.name || `attachment.${type.slice(type.lastIndexOf('/') + 1)}`;
  return { name, type, size, data: `data:${type};base64,${data}` };
}
