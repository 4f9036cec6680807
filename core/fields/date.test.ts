/*
 * Checks how date, time and date-time fields read, show, limit and shift values in different time
 * zones. Each test builds a small record with `sketch`, calls the fields directly, and compares
 * the shown texts with the stored ones. Date-times are stored in UTC and shown in local time,
 * while plain dates belong to no zone. Tests that depend on the zone set `TZ` before they build
 * the record.
 */
import { autorun } from 'mobx';
import { afterAll, expect, test, vi } from 'vitest';
import type { DateField, DateTimeField, TimeField } from './date';
import { sketch } from './testing';

type Json = any;

const { TZ } = process.env;
afterAll(() => {
  process.env.TZ = TZ;
});

// 23:30 UTC is 18:30 on the same day in Lima, five hours behind, but 12:30 on the next day in
// Auckland, thirteen hours ahead.
test.each([
  ['UTC', '31/03/2026 23:30'],
  ['America/Lima', '31/03/2026 18:30'],
  ['Pacific/Auckland', '01/04/2026 12:30'],
])('in %s, a date keeps its day and a date-time is shown in local time', (zone, moment_text) => {
  process.env.TZ = zone;
  const { record, field } = sketch(
    [
      { name: 'day', type: 'date' },
      { name: 'at', type: 'datetime' },
    ],
    { day: '2026-03-31', at: '2026-03-31 23:30:00' },
  );
  const day = field<DateField>('day');
  const at = field<DateTimeField>('at');
  expect(day.get_string_value(record)).toBe('31/03/2026');
  expect(at.get_string_value(record)).toBe(moment_text);
  // Reading and formatting must cancel out: what Lima shows as 18:30 goes back to the server as
  // 23:30.
  expect(day.format_value(day.get_value(record))).toBe('2026-03-31');
  expect(at.format_value(at.get_value(record))).toBe('2026-03-31 23:30:00');
  // The mask is the locale's format with each letter turned into a 9.
  expect([day.mask, at.mask]).toEqual(['99/99/9999', '99/99/9999 99:99']);

  // A row grouped by day shows that day in every time zone.
  record.store({ _time_grain: { at: { name: 'Day' } } });
  // The field lowercases the grain's name, so "Day" selects the grain "day".
  expect(at.get_string_value(record)).toBe('31-03-2026');
  // With this grain the text is read without conversion from UTC. Otherwise Auckland would get day
  // 1.
  expect(at.get_value(record, 'day')!.date()).toBe(31);
});

test.each(['America/Lima', 'Pacific/Auckland'])(
  'in %s, sends dates and times as stored when it asks the server for a field style',
  async zone => {
    process.env.TZ = zone;
    const values = { day: '2026-03-31', at: '2026-03-31 23:30:00', clock: '07:05:00' };
    const { record, field, requests } = sketch(
      [
        {
          name: 'day',
          type: 'date',
          conditional_style: true,
          conditional_style_dependencies: 'day;at;clock',
        },
        { name: 'at', type: 'datetime' },
        { name: 'clock', type: 'time' },
      ],
      values,
    );
    field('day').get_style(record);
    // The request goes out in the background, so wait until it is recorded.
    await vi.waitFor(() => expect(requests).toHaveLength(1));
    // The fields' own `get_value` returns moments in local time, but the server must receive the
    // texts as the record stores them.
    expect(requests[0]![1].data).toEqual(values);
  },
);

test('reads a typed time that the current day lacks, because clocks go forward', () => {
  process.env.TZ = 'Europe/Madrid';
  // In Madrid, clocks jump from 2:00 to 3:00 on this day, so 2:30 doesn't exist. Only `Date` is
  // faked; timers keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-29T12:00:00Z') });
  const { record, field } = sketch([{ name: 'it', type: 'time' }]);
  expect(field('it').read_text('2:30', record)).toBe('02:30:00');
  // Later tests compare `{_today}` with the real day, so the real clock must be back.
  vi.useRealTimers();
});

test('keeps an unreadable time in the record, and shows an empty text', () => {
  const { record, field } = sketch([{ name: 'it', type: 'time' }], { it: '7.05' });
  // Formats are matched strictly, and a dot doesn't pass for the colon in "H:mm".
  expect(field<TimeField>('it').get_value(record)).toBeNull();
  expect(field('it').get_string_value(record)).toBe('');
  expect(record.get_value('it')).toBe('7.05');
});

// The limit of 23:30 UTC falls on 31 March in Lima and on 1 April in Auckland, so 1 April is
// beyond it only in Lima.
test.each([
  ['America/Lima', '2026-03-31', ''],
  ['Pacific/Auckland', '2026-04-01', '2026-04-01'],
])('in %s, a date-time limits a date field by its local day', (zone, last_day, next_day) => {
  process.env.TZ = zone;
  const { record, field } = sketch([{ name: 'it', type: 'date', max_date: '{end}' }], {
    it: last_day,
    end: '2026-03-31 23:30:00',
  });
  field<DateField>('it').get_max_value(record);
  expect(record.get_value('it')).toBe(last_day);
  record.store({ it: '2026-04-01' });
  field<DateField>('it').get_max_value(record);
  expect(record.get_value('it')).toBe(next_day);
});

/**
 * This is the day in UTC, so the test that uses it runs in UTC too.
 */
const today = new Date().toISOString().slice(0, 10);

// Limits compare whole days, so midnight today is not before the present moment. A limit without a
// value clears nothing, and a read-only field returns its limit before it looks at the value.
test.each<[case_: string, limits: Json, value: string, left: string]>([
  ['before today', { min_date: '{_today}' }, '2020-01-01', ''],
  ['today, though earlier than now', { min_date: '{_today}' }, today, today],
  ['the day of the other field', { max_date: '{end}' }, '2026-05-05', '2026-05-05'],
  ['after the other field', { max_date: '{end}' }, '2026-05-06', ''],
  ['limited by a field without a value', { max_date: '{missing}' }, '2026-05-06', '2026-05-06'],
  [
    'beyond the limit of a read-only field',
    { min_date: '{_today}', readonly: true },
    '2020-01-01',
    '2020-01-01',
  ],
])(
  'a date beyond its limit is cleared, but never while the field is drawn: %s',
  (_case, limits, value, left) => {
    process.env.TZ = 'UTC';
    const { record, field } = sketch([{ name: 'it', type: 'date', ...limits }], {
      it: value,
      end: '2026-05-05',
    });
    const it = field<DateField>('it');
    const ask = () => (limits.min_date ? it.get_min_value(record) : it.get_max_value(record));
    // The autorun calls `ask` once, immediately, and the final parentheses dispose of it. Inside
    // it MobX is computing a derivation, which the field takes as being drawn.
    autorun(() => void ask())();
    expect(record.get_value('it'), 'drawing the field changes nothing').toBe(value);
    // The same call outside an autorun may change the record.
    ask();
    expect(record.get_value('it')).toBe(left);
  },
);

test('a moved start takes the times along that it limits, but an invoice keeps its day of payment', () => {
  process.env.TZ = 'UTC';
  const { record, field } = sketch(
    [
      { name: 'start', type: 'datetime' },
      { name: 'end', type: 'datetime', min_date: '{start}' },
      { name: 'taxi', type: 'datetime', min_date: '{end}' },
      { name: 'invoice', type: 'date' },
      { name: 'payment', type: 'date', min_date: '{invoice}' },
    ],
    {
      start: '2026-05-05 09:00:00',
      end: '2026-05-05 17:00:00',
      taxi: '2026-05-06 10:00:00',
      invoice: '2026-05-05',
      payment: '2026-06-04',
    },
  );
  // The start moves by 4 days and 23 hours, so the end goes from 17:00 on the 5th to 16:00 on the
  // 10th. The taxi is limited by the end, not by the start, and follows in turn.
  field('start').choose('2026-05-10 08:00:00', record);
  field('invoice').choose('2026-05-10', record);
  expect(record._values).toMatchObject({
    end: '2026-05-10 16:00:00',
    taxi: '2026-05-11 09:00:00',
    payment: '2026-06-04',
  });

  // The start was typed for the wrong day, after the end.
  field('end').choose('2026-05-09 12:00:00', record);
  // Moving the end back along with the start would put it on 8 May, although it already fits the
  // new start.
  field('start').choose('2026-05-09 08:00:00', record);
  expect(record.get_value('end')).toBe('2026-05-09 12:00:00');
});

test('an event that a calendar ends with a day keeps its days when it begins at an earlier hour', () => {
  process.env.TZ = 'UTC';
  // No `min_date` links the two fields here: the parent names them as start and end.
  const names = { start_date_field: { name: 'start' }, end_date_field: { name: 'last_day' } };
  const { record, screen } = sketch(
    [
      // A step of the workflow, whose button has the name of a field.
      { name: 'last_day', type: 'button' },
      { name: 'start', type: 'datetime' },
      { name: 'last_day', type: 'date' },
    ],
    { start: '2026-05-05 09:00:00', last_day: '2026-05-06' },
    { parent: { model: 'thing', ...names } },
  );
  // Chosen by position, because the button comes first. The start moves by less than five full
  // days, yet the last day must move by five calendar days, from the 6th to the 11th.
  screen.fields[1]!.choose('2026-05-10 08:00:00', record);
  expect([record.get_value('last_day'), record.get_field('last_day')!.type]).toEqual(['2026-05-11', 'date']);
});
