import type { Many2OneField } from '../../../core/fields/many2one';
import type { Record } from '../../../core/records/record/record';
import { useRead } from '../../hooks/reconnect';

export type OptionsStatus = 'loading' | 'ready' | 'failed';

/** Loads the options of a relation, and again when they depend on a value that changes. Use it in an observer. */
export function useOptions(field: Many2OneField, record: Record, wanted = true) {
  const asked = `${field.id} ${JSON.stringify(field.get_key_fields_values(record))}`;
  const read = async (anew: boolean) => ({ asked, options: await field.getOptions(record, '', anew) });
  const { value, error, again } = useRead(read, [field, record, asked], wanted);
  const options = value?.asked === asked ? value.options : undefined;
  const status: OptionsStatus = error ? 'failed' : options ? 'ready' : 'loading';
  return { options: options ?? [], status, load_again: again };
}
