import type { FileContent } from '../../expr/common/files';
import { is_object } from '../../session/requests/answers';

/** A file that the user has picked, in a browser or on a phone. */
export type GivenFile = FileContent & { readonly name?: string };
/** The server lists files as texts or as objects with a path. */
export type FileEntry = string | { path?: string };

/** Cleans up a typed path: no outer spaces, no leading slash, and "/" for "\". */
export function normalize_path(value: unknown): string {
  if (typeof value !== 'string') return '';
  return value.trim().replace(/\\/g, '/').replace(/^\/+/, '');
}

export const name_of = (path: string) => path.slice(path.lastIndexOf('/') + 1);
export const path_in = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

/** The path for an uploaded file; empty if the file has no usable name. */
export function upload_path(file: GivenFile | null | undefined, folder: string): string {
  const name = name_of(normalize_path(file?.name));
  return name && name !== '.' && name !== '..' ? path_in(normalize_path(folder), name) : '';
}

export const path_of = (entry: unknown): string => String((is_object(entry) ? entry.path : entry) ?? '');

/** Resolves a path, so that different spellings can be compared: "a//b" and "./a/b" become "a/b". */
export function place_of(path: string): string {
  const places: string[] = [];
  for (const part of path.split('/')) {
    if (part === '..') places.pop();
    else if (part && part !== '.') places.push(part);
  }
  return places.join('/');
}
