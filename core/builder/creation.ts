import type { Screen } from '../screens/screen/screen';
import { Failure, is_lost } from '../session/requests/failures';
import { is_number, list_of, object_with, or_empty } from '../session/requests/reading';
import { read } from './expect-answer';

/** The server's answer to a creation. */
export const is_made = object_with<{ id: number; name?: string }>({ id: is_number });
const is_rows = or_empty(list_of(object_with<{ id: number }>({ id: is_number })));

type Create = () => Promise<{ id: number } | Failure>;

/**
 * Creates the record of an editor through a request of its own. Further attempts after a failure don't create it twice.
 */
export class Creation {
  /** The id of a record that was created but could not be opened yet. */
  private waiting: number | null = null;
  /** After a creation without an answer: the name, and the ids of records that had it before. */
  private lost: { name: string; known: readonly number[] } | null = null;

  constructor(private readonly screen: Screen) {}

  forget() {
    this.waiting = null;
    this.lost = null;
  }

  /** Throws if the record was created but can't be opened. */
  async create_and_open(name: string, create: Create): Promise<number | Failure> {
    const id = this.waiting ?? (await this.create(name, create));
    if (id instanceof Failure) return id;
    this.waiting = id;
    await open_record(this.screen, id);
    this.forget();
    return id;
  }

  async create(name: string, create: Create): Promise<number | Failure> {
    const found = await this.find_lost();
    if (found !== undefined) return found;
    const known = await this.ids_of(name);
    if (known instanceof Failure) return known;
    const made = await create();
    if (is_lost(made)) this.lost = { name, known };
    return made instanceof Failure ? made : made.id;
  }
  private async find_lost(): Promise<number | Failure | undefined> {
    const { lost } = this;
    if (!lost) return undefined;
    const ids = await this.ids_of(lost.name);
    if (ids instanceof Failure) return ids;
    this.lost = null;
    return ids.find(id => !lost.known.includes(id));
  }
  /** The ids of the records with this name. A later lookup takes any other id for the new record. */
  private async ids_of(name: string): Promise<number[] | Failure> {
    const { id: view_id, model } = this.screen;
    const args = { view_id, fields: 'name', domain: JSON.stringify([['name', '=', name]]) };
    const rows = await read(this.screen, `/data/${model}/search_read`, args, is_rows, { tell: true });
    return rows instanceof Failure ? rows : rows.map(({ id }) => id);
  }
}

/** Shows a stored record. Throws if it can't be loaded. */
export async function open_record(screen: Screen, id: number): Promise<void> {
  await screen
    .do_search({ current_search: [['id', '=', id]] }, false, { _skip_restore: true })
    .catch(() => {});
  if (!screen.active_record || screen.active_record.id !== id)
    throw new Error('It was created, but could not be opened. Try again to open it.');
}
