import { useContext } from 'react';
import { SessionContext } from '../../core';
import { spanish } from './texts.es';

interface Language {
  lang: string;
  translate(text: string): string;
}

/** A text of the app's own in the user's language. */
export function translate_text(locale: Language | undefined, text: string): string {
  if (!locale) return text;
  const term = locale.translate(text);
  return term === text && locale.lang === 'es' ? (spanish[text] ?? text) : term;
}

/** Call it in an observer: the user's language and its terms arrive after the first draw. */
export function useTranslate(): (text: string) => string {
  const connection = useContext(SessionContext);
  return text => translate_text(connection?.locale, text);
}
