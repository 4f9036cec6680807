import type { Domain } from '../../expr/types';
import type { Action } from '../../records/action/action';
import type { Record } from '../../records/record/record';
import { saved_somewhere } from '../../records/record-ids';
import type { RecordValues, StoredRow } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { ViewId } from '../../screens/types';
import { in_background } from '../../session/requests/background';
import { follow_form, named_view } from '../forms';
import { begin_in_place } from '../what-follows';
import type { CalendarScreen } from './calendar';
import { first_times, moment_of } from './event-times';
import type { EventTemplate, Moment, SlotInfo } from './types';

export interface EventFormAction {
  action: Action;
  extra_search: Domain;
}

/** The action that opens the form of the given event, or of a new one if `records` is empty. */
export function form_action(
  screen: CalendarScreen,
  records: readonly Record[],
  template: EventTemplate,
): EventFormAction | false {
  const [record] = records;
  const leads_to = (view: ViewId, extra_search: Domain = []) => ({
    action: screen._modal_action(view),
    extra_search,
  });
  if (!record) {
    const view = template || screen.default_new_view_id;
    if (view) return leads_to(view);
  } else if (screen.default_open_view_field) {
    const view = named_view(record, screen.default_open_view_field);
    if (view) return leads_to(view, screen._resolve_dynamic_open_domain(record));
  } else if (screen.default_open_view_id) {
    return leads_to(screen.default_open_view_id, saved_somewhere(record.id) ? [['id', '=', record.id]] : []);
  }
  const action = screen.default_action;
  return !!action && { action, extra_search: [] };
}

/** Shows what a form has saved. If the event begins on another day than before, the calendar goes to that day. */
function show_saved(screen: CalendarScreen, values: StoredRow, chosen?: Moment) {
  const start = () => screen.get_start_date_value(screen.get_record_by_id(values.id));
  const former = start() ?? (chosen && moment_of(chosen));
  screen.take_saved(values.id, values);
  const day = start();
  if (former && day && !day.isSame(former, 'day')) screen.setCurrentDate(day);
}

/**
 * Updates the calendar when the form of an event is saved. The user may step to another event in the same form, so the
 * saved values tell which event it is.
 */
export function follow_event_form(screen: CalendarScreen, event: Record, form: Screen): void {
  // Other buttons of the form may have changed the event, or deleted it.
  form._on_modal_close = () => in_background(screen.refresh_event(event.id));
  follow_form(
    form,
    values => show_saved(screen, values),
    ([changed]) => in_background(screen.refresh_event(changed?.id ?? event.id)),
  );
}

/** Fills in a new event, which lies on the day that the user has chosen. */
export function fill_new_form(
  screen: CalendarScreen,
  form: Screen,
  { start }: SlotInfo,
  template: EventTemplate,
): void {
  const { start_date_field: first, end_date_field: last } = screen;
  const record = form.active_record;
  if (!record || !first) return;
  let times: RecordValues | undefined;
  begin_in_place(
    record,
    [first, ...(last ? [last] : [])].map(({ name }) => name),
    offered => {
      // The server's offer arrives late.
      if (!times || offered[first.name]) times = first_times(screen, start, offered);
      return times;
    },
  );
  // A template may create several events, or events that look different here, so all are read again.
  const reload = async () => {
    await screen.reload_data();
    screen.redraw_events();
  };
  follow_form(
    form,
    values => (template ? in_background(reload()) : show_saved(screen, values, start)),
    ([changed]) => {
      if (template) in_background(reload());
      else if (changed) show_saved(screen, { ...changed._values, id: changed.id }, start);
      else screen.redraw_events();
    },
  );
}
