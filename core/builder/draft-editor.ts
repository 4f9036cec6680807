import { computed, observable } from 'mobx';
import { FormScreen } from '../screens/form';
import type { SaveOptions } from '../screens/types';
import { Tasks } from './tasks';

/** An editor that keeps a draft and saves it as a whole: other screens and the host see its edits as their own. */
export abstract class DraftEditorScreen extends FormScreen {
  @observable accessor changes = 0;
  @observable accessor loading = false;
  @observable accessor saving = false;
  @observable accessor loadError: string | null = null;
  readonly tasks = new Tasks();
  /** The answer of the last save got lost. */
  save_lost = false;

  abstract save(): Promise<boolean>;
  abstract discard(): Promise<void>;

  @computed get dirty(): boolean {
    return this.changes > 0;
  }
  override get is_dirty(): boolean {
    return this.dirty || this.has_pending_changes();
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
}
