import { useContext } from 'react';
import { SessionContext } from '../../core';

/** The shell's own texts in the user's language. Call it in an observer: the terms arrive later. */
export function useTranslate(): (text: string) => string {
  const connection = useContext(SessionContext);
  return text => connection?.locale?.translate(text) ?? text;
}
