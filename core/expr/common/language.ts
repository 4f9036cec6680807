import { environment } from '../environment';

/** The language to start in, until the server sends the user's language. */
export function getDefaultLang(): string {
  if (environment() !== 'web' || typeof navigator === 'undefined') return 'en';
  return navigator.language?.split('-')[0] || 'en';
}
