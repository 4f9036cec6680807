import type { Locale } from './locale';

/** Values for the names in braces, as in "{count} files". */
export interface TextValues {
  [name: string]: string | number;
}

/** The text in the user's language. Unchanged while that isn't known. */
export function translated(locale: Locale | undefined, text: string, values?: TextValues): string {
  const found = locale?.translate(text) ?? text;
  if (!values) return found;
  return found.replace(/\{(\w+)\}/g, (place, name) =>
    Object.hasOwn(values, name) ? `${values[name]}` : place,
  );
}
