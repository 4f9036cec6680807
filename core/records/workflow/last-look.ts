import { observableRef } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { screens_of } from '../../session/open-screens/in-sight';
import { Failure } from '../../session/requests/failures';
import { read_apart } from '../group/apart';
import type { Record } from '../record/record';
import { reload_values } from '../record/reload';
import { as_loaded } from '../record/replacing';
import type { RecordId } from '../types';
import type { QuestionPlace } from './question-place';
import { changes_since_seen, forget_seen, note_seen, see_at_press, was_seen } from './seen';

/** Milliseconds. If the record can't be read by then, the last look before an answer has failed. */
const longest_look = 15_000;
/** Stands for the whole record if the last look has failed. */
const unread = '';

/**
 * What the user knows about the record that an answer covers. The form lists what others have changed since the user's last
 * press. The record is read once more right before the answer is sent, and what is new then holds it up.
 */
export class LastLook {
  /** The record, as the screen shows it on which the step was started. */
  @observableRef private accessor record: Record | undefined = undefined;
  /** How many presses in a row have sent nothing, by the label of the field that had changed. */
  private held: ReadonlyMap<string, number> = new Map();

  constructor(private readonly place: QuestionPlace) {}

  /**
   * Reads the record again through the screen on which the user has seen it, which shows the same fields. False if the
   * server can't be reached.
   */
  async read(): Promise<boolean> {
    const { id, model, screen } = this.place;
    if (id === undefined || screen.model !== model) return true;
    const record = await read_through(screen, id);
    const is_read = !(record instanceof Failure);
    this.record = is_read ? record : (this.record ?? screen.get_record_by_id(id));
    if (this.record && !was_seen(this.record)) note_seen(this.record);
    return is_read;
  }
  /** The record as a list shows it. Over a list or dashboard, its name alone says too little. */
  async find_row(over: Screen, reading?: Promise<unknown>): Promise<Record | undefined> {
    const { id, model, screen } = this.place;
    if (over.single_record || id === undefined) return undefined;
    const pages = [over, ...screens_of(over.connection.main_screen_group)];
    const lists = pages.flatMap(page => [page, ...screens_of(page.tiles)]);
    const list = lists.find(each => !each.single_record && each.model === model && each.initialized);
    if (list !== screen) {
      const row = list && (await read_through(list, id));
      return row instanceof Failure ? list?.get_record_by_id(id) : row;
    }
    await reading;
    return this.record;
  }
  /** The records for which the form opens, so that their screen knows what was worked on. */
  get found(): Record[] {
    return this.record ? [this.record] : [];
  }

  /** What others have changed since the user's last press, by the label of the field. */
  private get news(): ReadonlyMap<string, string> {
    return this.record ? changes_since_seen(as_loaded(this.record)) : new Map();
  }
  /** Says what others have changed, because the form covers the record. */
  get notice(): string {
    const changes = [...this.news].map(([label, change]) => `${label}: ${change}`).join('\n');
    const message = 'This has changed since you saw it:\n{changes}';
    return changes && translated(this.place.screen.locale, message, { changes });
  }

  /**
   * Call this when the user presses a button of the form, and the returned function when their own corrections are saved.
   * With the press, the user has read the notice. `corrected` are the records behind the form that the user has changed.
   * The other ones there can be older than what the notice says.
   */
  at_press(corrected: readonly Record[]): () => void {
    return see_at_press([...this.found.map(as_loaded), ...corrected]);
  }
  /**
   * Reads the record right before the answer is sent. Gives why the user must look again first, or undefined if the answer
   * can go. Nothing holds up more than two presses in a row: a clock changes with each look, and some records can't be read.
   */
  async holds_up(): Promise<'changed' | 'unread' | undefined> {
    const is_read = await at_most(longest_look, this.read());
    const reasons = is_read ? [...this.news.keys()] : [unread];
    this.held = new Map(reasons.map(reason => [reason, (this.held.get(reason) ?? 0) + 1]));
    if ([...this.held.values()].every(presses => presses > 2)) return undefined;
    return is_read ? 'changed' : 'unread';
  }
  /** What follows from the user's answer is no news to them. */
  forget() {
    for (const record of this.found) forget_seen(record);
  }
}

/**
 * Reads a record through a screen, so that it has the fields of that screen. Undefined if the user can't see it any more.
 */
async function read_through(screen: Screen, id: RecordId): Promise<Record | undefined | Failure> {
  const shown = screen.get_record_by_id(id);
  if (shown) return reload_values(shown, true, true).catch(() => new Failure('unreachable'));
  const row = await read_apart(screen.data, [['id', '=', id]]);
  if (row instanceof Failure) return row.kind === 'ended' ? undefined : row;
  return row && screen.data.records_of([row])[0];
}
