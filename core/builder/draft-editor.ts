import { action, computed, observable, observableRef, reaction, runInAction } from 'mobx';
import { known_to_server } from '../records/record-ids';
import { FormScreen } from '../screens/form';
import type { SaveOptions } from '../screens/types';
import { in_background } from '../session/requests/background';
import { Failure, is_lost } from '../session/requests/failures';
import type { Shape } from '../session/requests/reading';
import { write } from '../session/requests/writing';
import { read, reason_of } from './expect-answer';
import { Tasks } from './tasks';

/** The id of the edited record, or "new". */
type Subject = number | 'new';

/**
 * An editor that loads a draft from the server and saves it as a whole. Its unsaved edits count like those of any other
 * screen. Until the draft is loaded there is nothing to edit or to save.
 */
export abstract class DraftEditorScreen<Payload> extends FormScreen {
  @observable accessor changes = 0;
  @observable accessor loading = false;
  @observable accessor saving = false;
  @observable accessor loadError: string | null = null;
  readonly tasks = new Tasks();
  /** The record whose draft is shown or being loaded. */
  @observableRef accessor subject: Subject | null = null;
  /** True if the last save got no answer. The server may have done it. */
  save_lost = false;
  private stop_following?: () => void;

  /** Checks the answers to loads and saves, which have the same shape. */
  abstract readonly is_payload: Shape<Payload>;
  /** The request path that loads a record's draft. */
  abstract path_of(id: number): string;
  /** Replaces the draft by the server's data. */
  abstract _apply(payload: Payload): void;
  abstract clear_draft(): void;
  /** Loads the draft of the record that is shown now. */
  abstract open(subject: Subject): Promise<void>;
  /** Called before a save is repeated whose answer was lost. What that save has created must not be created again. */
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
      // A reload of the view shows the same record again. Keep its edits.
      if (subject && !(subject === this.subject && this.dirty)) in_background(this.open(subject));
    };
    this.stop_following = reaction(shown, follow, { fireImmediately: true });
  }
  destroy(): void {
    this.stop_following?.();
    this.tasks.forget();
  }
  /** Clears the former draft even if the next one then fails to load: its edits must not go to another record. */
  @action turn_to(subject: Subject) {
    if (subject === this.subject) return;
    // Answers that are still on their way belong to the former record, so drop them.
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

  /** Loads a draft from the server. Returns false if that fails, or if another load has started. */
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

  /** Saves the draft. `body` is called right before the request, because `take_over_saved` can change the draft. */
  async save_draft(id: number, path: string, body: () => object, done: string): Promise<boolean> {
    const is_latest = this.tasks.begin('draft');
    this.saving = true;
    try {
      if (this.save_lost) {
        const now = await read(this, this.path_of(id), {}, this.is_payload, { tell: true });
        // The user may have switched to another record, whose draft must not be saved here.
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
      // The draft was loaded again during the save, and may be older than it. So load it once more.
      else if (this.subject === id) in_background(this.discard());
      this._snack(done, 'success');
      return true;
    } finally {
      this.saving = false;
    }
  }
}
