import { environment } from '../environment';

/** The language to start with, before the server has told the user's. */
export function getDefaultLang(): string {
  if (environment() !== 'web' || typeof navigator === 'undefined') return 'en';
  return navigator.language?.split('-')[0] || 'en';
}
