import { is_object } from '../../../requests/answers';
import type { Model } from '../../copies/models';
import type { Database } from '../../database';
import type { RecordCopy } from '../../documents';

/** Whether the server has said that the record of a copy takes no changes. */
function is_closed({ record_status: status }: RecordCopy): boolean {
  if (typeof status === 'string') return /"_readonly": *true/.test(status);
  return is_object(status) && status._readonly === true;
}

/** What the copies of a model tell about closed records. */
interface Told {
  /** When the copies were loaded. */
  at: number;
  has_closed: boolean;
  /** The ticks and states that close a record, each as the name of its field and the value. */
  closing: ReadonlySet<string>;
}

const key_of = (name: string, value: unknown) => `${name} ${value}`;

/**
 * Knows which ticks and states close a record, such as "Finished". The server doesn't say so, but it says which records are
 * closed, and the device has copies of many.
 */
export class Closing {
  /** By model. */
  private readonly told = new Map<string, Told>();

  constructor(private readonly store: Database) {}

  /** Looks at the copies of these models, unless that was done since they were loaded. */
  async look_at(models: Iterable<string>): Promise<void> {
    for (const name of models) {
      const model = this.store.pool.models[name];
      if (model && this.told.get(name)?.at !== model.loaded_at) this.told.set(name, await this.read(model));
    }
  }

  private async read(model: Model): Promise<Told> {
    const { fields_handler, pending } = this.store;
    const fields = await fields_handler.fields_of(model.name);
    const names = new Set(
      fields.flatMap(({ name, type }) => (type === 'selection' || type === 'boolean' ? name : [])),
    );
    /** The closed records that have a value. */
    const closed = new Map<string, Set<unknown>>();
    const open = new Set<string>();
    let has_closed = false;
    for (const copy of await model.copies()) {
      if (pending.waiting.has(copy._id)) continue;
      const is_over = is_closed(copy);
      has_closed ||= is_over;
      for (const name of names) {
        const key = copy[name] ? key_of(name, copy[name]) : '';
        if (!key) continue;
        if (!is_over) open.add(key);
        else if (!closed.get(key)?.add(copy.id)) closed.set(key, new Set([copy.id]));
      }
    }
    for (const key of open) closed.delete(key);
    // Closed records have other values, too. Their state alone says why all of them are closed.
    const is_explained = (ids: ReadonlySet<unknown>) =>
      [...closed.values()].some(others => others.size > ids.size && [...ids].every(id => others.has(id)));
    const closing = [...closed].flatMap(([key, ids]) => (is_explained(ids) ? [] : key));
    return { at: model.loaded_at, has_closed, closing: new Set(closing) };
  }

  /** Whether a value closes its record. Undefined if the device has no closed record of its model. */
  closes(model: string, name: string, value: unknown): boolean | undefined {
    const told = this.told.get(model);
    return told?.has_closed ? told.closing.has(key_of(name, value)) : undefined;
  }
}
