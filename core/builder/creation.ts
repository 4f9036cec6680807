import type { Screen } from '../screens/screen/screen';
import { LostAnswer } from './request';

/** Creates the record of an editor by a path of its own, and once, however often somebody has to try. */
export class Creation {
  /** Made, but not opened yet. */
  private waiting: number | null = null;
  /** Records of the same name from before a creation whose answer never came. */
  private lost: { name: string; known: Set<number> } | null = null;

  constructor(private readonly screen: Screen) {}

  forget() {
    this.waiting = null;
    this.lost = null;
  }

  async create_and_open(name: string, create: () => Promise<{ id: number }>): Promise<number> {
    this.waiting ??= await this.create(name, create);
    const id = this.waiting;
    await open_record(this.screen, id);
    this.forget();
    return id;
  }

  async create(name: string, create: () => Promise<{ id: number }>): Promise<number> {
    const found = await this.find_lost();
    if (found !== undefined) return found;
    const known = new Set(await this.ids_of(name));
    try {
      return (await create()).id;
    } catch (error) {
      if (error instanceof LostAnswer) this.lost = { name, known };
      throw error;
    }
  }
  private async find_lost(): Promise<number | undefined> {
    const { lost } = this;
    if (!lost) return undefined;
    const ids = await this.ids_of(lost.name);
    this.lost = null;
    return ids.find(id => !lost.known.has(id));
  }
  private async ids_of(name: string): Promise<number[]> {
    const { model } = this.screen;
    const rows = await this.screen.search_read(model, { fields: ['name'], domain: [['name', '=', name]] });
    return rows.flatMap(({ id }) => id ?? []);
  }
}

/** Shows a record that is known to exist. */
export async function open_record(screen: Screen, id: number): Promise<void> {
  await screen
    .do_search({ current_search: [['id', '=', id]] }, false, { _skip_restore: true })
    .catch(() => {});
  if (!screen.active_record || screen.active_record.id !== id)
    throw new Error('It was created, but could not be opened. Try again to open it.');
}
