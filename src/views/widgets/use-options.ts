import { useEffect, useState } from 'react';
import type { Many2OneField } from '../../../core/fields/many2one';
import type { RelationOption } from '../../../core/fields/types';
import type { Record as DataRecord } from '../../../core/records/record/record';

/**
 * The options of a relation, read again when a value that they depend on changes. Call it in an observer. A
 * failed read leaves the options as they were.
 */
export function useOptions(field: Many2OneField, record: DataRecord, wanted = true) {
  const [options, set_options] = useState<readonly RelationOption[]>([]);
  const [status, set_status] = useState<'loading' | 'ready' | 'failed'>('ready');
  const [tries, set_tries] = useState(0);
  const key_text = Object.values(field.get_key_fields_values(record) || {}).join();

  useEffect(() => {
    if (!wanted) return;
    let is_latest = true;
    set_status('loading');
    field.getOptions(record, '').then(
      found => {
        if (!is_latest) return;
        set_options(found);
        set_status('ready');
      },
      () => is_latest && set_status('failed'),
    );
    return () => {
      is_latest = false;
    };
  }, [field, record, wanted, key_text, tries]);

  return { options, status, load_again: () => set_tries(tries + 1) };
}
