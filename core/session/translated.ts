import type { Locale } from './locale';

/** The text in the user's language; as it is until one is known. */
export function translated(locale: Locale | undefined, text: string): string {
  return locale?.translate(text) ?? text;
}
