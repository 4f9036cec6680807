import { useContext } from 'react';
import { SessionContext } from '../../core';

export type Translate = (text: string) => string;

/** Returns the function that translates texts. Use it in an observer: translations can arrive after a render. */
export function useTranslate(): Translate {
  const connection = useContext(SessionContext);
  return text => connection?.locale?.translate(text) ?? text;
}
