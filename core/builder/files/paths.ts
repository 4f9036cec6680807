import type { FileContent } from '../../expr/common/files';
import { isRecord } from '../../session/answers';

/** A file that somebody picked: of the browser, or of the phone's own pickers. */
export type GivenFile = FileContent & { readonly name?: string };
/** The server lists files as texts or as objects with a path. */
export type FileEntry = string | { path?: string };

/** A path as people type it, relative to the package. */
export function normalize_path(value: unknown): string {
  if (typeof value !== 'string') return '';
  return value.trim().replace(/\\/g, '/').replace(/^\/+/, '');
}

export const name_of = (path: string) => path.slice(path.lastIndexOf('/') + 1);
export const path_in = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

/** Where a picked file goes: nowhere when its name is none. */
export function upload_path(file: GivenFile | null | undefined, folder: string): string {
  const name = name_of(normalize_path(file?.name));
  return name && name !== '.' && name !== '..' ? path_in(normalize_path(folder), name) : '';
}

export const path_of = (entry: unknown): string => String((isRecord(entry) ? entry.path : entry) ?? '');

/** One text for all ways to write a path: "a//b" and "./a/b" are the same file. */
export function place_of(path: string): string {
  const places: string[] = [];
  for (const part of path.split('/')) {
    if (part === '..') places.pop();
    else if (part && part !== '.') places.push(part);
  }
  return places.join('/');
}
