import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { embedded_in, is_within, screens_of, with_opened } from '../../session/open-screens/in-sight';
import { session_services } from '../../session/services';
import { company_in, is_session_over, person_in } from '../../session/session-owner';
import { records_in } from '../../session/unsaved-work';
import { find_name, name_of } from '../record/name';
import type { Record } from '../record/record';
import { latest_records } from '../record/replacing';
import type { RecordId } from '../types';
import type { StepSubject } from './asked-step';

/*
 * Where the form of a step may open.
 *
 * 1. Users who have started the step are asked wherever they are: over its record, or else over the next list or dashboard
 *    that they open. Others are asked only while they have the record open.
 * 2. The form never opens over another record, because users would take the question to be about that one. It never opens
 *    over another window either, because a press that is meant for that window must not answer the step.
 */

function dialogs_over(screen: Screen): Screen[] {
  const dialogs = screens_of(screen.modal_childs).filter(({ modal }) => modal === true);
  const others = [...embedded_in(screen), ...screens_of(screen.tiles)];
  return [...dialogs, ...[...dialogs, ...others].flatMap(dialogs_over)];
}

/** Questions wait while another user is signed in, or the same one works for another company. */
const who_works = ({ connection }: Screen) => `${person_in(connection)} ${company_in(connection)}`;

/** The records that a step is about, and the screens over which its form may open. */
export class QuestionPlace {
  private readonly asked: string;

  constructor(
    /** Where the step was started, or has asked first. */
    readonly screen: Screen,
    readonly subject: StepSubject,
    /** Whether this user has started the step. */
    private readonly is_own: () => boolean,
  ) {
    this.asked = who_works(screen);
  }

  get model(): string {
    const { screen, subject } = this;
    return ('id' in subject ? subject.model : subject[0]?.screen.model) || screen.model;
  }
  get ids(): RecordId[] {
    const { subject } = this;
    return 'id' in subject ? [subject.id] : latest_records(subject).map(({ id }) => id);
  }
  /** The id of the record, if the step is about a single one. */
  get id(): RecordId | undefined {
    const [id, second] = this.ids;
    return second ? undefined : id;
  }
  async find_name(): Promise<string> {
    const { screen, subject } = this;
    if ('id' in subject) return find_name(screen, subject.model || screen.model, subject.id);
    const [record, second] = latest_records(subject);
    if (second) return translated(screen.locale, '{count} records', { count: subject.length });
    return record ? name_of(record) || `#${record.id}` : '';
  }
  /** The step's records, as this screen shows them. */
  records_in(screen: Screen): Record[] {
    const { ids, model } = this;
    return screen.model === model ? records_in(screen).filter(({ id }) => ids.includes(id)) : [];
  }

  /** The screen over which the form belongs now. */
  private get best(): Screen | undefined {
    const { ids, screen } = this;
    const group = screen.connection.main_screen_group;
    const in_sight = (group && group.active_screen) || screen.root_screen;
    if (is_session_over(in_sight) || who_works(screen) !== this.asked) return undefined;
    const is_own = this.is_own();
    const shown = with_opened(in_sight);
    const shows_record = (each: Screen) => (is_own || each.single_record) && this.records_in(each).length > 0;
    if (shown.includes(screen) && (!ids.length || shows_record(screen))) return screen;
    const form = shown.find(each => each.single_record && shows_record(each));
    return form ?? (is_own && !in_sight.single_record ? in_sight : undefined);
  }
  /** The same, unless a window other than `form` is open there. */
  room_for(form?: Screen): Screen | undefined {
    const { best } = this;
    if (!best || session_services.is_window_open?.()) return undefined;
    const others = dialogs_over(best.root_screen).filter(dialog => dialog !== form);
    return others.every(dialog => is_within(best, dialog)) ? best : undefined;
  }
}
