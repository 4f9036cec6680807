import { useEffect, useState } from 'react';
import type { Many2OneField } from '../../../core/fields/many2one';
import type { RelationOption } from '../../../core/fields/types';
import type { Record as DataRecord } from '../../../core/records/record/record';
import { useReconnect } from '../../shell/reconnect';

export type OptionsStatus = 'loading' | 'ready' | 'failed';

/**
 * The options of a relation, read again when a value that they depend on changes: those for another customer are none
 * for this one. Call it in an observer.
 */
export function useOptions(field: Many2OneField, record: DataRecord, wanted = true) {
  const asked = `${field.id} ${JSON.stringify(field.get_key_fields_values(record))}`;
  const [read, set_read] = useState<{ asked: string; options: readonly RelationOption[] }>();
  const [failed, set_failed] = useState<string>();
  const [tries, set_tries] = useState(0);
  const load_again = () => set_tries(tries + 1);
  useReconnect(() => failed && load_again());

  useEffect(() => {
    if (!wanted) return;
    let is_latest = true;
    set_failed(undefined);
    field.getOptions(record, '').then(
      options => is_latest && set_read({ asked, options }),
      () => is_latest && set_failed(asked),
    );
    return () => {
      is_latest = false;
    };
  }, [field, record, wanted, asked, tries]);

  const options = read?.asked === asked ? read.options : undefined;
  const status: OptionsStatus = failed === asked ? 'failed' : options ? 'ready' : 'loading';
  return { options: options ?? [], status, load_again };
}
