/*
 * Writes a spreadsheet file byte by byte. `xlsx` makes the XML parts as strings, `zip` packs them
 * into an archive, and `numbers` encodes the fields of its headers. The parts refer to each other
 * by path and id, so their names and the references must change together.
 */
import { crc32 } from 'node:zlib';
import { escaped } from '../http.ts';

/**
 * Encodes the values one after another with the lowest byte first, in 2 or 4 bytes each:
 * `numbers(2, 20, 0x800)` gives 14 00 00 08. A value that doesn't fit makes Buffer throw.
 */
const numbers = (size: 2 | 4, ...values: number[]) => {
  const bytes = Buffer.alloc(size * values.length);
  for (const [index, value] of values.entries())
    if (size === 2) bytes.writeUInt16LE(value, index * 2);
    else bytes.writeUInt32LE(value, index * 4);
  return bytes;
};

/** A ZIP archive without compression. */
function zip(files: { [name: string]: string }): Buffer {
  const parts: Buffer[] = [];
  const directory: Buffer[] = [];
  // Position at which the next file's header starts. The directory stores it so that readers can
  // jump to a file.
  let offset = 0;
  for (const [name, text] of Object.entries(files)) {
    // Converted first because the headers count bytes, not characters. The data's length is
    // written twice, as the stored and the original size are equal without compression.
    const [title, data] = [Buffer.from(name), Buffer.from(text)];
    // Both headers of a file share these: version, flags, method, time and date, check sum and sizes.
    const common = Buffer.concat([
      numbers(2, 20, 0x800, 0, 0, 33),
      numbers(4, crc32(data), data.length, data.length),
      numbers(2, title.length, 0),
    ]);
    const part = Buffer.concat([numbers(4, 0x04034b50), common, title, data]);
    // The directory repeats each file's header fields and name, and adds the offset. It must be
    // built before `offset` moves on.
    directory.push(
      numbers(4, 0x02014b50),
      numbers(2, 20),
      common,
      numbers(2, 0, 0, 0),
      numbers(4, 0, offset),
      title,
    );
    parts.push(part);
    offset += part.length;
  }
  const index = Buffer.concat(directory);
  const count = parts.length;
  // After the loop, `offset` is the length of all parts together, which is where the directory
  // begins. The count appears twice: for this disk and for the whole archive.
  const end = [numbers(4, 0x06054b50), numbers(2, 0, 0, count, count), numbers(4, index.length, offset)];
  return Buffer.concat([...parts, index, ...end, numbers(2, 0)]);
}

const head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const schemas = 'http://schemas.openxmlformats.org';

export const xlsx_type = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';

/** A workbook in the XLSX format, with a single sheet. */
export function xlsx(rows: unknown[][]): Buffer {
  // Numbers stay numeric cells. Anything else is written as text within the cell, so the workbook
  // needs no separate table of strings.
  const cell = (value: unknown) =>
    typeof value === 'number'
      ? `<c><v>${value}</v></c>`
      : `<c t="inlineStr"><is><t>${escaped(value)}</t></is></c>`;
  const sheet = rows.map(row => `<row>${row.map(cell).join('')}</row>`).join('');
  const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
  const relation = `${schemas}/officeDocument/2006/relationships`;
  const relations = (kind: string, target: string) =>
    `${head}<Relationships xmlns="${schemas}/package/2006/relationships"><Relationship Id="rId1" Type="${relation}/${kind}" Target="${target}"/></Relationships>`;
  // A reader goes from `_rels/.rels` to the workbook, and from there by `rId1` to the sheet.
  // Targets are relative to the folder of the part they belong to, hence `worksheets/sheet1.xml`
  // without `xl/`.
  return zip({
    '[Content_Types].xml': `${head}<Types xmlns="${schemas}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${type}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${type}.worksheet+xml"/></Types>`,
    '_rels/.rels': relations('officeDocument', 'xl/workbook.xml'),
    'xl/workbook.xml': `${head}<workbook xmlns="${schemas}/spreadsheetml/2006/main" xmlns:r="${relation}"><sheets><sheet name="Report" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': relations('worksheet', 'worksheets/sheet1.xml'),
    'xl/worksheets/sheet1.xml': `${head}<worksheet xmlns="${schemas}/spreadsheetml/2006/main"><sheetData>${sheet}</sheetData></worksheet>`,
  });
}
