import { useContext } from 'react';
import { SessionContext } from '../../core';

/** Call it in an observer: the user's language and its terms arrive after the first draw. */
export function useTranslate(): (text: string) => string {
  const connection = useContext(SessionContext);
  return text => connection?.locale?.translate(text) ?? text;
}
