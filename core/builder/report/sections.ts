/*
 * Keeps the ordered lists of attached files and carries changes to the server as one manifest.
 * Adding, removing, moving and saving go through change, which loads the lists if needed, runs the
 * requests, keeps the flags and error text, and reads the lists back. Lists are replaced and not
 * altered in place, so write can tell by identity whether they changed during its request. A
 * failed write keeps the local lists marked unsaved, and save can try them again.
 */
import { observable, observableRef, runInAction } from 'mobx';
import { common } from '../../expr/common';
import { Failure } from '../../session/requests/failures';
import { is_text, list_of, object_with, optional } from '../../session/requests/reading';
import { expect_answer } from '../expect-answer';
import { is_accepted } from '../files/package';
import { type GivenFile, path_of, upload_path } from '../files/paths';
import type { WorkingCopy } from '../files/working-copy';
import { message_of } from '../tasks';

export type SectionList = 'pre' | 'post';
interface SectionEntry {
  file: string;
  [key: string]: unknown;
}
export interface Sections {
  pre: readonly SectionEntry[];
  post: readonly SectionEntry[];
  available: readonly string[];
}

const is_entries = optional(list_of(object_with<SectionEntry>({ file: is_text })));
const is_sections = object_with<Partial<Sections>>({
  pre: is_entries,
  post: is_entries,
  available: optional(list_of(is_text)),
});

/** The files that are attached before ("pre") and after ("post") a report's own text. */
export class ReportSections {
  @observableRef accessor lists: Sections = { pre: [], post: [], available: [] };
  @observable accessor loading = false;
  @observable accessor saving = false;
  @observable accessor error: string | null = null;
  /** True if the lists have changes that the server hasn't saved. */
  @observable accessor is_unsaved = false;

  /**
   * True after the first good load; a later failed one does not undo it, as the lists are still
   * there.
   */
  private is_read = false;

  constructor(private readonly copy: WorkingCopy) {}

  async load(): Promise<void> {
    this.loading = true;
    // The reason of a failed save stays visible while its changes are unsaved.
    if (!this.is_unsaved) this.error = null;
    try {
      const asked = await this.copy.pkg.ask('/sections', {}, is_sections);
      const answer = expect_answer(asked, is_sections, 'Load failed');
      const [pre, post, available] = [answer.pre ?? [], answer.post ?? [], answer.available ?? []];
      runInAction(() => {
        // Keep changes that failed to save, with their error text.
        this.lists = this.is_unsaved ? { ...this.lists, available } : { pre, post, available };
        this.is_read = true;
      });
    } catch (error) {
      this.error = message_of(error);
    } finally {
      this.loading = false;
    }
  }

  /** A save replaces the server's lists as a whole, so they must be loaded before the first change. */
  private async change(work: () => Promise<void>): Promise<void> {
    if (!this.is_read) await this.load();
    // load has set the error. Leaving before is_unsaved is set keeps the unloaded, empty lists
    // from being written over the server's.
    if (!this.is_read) return;
    runInAction(() => {
      this.saving = true;
      this.error = null;
      // Set before the work starts, so that a load that ends meanwhile keeps the local lists.
      this.is_unsaved = true;
    });
    try {
      await work();
    } catch (error) {
      this.error = message_of(error);
      return;
    } finally {
      this.saving = false;
    }
    await this.load();
  }
  /** Saves the lists. Several saves run in the order of the changes. */
  private async write(): Promise<void> {
    const { lists } = this;
    const names = (entries: readonly SectionEntry[]) => entries.map(({ file }) => ({ file }));
    const manifest = { pre: names(lists.pre), post: names(lists.post) };
    const answer = await this.copy.as_a_whole(() => this.copy.pkg.write('PUT', '/sections', manifest));
    expect_answer(answer, is_accepted, 'Save failed');
    // If an entry was moved while the request ran, the arrays differ and the newer lists stay
    // unsaved, so the reload does not overwrite them.
    if (this.lists.pre === lists.pre && this.lists.post === lists.post) this.is_unsaved = false;
  }

  save(): Promise<void> {
    return this.change(() => this.write());
  }

  async add(list: SectionList, given: readonly (GivenFile | null | undefined)[]): Promise<void> {
    const files = given.filter(file => !!file);
    if (!files.length) return;
    await this.change(async () => {
      // One after the other, so entries keep the given order and a name given twice is uploaded
      // once. If one fails, write is not reached, and the entries added before it stay as unsaved.
      for (const file of files) await this.add_one(list, file);
      await this.write();
    });
  }
  private async add_one(list: SectionList, file: GivenFile): Promise<void> {
    const name = upload_path(file, '');
    if (!name) throw new Error('Could not read file');
    if (!this.lists.available.includes(name)) await this.upload(file, name);
    // Read after the upload, as the lists may have changed during it.
    const { available } = this.lists;
    const entries = this.lists[list];
    this.lists = {
      ...this.lists,
      [list]: entries.some(entry => entry.file === name) ? entries : [...entries, { file: name }],
      available: available.includes(name) ? available : [...available, name],
    };
  }
  private async upload(file: GivenFile, name: string): Promise<void> {
    const path = `sections/${name}`;
    // Another user may have uploaded a file with this name since the lists were loaded.
    const listing = await this.copy.list();
    if (!(listing instanceof Failure) && listing.files.some(entry => path_of(entry) === path)) return;
    const content = await common.readFile(file, 'data_url').catch(() => {
      throw new Error('Could not read file');
    });
    const keys = { path, encoding: 'base64', content };
    expect_answer(await this.copy.pkg.write('PUT', '/file', keys), is_accepted, 'Upload failed');
  }

  remove(list: SectionList, position: number): Promise<void> {
    const removed = this.lists[list][position];
    this.lists = { ...this.lists, [list]: this.lists[list].filter((_, index) => index !== position) };
    return this.change(async () => {
      // Written first, so the saved lists do not name a deleted file. If it fails, the file stays;
      // it also stays while another entry uses it.
      await this.write();
      const { pre, post } = this.lists;
      if (removed && ![...pre, ...post].some(({ file }) => file === removed.file)) {
        await this.copy.delete(`sections/${removed.file}`);
        await this.copy.list();
      }
    });
  }

  /**
   * Moves an entry to a gap of the target list. `slot` counts the gaps before the move: 0 is before the first entry.
   */
  async move(from: SectionList, position: number, to: SectionList, slot?: number): Promise<void> {
    const entry = this.lists[from][position];
    if (!entry) return;
    const source = this.lists[from].filter((_, index) => index !== position);
    const target = from === to ? source : [...this.lists[to]];
    const gap = slot ?? target.length;
    // Taking the entry out shifts later gaps of the same list by one: in [a, b, c], moving
    // position 0 to slot 2 leaves [b, c] and inserts at 1, giving [b, a, c]. Without a slot it
    // goes to the end.
    const index = from === to && slot !== undefined && position < slot ? gap - 1 : gap;
    // An index outside the list is brought to the nearest end. Within one list, target and source
    // are the same array, so both keys below get the result.
    target.splice(Math.max(0, Math.min(index, target.length)), 0, entry);
    this.lists = { ...this.lists, [from]: source, [to]: target };
    await this.save();
  }
}
