import type { Clause } from '../../expr/types';
import { in_background } from '../../session/background';
import { translated } from '../../session/translated';
import type { Action } from '../action/action';
import { read_apart } from '../group/apart';
import type { RecordValues } from '../types';
import type { Record } from './record';

/** Values of these types come back from the server as they were sent. */
const comparable = new Set(['char', 'integer', 'boolean', 'selection', 'date', 'datetime', 'many2one']);

/** A search for what a creation whose answer got lost may have left on the server. */
export function search_for_sent(record: Record, sent: RecordValues): Clause[] {
  return Object.entries(sent).flatMap(([name, value]): Clause[] => {
    const type = record.get_field(name)?.type;
    const is_plain = ['string', 'number', 'boolean'].includes(typeof value) && value !== '';
    return name !== 'id' && type && comparable.has(type) && is_plain ? [[name, '=', value]] : [];
  });
}

/**
 * The newest record that the search finds. Rejects when the server can't be reached. A search that it refuses finds
 * nothing: it would refuse it every time, and the record could never be saved.
 */
export async function find_sent(record: Record, search: Clause[]): Promise<RecordValues | undefined> {
  if (!record.group || !search.length) return undefined;
  const newest = { order: [['id', 'DESC']], limit: 1, group_by: [] };
  return (await read_apart(record.group, search, newest)) || undefined;
}

/**
 * Only a person can tell a record that was stored after all from an older one that is just like it. Either answer
 * saves again; without one the record stays as it is and the next save asks anew.
 */
export function ask_about_twin(record: Record, twin: RecordValues, save_action: Action | undefined) {
  const { connection, notifications } = record.screen;
  const text = (source: string) => translated(connection.locale, source);
  const go_on = (found?: RecordValues) => () => {
    record.work.sent_search = undefined;
    record.work.found = found;
    if (save_action) in_background(save_action.execute([record], false, true));
    return true;
  };
  const question = text(
    'The connection was lost while this record was being saved. The server has one with the same values: "{name}". Is it this one?',
  );
  const message = question.replace('{name}', () => String(twin.rec_name || twin.name || twin.id));
  notifications.addDialog(
    {
      message,
      actions: [
        { name: text('No, save a new one'), color: 'transparent_border', callback: go_on() },
        { name: text("Yes, that's it"), color: 'primary', callback: go_on(twin) },
      ],
    },
    true,
  );
}
