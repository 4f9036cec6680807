import { action, computed, observable, observableRef, reaction, runInAction } from 'mobx';
import { known_to_server } from '../records/record-ids';
import { FormScreen } from '../screens/form';
import type { SaveOptions } from '../screens/types';
import { in_background } from '../session/background';
import { Failure, is_lost } from '../session/failures';
import type { Shape } from '../session/reading';
import { write } from '../session/writing';
import { read, reason_of } from './answers';
import { Tasks } from './tasks';

/** A record by its id, or one that the server doesn't know yet. */
type Subject = number | 'new';

/**
 * An editor that keeps a draft and saves it as a whole: other screens and the host see its edits as their own. Until
 * what is shown was read there is no draft of it: nothing to edit, and nothing to save. `discard` reads it again.
 */
export abstract class DraftEditorScreen<Payload> extends FormScreen {
  @observable accessor changes = 0;
  @observable accessor loading = false;
  @observable accessor saving = false;
  @observable accessor loadError: string | null = null;
  readonly tasks = new Tasks();
  /** What the draft is of, or will be once it was read. */
  @observableRef accessor subject: Subject | null = null;
  /** The answer of the last save got lost. */
  save_lost = false;
  private stop_following?: () => void;

  /** What the server answers to a reading as to a save. */
  abstract readonly is_payload: Shape<Payload>;
  /** Where the server gives a draft to edit. */
  abstract path_of(id: number): string;
  /** Puts what the server has in the place of the draft. */
  abstract _apply(payload: Payload): void;
  abstract clear_draft(): void;
  /** Reads what the record that is shown now needs. */
  abstract open(subject: Subject): Promise<void>;
  /** What the save before this one has made is the draft's: it must not be made again. */
  abstract take_over_saved(now: Payload): void;
  abstract save(): Promise<boolean>;
  abstract discard(): Promise<void>;

  override start(): void {
    super.start();
    const shown = (): Subject | null => {
      const record = this.initialized && this.active_record;
      if (!record) return null;
      return known_to_server(record.id) ? record.id : 'new';
    };
    const follow = (subject: Subject | null) => {
      // A view that is set up anew takes no edits away.
      if (subject && !(subject === this.subject && this.dirty)) in_background(this.open(subject));
    };
    this.stop_following = reaction(shown, follow, { fireImmediately: true });
  }
  destroy(): void {
    this.stop_following?.();
    this.tasks.forget();
  }
  /** What was shown before is gone, whether the next one can be read or not. */
  @action turn_to(subject: Subject) {
    if (subject === this.subject) return;
    // What is still on its way is of the former one.
    this.tasks.begin('draft');
    this.subject = subject;
    this.changes = 0;
    this.save_lost = false;
    this.loading = false;
    this.loadError = null;
    this.clear_draft();
  }

  @computed get dirty(): boolean {
    return this.changes > 0;
  }
  override get has_drafts(): boolean {
    return this.dirty;
  }
  override async save_active_record(options: SaveOptions = {}): Promise<unknown> {
    return (!this.dirty || (await this.save())) && super.save_active_record(options);
  }
  override discard_changes(): Promise<void> {
    return this.discard();
  }
  _snack(message: string, level = 'info'): void {
    this.notifications.addSnack({ message, level, persistant: false });
  }

  /** Answers whether the draft is the server's now. */
  async load_draft(subject: Subject, path: string, otherwise: string): Promise<boolean> {
    this.turn_to(subject);
    const is_latest = this.tasks.begin('draft');
    runInAction(() => {
      this.loading = true;
      this.loadError = null;
    });
    const payload = await read(this, path, {}, this.is_payload);
    if (!is_latest()) return false;
    runInAction(() => {
      this.loading = false;
      if (payload instanceof Failure) this.loadError = reason_of(payload, otherwise);
      else this.show_stored(payload);
    });
    return !(payload instanceof Failure);
  }
  private show_stored(payload: Payload) {
    this._apply(payload);
    this.save_lost = false;
  }

  /** `body` is asked for at the last moment: what a lost save has made belongs to it. */
  async save_draft(id: number, path: string, body: () => object, done: string): Promise<boolean> {
    const is_latest = this.tasks.begin('draft');
    this.saving = true;
    try {
      if (this.save_lost) {
        const now = await read(this, this.path_of(id), {}, this.is_payload, { tell: true });
        // The draft may have given way to another one, which is not to be saved here.
        if (now instanceof Failure || !is_latest()) return false;
        runInAction(() => this.take_over_saved(now));
        this.save_lost = false;
      }
      const payload = await write(this, 'POST', path, { ...body() }, this.is_payload);
      if (payload instanceof Failure) {
        if (is_lost(payload) && is_latest()) this.save_lost = true;
        return false;
      }
      if (is_latest()) runInAction(() => this.show_stored(payload));
      // What was read meanwhile may be from before.
      else if (this.subject === id) in_background(this.discard());
      this._snack(done, 'success');
      return true;
    } finally {
      this.saving = false;
    }
  }
}
