/** In letters: phones limit a name to 255 bytes, and a letter can take four. */
const longest_name = 60;

/**
 * Makes a name from outside safe to write to: keeps its last segment, without leading dots or special characters, and
 * shortens a long one before its extension.
 */
export function safe_file_name(name: unknown, fallback = 'Download'): string {
  const last = String(name ?? '')
    .split(/[\\/]/)
    .pop()!
    .replace(/[\u0000-\u001f<>:"|?*]/g, '')
    .replace(/^\.+/, '')
    .trim();
  const [, start = '', extension = ''] = /^(.*?)(\.\w{1,8})?$/s.exec(last) ?? [];
  return [...start].slice(0, longest_name).join('') + extension || fallback;
}

/** The base64 part of a data URL; other texts stay as they are. */
export const without_header = (data: string) => data.replace(/^data:[^,]*;base64,/, '');

export const mime_of = (data_url: string) => /^data:([^;,]+)/.exec(data_url)?.[1];

/** Derives the type of a photo or video from its path: "image/jpg" for ".../a.jpg". */
export const getMimeType = (path: string, kind: string) => `${kind}/${path.slice(-4).replace('.', '')}`;

/** The last segment of an address. If it has no extension, one is added from the type. */
export function getFileName(uri: string, type?: string | null): string {
  const last = uri.split('/').pop() ?? '';
  return last.includes('.') || !type ? last : `${last}.${type.split('/').pop()}`;
}

/** Keeps only letters and digits: the name comes from outside, and the extension becomes part of a path. */
export function extension_of(name: string): string {
  return (name.split('.').pop() ?? '').replace(/[^a-z0-9]/gi, '');
}

const open_xml = 'vnd.openxmlformats-officedocument';
const open_document = 'vnd.oasis.opendocument';
/** For MIME types that don't end in the extension. iOS tells from the extension which apps can open a file. */
const extensions = new Map([
  [`${open_xml}.spreadsheetml.sheet`, 'xlsx'],
  [`${open_xml}.wordprocessingml.document`, 'docx'],
  [`${open_xml}.presentationml.presentation`, 'pptx'],
  [`${open_document}.spreadsheet`, 'ods'],
  [`${open_document}.text`, 'odt'],
  [`${open_document}.presentation`, 'odp'],
  ['vnd.ms-excel', 'xls'],
  ['msword', 'doc'],
  ['vnd.ms-powerpoint', 'ppt'],
  ['plain', 'txt'],
]);

/** The file extension for a MIME type: "pdf" for "application/pdf; charset=binary". */
export function extension_of_type(type: string): string {
  const name = (type.split(';')[0] ?? '').split('/').pop() ?? '';
  return extensions.get(name) ?? extension_of(name);
}
