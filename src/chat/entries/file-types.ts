/*
 * Decides how a file looks from its name and MIME type. Both lead to one category, the category
 * selects an icon, a label and two colour names, and the palette given by the caller turns those
 * names into colours. The tables are fixed, so the same input gives the same result.
 */
import type { palette as app_palette } from '../../ui';

type Palette = typeof app_palette;
type Shade = keyof Palette;

/**
 * The check with "satisfies" rejects an unknown colour name but keeps the exact keys, from which
 * FileCategory is made. A type annotation would widen them to any string.
 */
const styles = {
  pdf: { icon: 'picture-as-pdf', tile: 'red50', fg: 'red600', label: 'PDF' },
  spreadsheet: { icon: 'grid-on', tile: 'green50', fg: 'green700', label: 'Sheet' },
  document: { icon: 'description', tile: 'blue50', fg: 'blue700', label: 'Doc' },
  image: { icon: 'image', tile: 'red50', fg: 'red600', label: 'Image' },
  archive: { icon: 'folder', tile: 'gray100', fg: 'gray600', label: 'Archive' },
  code: { icon: 'code', tile: 'gray100', fg: 'gray600', label: 'Code' },
  audio: { icon: 'audiotrack', tile: 'green50', fg: 'green700', label: 'Audio' },
  video: { icon: 'movie', tile: 'blue50', fg: 'blue700', label: 'Video' },
  file: { icon: 'insert-drive-file', tile: 'gray100', fg: 'gray500', label: 'File' },
} satisfies { [name: string]: { icon: string; tile: Shade; fg: Shade; label: string } };

export const FILE_TYPE_STYLES = styles;
type FileCategory = keyof typeof styles;

/**
 * Extensions are in lower case, without a dot and separated by single spaces, because they are
 * split at each space.
 */
const extensions: [FileCategory, string][] = [
  ['pdf', 'pdf'],
  ['spreadsheet', 'xls xlsx xlsm ods csv tsv numbers'],
  ['document', 'doc docx rtf odt txt md pages'],
  ['image', 'png jpg jpeg gif webp svg bmp heic heif tif tiff ico avif'],
  ['archive', 'zip rar 7z tar gz bz2 xz'],
  ['code', 'json xml html htm js jsx ts tsx py java c cpp cs rb go rs php sh yml yaml sql css'],
  ['audio', 'mp3 wav ogg flac m4a aac wma'],
  ['video', 'mp4 mov avi mkv webm flv wmv'],
];

export const EXTENSION_CATEGORIES = new Map(
  extensions.flatMap(([category, names]) => names.split(' ').map(name => [name, category] as const)),
);

/** The type of a file by its MIME type. The first matching pattern wins. */
const mime_categories: [RegExp, FileCategory][] = [
  [/^application\/pdf$/, 'pdf'],
  [/^image\//, 'image'],
  [/^audio\//, 'audio'],
  [/^video\//, 'video'],
  [/spreadsheet|ms-excel|^text\/csv$/, 'spreadsheet'],
  [/wordprocessing|^application\/(msword|rtf)$/, 'document'],
  [/zip|x-7z|x-rar|x-tar/, 'archive'],
  [/^application\/json$|^text\/html$|xml/, 'code'],
];

/**
 * Takes what follows the last dot: "report.final.PDF" gives "pdf". A missing name, no dot and a
 * dot at the end all give an empty string.
 */
export function getExtension(name?: string | null): string {
  const at = name?.lastIndexOf('.') ?? -1;
  return at < 0 ? '' : name!.slice(at + 1).toLowerCase();
}

/**
 * The MIME type wins over the name. One without a pattern, such as text/plain, leaves the choice
 * to the extension, and "file" is the last resort.
 */
export function resolveCategory(name?: string | null, mime?: string | null): FileCategory {
  const type = (mime ?? '').toLowerCase();
  const known = mime_categories.find(([pattern]) => pattern.test(type));
  return known?.[1] ?? EXTENSION_CATEGORIES.get(getExtension(name)) ?? 'file';
}

export interface FileTypeInfo {
  icon: string;
  /** The colour behind the icon. */
  tile: string;
  fg: string;
  label: string;
  /**
   * The extension in capitals, or the label of the category if the name has none.
   */
  subLabel: string;
}

/** How a file is shown, by its type and its name. */
export function resolveFileType(
  name: string | null | undefined,
  mime: string | null | undefined,
  palette: Palette,
): FileTypeInfo {
  const { icon, tile, fg, label } = styles[resolveCategory(name, mime)];
  return {
    icon,
    tile: palette[tile],
    fg: palette[fg],
    label,
    subLabel: getExtension(name).toUpperCase() || label,
  };
}
