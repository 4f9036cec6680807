import { observable, runInAction } from 'mobx';
import { known_to_server } from '../../records/record-ids';
import { FormScreen } from '../../screens/form';
import type { Screen } from '../../screens/screen/screen';
import { is_in_sight, is_kept } from '../../session/open-screens/in-sight';
import { Failure } from '../../session/requests/failures';
import type { Shape } from '../../session/requests/reading';
import { is_session_over } from '../../session/session-owner';
import { read, reason_of } from '../expect-answer';
import { Tasks } from '../tasks';

export const is_open = (screen: Screen): boolean =>
  !is_session_over(screen) && is_kept(screen) && is_in_sight(screen);

/**
 * The saved record that a viewer shows. Null until the viewer is ready, for a new record, and once the viewer is
 * closed.
 */
export function viewed_record(screen: Screen) {
  const record = screen.initialized && is_open(screen) && screen.active_record;
  return record && known_to_server(record.id) ? record : null;
}

/** A form that shows an agent's session or plan, beside the record that stands for it. */
export abstract class ViewerScreen extends FormScreen {
  @observable accessor contentLoading = false;
  @observable accessor contentError: string | null = null;
  protected readonly tasks = new Tasks();

  /** Loads what the viewer shows. If a reload fails, the former content stays, with an error text. */
  protected async load_content<T>(
    path: string,
    fits: Shape<T>,
    otherwise: string,
    show: (content: T) => void,
  ) {
    const is_latest = this.tasks.begin('content');
    runInAction(() => {
      this.contentLoading = true;
      this.contentError = null;
    });
    const content = await read(this, path, {}, fits);
    if (!is_latest()) return;
    runInAction(() => {
      this.contentLoading = false;
      if (content instanceof Failure) this.contentError = reason_of(content, otherwise);
      else show(content);
    });
  }
}
