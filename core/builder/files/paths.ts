import type { Json } from '../../expr/types';

/** A path as people type it, relative to the package. */
export function normalize_path(value: unknown): string {
  if (typeof value !== 'string') return '';
  return value.trim().replace(/\\/g, '/').replace(/^\/+/, '');
}

export const name_of = (path: string) => path.slice(path.lastIndexOf('/') + 1);
export const path_in = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

/** Where a picked file goes: nowhere when its name is none. */
export function upload_path(file: Json, folder: string): string {
  const name = name_of(normalize_path(file?.name));
  return name && name !== '.' && name !== '..' ? path_in(normalize_path(folder), name) : '';
}

/** The server lists files as texts or as objects with a path. */
export const path_of = (entry: Json): string =>
  String((typeof entry === 'string' ? entry : entry?.path) ?? '');

/** One text for all ways to write a path: "a//b" and "./a/b" are the same file. */
export function place_of(path: string): string {
  const places: string[] = [];
  for (const part of path.split('/')) {
    if (part === '..') places.pop();
    else if (part && part !== '.') places.push(part);
  }
  return places.join('/');
}
