import type { Locale } from './locale';

/** What stands for the names in braces: "{count} files". */
export interface TextValues {
  [name: string]: string | number;
}

/** The text in the user's language; as it is until one is known. */
export function translated(locale: Locale | undefined, text: string, values?: TextValues): string {
  const found = locale?.translate(text) ?? text;
  if (!values) return found;
  return found.replace(/\{(\w+)\}/g, (place, name) =>
    Object.hasOwn(values, name) ? `${values[name]}` : place,
  );
}
