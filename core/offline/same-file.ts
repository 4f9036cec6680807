import { escape_text } from '../expr/common/html-scanner';
import { bare_id, same_id } from '../session/requests/answers';

/** A file as it was sent. Its content is a data URL. */
export interface SentFile {
  name: string;
  data: string;
  field?: unknown;
}

function bytes_in(data: string): number {
  const content = data.slice(data.indexOf(',') + 1);
  return (content.length * 3) / 4 - (/=*$/.exec(content)?.[0].length ?? 0);
}

const is_number = (value: unknown) => value !== '' && Number.isFinite(Number(value));

/** Whether a file in the list belongs to another field. Known only if the server gives the field's id. */
function hangs_elsewhere(row: { [name: string]: unknown }, field: unknown): boolean {
  const place = bare_id(row.field ?? row.related_field);
  return !!place && !!field && is_number(place) && is_number(field) && !same_id(place, field);
}

/**
 * Whether a file in a record's list is this one. Undefined when the list tells too little. The name isn't enough,
 * because all photos of a camera may have the same one.
 */
export function is_same_file(
  row: { [name: string]: unknown },
  { name, data, field }: SentFile,
): boolean | undefined {
  if (!Object.values(row).includes(name) || hangs_elsewhere(row, field)) return false;
  const [size] = Object.entries(row).flatMap(([key, value]) =>
    /size|bytes|length/i.test(key) && typeof value === 'number' && value > 0 ? value : [],
  );
  if (!size) return undefined;
  const sent = bytes_in(data);
  if (size === sent) return true;
  // The server may give the size in kilobytes.
  return [1000, 1024].some(unit => Math.abs(size - sent / unit) <= 1) ? undefined : false;
}

const picture_of = ({ name, data }: SentFile) =>
  data.startsWith('data:image/')
    ? `<img src="${escape_text(data)}" alt="${escape_text(name)}" style="max-width: 100%; max-height: 240px">`
    : '';

/** A question about a file as HTML, with its picture, because names alone don't tell photos apart. */
export const shown_with = (lines: readonly string[], file: SentFile): string =>
  lines.map(line => line && `<p>${escape_text(line)}</p>`).join('') + picture_of(file);
