import { runInAction } from 'mobx';
import { validateDate } from '../../expr/common/dates';
import type { Clause, Json } from '../../expr/types';
import type { Action } from '../../records/action/action';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import { isRecord, succeeded } from '../../session/answers';
import { in_background } from '../../session/background';
import { remove_screen } from '../../session/screen-group';
import type { CalendarScreen } from './calendar';
import { moment_of } from './event-times';
import type { EventTemplate, SlotInfo } from './types';

export interface EventFormAction {
  action: Action;
  extra_search: Clause[];
}

/** The way to the form of an event, or of a new one without records. */
export function form_action(
  screen: CalendarScreen,
  records: readonly Record[],
  template: EventTemplate,
): EventFormAction | false {
  const [record] = records;
  const leads_to = (view: Json, extra_search: Clause[] = []) => ({
    action: screen._modal_action(view),
    extra_search,
  });
  if (!record) {
    const view = template || screen.default_new_view_id;
    if (view) return leads_to(view);
  } else if (screen.default_open_view_field) {
    const value = record.get_value(screen.default_open_view_field);
    const view = Array.isArray(value) ? value[0] : value;
    if (view) return leads_to(view, screen._resolve_dynamic_open_domain(record));
  } else if (screen.default_open_view_id) {
    return leads_to(screen.default_open_view_id, record.id > 0 ? [['id', '=', record.id]] : []);
  }
  const action = screen.default_action;
  if (!action) return false;
  action.modal = true;
  return { action, extra_search: [] };
}

/** The saved values with the server's id, when the server did save. */
async function save_first(form: Screen, [record]: Record[]): Promise<RecordValues | false> {
  if (!record) return false;
  form.set_processing(true);
  try {
    const answer = await record.save();
    if (!succeeded(answer) || !isRecord(answer)) return false;
    const values = answer[String(record.id)] ?? Object.values(answer)[0];
    return isRecord(values) && { id: record.id, ...values };
  } finally {
    form.set_processing(false);
  }
}

/** Makes the form's save tell the calendar, and close the form. A refused one leaves it open, with its errors. */
function follow_form(
  form: Screen,
  on_saved: (values: RecordValues) => void,
  on_workflow_transition: (records: Record[]) => void,
): void {
  const save_and_close = async (records: Record[]) => {
    const values = await save_first(form, records);
    if (!values) return false;
    runInAction(() => {
      on_saved(values);
      remove_screen(form);
    });
    return [values];
  };
  const install = () => {
    const save = form.default_save_action;
    if (save) form.set_actions_map({ [save.name]: save_and_close, on_workflow_transition });
  };
  install();
  // The form may be there before its actions are.
  form.on_load_actions = install;
}

/** People may step on to another event in the same form: what comes back tells which one it is. */
export function follow_event_form(screen: CalendarScreen, event: Record, form: Screen): void {
  // Its other buttons change the event too, or delete it.
  form._on_modal_close = () => in_background(screen.refresh_event(event.id));
  follow_form(
    form,
    values => screen.take_saved(values.id, values),
    ([changed]) => in_background(screen.refresh_event(changed?.id ?? event.id)),
  );
}

/**
 * Nobody has typed these, so the form may be closed without a question. They win over the server's own defaults,
 * which are still on their way: with the first edit they count as typed.
 */
function put_defaults(record: Record, values: RecordValues): void {
  record.take_values(values);
  record.set_on_change_callback((_record: Record, names: string[]) => {
    record.set_on_change_callback(false);
    if (!record.work.edits.position) record.take_values(values);
    else
      record.set_values(Object.fromEntries(Object.entries(values).filter(([name]) => !names.includes(name))));
  });
}

/** A new event starts and ends where the person has pointed. */
export function fill_new_form(
  screen: CalendarScreen,
  form: Screen,
  { start }: SlotInfo,
  template: EventTemplate,
): void {
  const { start_date_field: first, end_date_field: last } = screen;
  const record = form.active_record;
  if (!record || !first || !last) return;
  const value = validateDate(moment_of(start), first.type || 'date');
  put_defaults(record, { [first.name]: value, [last.name]: value });
  // What a template makes may look different here, or be several events.
  const reload = async () => {
    await screen.reload_data();
    screen.redraw_events();
  };
  follow_form(
    form,
    values => (template ? in_background(reload()) : screen.take_saved(values.id, values)),
    ([changed]) => {
      if (template) in_background(reload());
      else if (changed) screen.take_saved(changed.id, changed._values);
      else screen.redraw_events();
    },
  );
}
