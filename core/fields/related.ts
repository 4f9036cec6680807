import { is_object } from '../session/answers';
import type { RelatedRow } from './types';

/** What a record keeps beside a link: the record at its other end. Scripts and servers may leave anything there. */
export const related_row = (value: unknown): RelatedRow | undefined => (is_object(value) ? value : undefined);

/** The list itself where it holds rows alone: who draws it sees that it is the same. */
export function related_rows(value: unknown): RelatedRow[] {
  if (!Array.isArray(value)) return [];
  return value.every(is_object) ? value : value.filter(is_object);
}
