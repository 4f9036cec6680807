import { isRecord } from '../session/answers';
import type { RelatedRow } from './types';

/** What a record keeps beside a link: the record at its other end. Scripts and servers may leave anything there. */
export const related_row = (value: unknown): RelatedRow | undefined => (isRecord(value) ? value : undefined);

export const related_rows = (value: unknown): RelatedRow[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];
