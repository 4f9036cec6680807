import { useContext } from 'react';
import { SessionContext } from '../../core';

/**
 * Returns the function that translates the app's texts. Use it in an observer, because translations can arrive after
 * the first render.
 */
export function useTranslate(): (text: string) => string {
  const connection = useContext(SessionContext);
  return text => connection?.locale?.translate(text) ?? text;
}
