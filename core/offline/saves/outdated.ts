import { made_once } from '../../expr/common/made-once';
import { dependencies_of, emptied, outdated_by } from '../../expr/dependencies';
import type { FieldDefinition } from '../../fields/types';
import type { RecordValues, StoredRow } from '../../records/types';
import { is_list, model_of } from '../copies/fields';
import type { Database } from '../database';
import { written_by } from './carry-out/matching';
import type { Note } from './pending';

/*
 * Some values follow from others: the server computes the total of an order from its lines, and fills in the price when a
 * product is chosen. While a save waits that changes the lines or the product, the former total and price are false, so the
 * device shows them empty. The copies keep them, because they are right again if the user discards the save.
 */

/** The copies of the records to which a record links. */
const linked_from = (values: RecordValues = {}, fields: readonly FieldDefinition[]): string[] =>
  fields.flatMap(({ name, type, target_model }) =>
    type === 'many2one' && target_model && values[name] ? `${target_model}:${values[name]}` : [],
  );

/** What a save changes in a record, and which other values that outdates. */
interface Effect {
  written: readonly string[];
  outdated: readonly string[];
}

/** Found once for each save: hundreds can wait, and each list on the screen needs their effects. */
const known_effects = new WeakMap<Note, ReadonlyMap<string, Effect>>();

async function effects_of(store: Database, id: string): Promise<ReadonlyMap<string, Effect>> {
  const effects = new Map<string, Effect>();
  const { connection, fields_handler, pending } = store;
  const note = pending.note_of(id);
  if (!note) return effects;
  const known = known_effects.get(note);
  if (known) return known;
  const { copies, links = [] } = note;
  const stored = new Map((await store.copies(copies)).map(copy => [copy._id, copy]));
  /** The changed records, by model. */
  const changed = new Map<string, Set<string>>();
  // The changed records, and those that may have them in their lists.
  const concerned = new Set([...copies, ...links]);
  const note_changed = async (copy: string) => {
    const [model] = copy.split(':');
    made_once(changed, model, (): Set<string> => new Set()).add(copy);
    const values = stored.get(copy) ?? (await store.copies([copy]))[0];
    for (const record of linked_from(values, await fields_handler.fields_of(model))) {
      // The loop below has perhaps passed this record before.
      concerned.delete(record);
      concerned.add(record);
    }
  };
  for (const copy of copies) await note_changed(copy);
  for (const record of concerned) {
    const [model] = record.split(':');
    const fields = await fields_handler.fields_of(model);
    const written = copies.includes(record) ? written_by(pending, id, record) : [];
    const lists = fields.flatMap(field => {
      const all = is_list(field) && changed.get(model_of(field));
      return all && all.size > Number(all.has(record)) ? [field.name] : [];
    });
    const computed = fields.map(field => ({
      name: field.name,
      formula_dependencies: dependencies_of(field),
    }));
    const filled = connection.reactions
      .to(model, [...written, ...lists], stored.get(record))
      .filter(name => !written.includes(name));
    const outdated = [...filled, ...outdated_by(computed, [...written, ...filled, ...lists])];
    effects.set(record, { written, outdated });
    // If the total of a load is outdated, that of its trip is, too.
    if (outdated.length && !changed.get(model)?.has(record)) await note_changed(record);
  }
  // A save notes its work before it stores new records.
  if (stored.size === copies.length) known_effects.set(note, effects);
  return effects;
}

/** The values that waiting saves have outdated, by the copies of their records. */
export async function outdated_values(
  store: Database,
  transactions: readonly string[] = store.pending.own,
): Promise<Map<string, readonly string[]>> {
  const all = new Map<string, readonly string[]>();
  for (const id of transactions) {
    for (const [record, { written, outdated }] of await effects_of(store, id)) {
      const former = (all.get(record) ?? []).filter(name => !written.includes(name));
      const names = [...new Set([...former, ...outdated])];
      if (names.length) all.set(record, names);
      else all.delete(record);
    }
  }
  return all;
}

/** Empties the values that waiting saves have outdated. */
export async function without_outdated<Row extends StoredRow>(
  store: Database,
  model: string,
  rows: readonly Row[],
): Promise<Row[]> {
  const outdated = store.pending.waiting.size ? await outdated_values(store) : undefined;
  return rows.map(row => {
    const names = outdated?.get(store.get_record_id(model, row.id));
    return names ? { ...row, ...emptied(names) } : row;
  });
}
