import { is_object } from '../session/requests/answers';
import type { RelatedRow } from './types';

/** The data of a linked record, stored beside the link. Scripts and servers may store anything there. */
export const related_row = (value: unknown): RelatedRow | undefined => (is_object(value) ? value : undefined);

/** If all elements are objects, returns the same array, so that components don't redraw. */
export function related_rows(value: unknown): RelatedRow[] {
  if (!Array.isArray(value)) return [];
  return value.every(is_object) ? value : value.filter(is_object);
}
