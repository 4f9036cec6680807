import { show_toast } from '../ui';

/** Tells the user that a file could not be saved, or that no app opens it. */
export function tell_unopened(error: unknown) {
  console.warn('A file could not be opened', error);
  show_toast({ type: 'error', text: 'No tienes ninguna aplicación para abrir este archivo.' });
}
