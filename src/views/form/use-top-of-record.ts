import { useEffect, useRef } from 'react';
import type { Record } from '../../../core/records/record/record';
import { saved_somewhere } from '../../../core/records/record-ids';

/** Whether the form shows another record. A saved record is the same one, although its object and id may be new. */
function is_other_record(former: Record | undefined, record: Record, searched: boolean): boolean {
  if (!former || former === record) return false;
  return !saved_somewhere(record.id) || (searched && record.id !== former.id);
}

/** Scrolls to the top when the form shows another record. */
export function useTopOfRecord(record: Record | false | undefined, search: unknown, to_top: () => void) {
  const former = useRef<{ record?: Record; search?: unknown }>({});
  useEffect(() => {
    if (!record) return;
    const { record: before, search: last } = former.current;
    former.current = { record, search };
    if (is_other_record(before, record, last !== search)) to_top();
  }, [record]);
}
