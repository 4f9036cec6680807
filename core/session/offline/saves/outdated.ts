import { made_once } from '../../../expr/common/made-once';
import { dependencies_of, emptied, outdated_by } from '../../../expr/dependencies';
import type { FieldDefinition } from '../../../fields/types';
import type { RecordValues, StoredRow } from '../../../records/types';
import { parts_of } from '../copies/fields';
import type { ViewRow } from '../copies/views';
import type { Database } from '../database';
import { model_of } from './lines';
import { written_by } from './matching';
import type { Note } from './pending';

/*
 * The server computes some values from others, such as the total of an order from its lines. While a save waits that
 * changes the lines, the former total is false, so the device shows it empty. The copy of the order keeps it, because it is
 * right again if the user discards the save.
 */

interface Field {
  name: string;
  /** The fields from which the server computes the value. */
  formula_dependencies: string[];
  /** For a list: the model of its rows. */
  rows: string | false;
  /** For a link: the model of the linked record. */
  target: string | false;
}

const known_fields = new WeakMap<readonly ViewRow[], Map<string, Field[]>>();

/** The fields that the views of a model have. Read once, until the descriptions change. */
async function fields_of({ connection, structure, views }: Database, model: string): Promise<Field[]> {
  const rows = await views.query('fields/field_by_name');
  const own = connection.offline_routes.filter(route => route.model === model).map(({ id }) => String(id));
  const known = made_once(known_fields, rows, (): Map<string, Field[]> => new Map());
  const fields = known.get(`${model}:${own}`);
  if (fields) return fields;
  const keys = rows.filter(row => own.includes(String(parts_of(row)[0]))).map(({ id }) => id);
  const found = await structure.allDocs<FieldDefinition>({ include_docs: true, keys });
  const read = found.rows
    .flatMap(({ doc }) => doc ?? [])
    .map(field => ({
      name: field.name,
      formula_dependencies: dependencies_of(field),
      rows: field.type === 'one2many' && model_of(field),
      target: field.type === 'many2one' && (field.target_model ?? false),
    }));
  known.set(`${model}:${own}`, read);
  return read;
}

/** The copies of the records to which a record links. */
const linked_from = (values: RecordValues | undefined, fields: readonly Field[]): string[] =>
  fields.flatMap(({ name, target }) => (target && values?.[name] ? `${target}:${values[name]}` : []));

/** What a save changes in a record, and which computed values that outdates. */
interface Effect {
  written: readonly string[];
  outdated: readonly string[];
}

/** Found once for each save: hundreds can wait, and each list on the screen needs their effects. */
const known_effects = new WeakMap<Note, ReadonlyMap<string, Effect>>();

async function effects_of(store: Database, id: string): Promise<ReadonlyMap<string, Effect>> {
  const effects = new Map<string, Effect>();
  const note = store.pending.note_of(id);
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
    for (const record of linked_from(values, await fields_of(store, model))) {
      // The loop below has perhaps passed this record before.
      concerned.delete(record);
      concerned.add(record);
    }
  };
  for (const copy of copies) await note_changed(copy);
  for (const record of concerned) {
    const [model] = record.split(':');
    const fields = await fields_of(store, model);
    const written = copies.includes(record) ? written_by(store.pending, id, record) : [];
    const lists = fields.filter(({ rows }) => {
      const all = rows && changed.get(rows);
      return !!all && all.size > Number(all.has(record));
    });
    const outdated = outdated_by(fields, [...written, ...lists.map(({ name }) => name)]);
    effects.set(record, { written, outdated });
    // If the total of a load is outdated, that of its trip is, too.
    if (outdated.length && !changed.get(model)?.has(record)) await note_changed(record);
  }
  // A save notes its work before it stores new records.
  if (stored.size === copies.length) known_effects.set(note, effects);
  return effects;
}

/** The computed values that waiting saves have outdated, by the copies of their records. */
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

/** Empties the computed values that waiting saves have outdated. */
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
