import { validateDate } from '../expr/common/dates';
import { bare_path } from '../expr/templates';
import { moved_end, read_stored, type TemporalKind } from '../expr/temporal';
import type { Record } from '../records/record/record';
import { saved_somewhere } from '../records/record-ids';
import type { CalendarScreen } from '../views/calendar/calendar';
import type { DateField } from './date';
import type { Field } from './field/field';

const date_in = (record: Record, { name, type }: Field) =>
  read_stored(record.get_value(name), type as TemporalKind);

/**
 * The fields that end what `start` begins. A calendar tells which two of its fields belong together. Otherwise only a
 * time belongs to the time that limits it: two days may also be those of an invoice and its payment.
 */
function ends_of(start: DateField): Field[] {
  const { layout_screen: form, filter } = start;
  if (!form || filter) return [];
  // A button may have the same name as a date.
  const dates = form.fields.filter(({ type }) => type === 'date' || type === 'datetime') as DateField[];
  const found: Field[] = [start];
  const calendar = form.parent as Partial<CalendarScreen> | undefined;
  if (calendar?.model === form.model && calendar.start_date_field?.name === start.name) {
    const { end_date_field: end } = calendar;
    // The form of a new event may lack this field, but the calendar has filled it in.
    if (end && end.name !== start.name) found.push(dates.find(({ name }) => name === end.name) ?? end);
  }
  for (const { name, type } of found) {
    const is_limited = (date: DateField) => !!date.min_date && bare_path(String(date.min_date)) === name;
    const are_times = (date: DateField) => type === 'datetime' && date.type === 'datetime';
    found.push(...dates.filter(date => are_times(date) && is_limited(date) && !found.includes(date)));
  }
  return found.slice(1);
}

/** Moves the ends of an appointment with its start, so that it keeps its length. Returns the moved fields of the form. */
export function move_ends(start: DateField, value: unknown, record: Record): Field[] {
  const [from, to] = [date_in(record, start), read_stored(value, start.type as TemporalKind)];
  if (!from || !to || from.isSame(to)) return [];
  return ends_of(start).filter(field => {
    const end = date_in(record, field);
    // The user may be correcting a start that lies after its end.
    if (!end || end.isBefore(from, end.isDate ? 'day' : undefined)) return false;
    if (saved_somewhere(record.id) && field.is_readonly(record)) return false;
    field.set_value(validateDate(moved_end(from, end, to), field.type), record);
    return field.layout_screen === start.layout_screen;
  });
}
