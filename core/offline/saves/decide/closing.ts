import { evaluate_text, names_read } from '../../../expr/pyson/evaluate';
import type { RecordValues } from '../../../records/types';
import type { ViewDefinition } from '../../../screens/types';
import { is_object } from '../../../session/requests/answers';
import type { Model } from '../../copies/models';
import type { Database } from '../../database';
import type { RecordCopy } from '../../documents';

/** Whether the server has said that the record of a copy takes no changes. */
function is_closed({ record_status: status }: RecordCopy): boolean {
  if (typeof status === 'string') return /"_readonly": *true/.test(status);
  return is_object(status) && status._readonly === true;
}

/** A condition of the server that can't be read, or not be worked out, locks no form. */
function tried<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
const names_in = (condition: string) => tried(() => names_read(condition)) ?? [];

/** Whether forms are read-only for these values, by their own conditions for that. */
const is_locked = (conditions: readonly string[], values: RecordValues) =>
  conditions.some(condition => tried(() => evaluate_text(condition, values)) === true);

/** What the forms and copies of a model tell about closed records. */
interface Told {
  /** When the copies were loaded. */
  at: number;
  /** The conditions of forms that read what users choose. */
  conditions: readonly string[];
  /** A record that is open, if there is one. */
  example: RecordValues;
  /** The other ticks and states that close a record, each as the name of its field and the value. */
  closing: ReadonlySet<string>;
  /** Whether anything tells how such records are closed. */
  is_known: boolean;
}

const key_of = (name: string, value: unknown) => `${name} ${value}`;

/**
 * Knows which ticks and states close a record, such as "Finished". Many forms have a rule for that. The server doesn't say
 * so, but it says which records are closed, and the device has copies of many.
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
    const all = await this.conditions_of(model);
    // The server writes the other values that conditions read, perhaps because of what the user ticks.
    const chosen = new Set<string>();
    for (const name of names)
      if (all.some(each => names_in(each).includes(name)))
        if (!(await fields_handler.is_read_only(name, model.name, model.master_view))) chosen.add(name);
    const conditions = all.filter(each => names_in(each).some(name => chosen.has(name)));
    let is_known = conditions.length > 0;
    /** The closed records that have a value. */
    const closed = new Map<string, Set<unknown>>();
    const open = new Set<string>();
    let example: RecordValues | undefined;
    for (const copy of await model.copies()) {
      // Of those that a form locks for what the user has chosen, it is known why they are closed.
      if (pending.waiting.has(copy._id) || is_locked(conditions, copy)) continue;
      const is_over = is_closed(copy) || is_locked(all, copy);
      is_known ||= is_over;
      if (!is_over) example ??= copy;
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
    return { at: model.loaded_at, conditions, example: example ?? {}, closing: new Set(closing), is_known };
  }

  /** The conditions under which the forms of a model are read-only. */
  private async conditions_of({ name }: Model): Promise<string[]> {
    const { answers, connection } = this.store;
    const forms = connection.offline_routes.filter(({ model, type }) => model === name && type === 'form');
    const read = ({ id }: ViewDefinition) => answers.get('/app/v1/view/definition', { view_id: id });
    const views = await Promise.all(forms.map(form => (form.__manifest ? read(form) : form)));
    return views.flatMap(view => (view as ViewDefinition | undefined)?.view_states || []);
  }

  /** Whether a value closes its record. Undefined if nothing tells how such records are closed. */
  closes(model: string, name: string, value: unknown): boolean | undefined {
    const { conditions = [], example, closing, is_known } = this.told.get(model) ?? {};
    const own = conditions.filter(each => names_in(each).includes(name));
    if (is_locked(own, { ...example, [name]: value }) || closing?.has(key_of(name, value))) return true;
    return is_known ? false : undefined;
  }
}
