/*
 * Drives a calendar screen against a test server and checks both ends: what the screen's records
 * say and what the server's tables hold. A typical test writes rows, opens the calendar, moves an
 * event or saves its form, and compares. The tests share one `connection`, whose message queue
 * some of them empty midway, so that only later messages count. Time zones and changed view
 * designs are set before the calendar opens, and faults before the request that they should hit.
 * Held requests fix the order in which answers, moves and searches overlap.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { read_domain } from '../../../devserver/db/domain';
import { moment } from '../../expr/temporal';
import type { DateField } from '../../fields/date';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import type { ViewDefinition } from '../../screens/types';
import { add_screen } from '../../session/open-screens/add-screen';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import { snack_texts } from '../../session/testing';
import type { CalendarScreen } from './calendar';

with_server();

/**
 * The time zone belongs to the whole process, so a test that switches it would otherwise affect
 * the tests after it.
 */
const zone = process.env.TZ;
afterEach(() => {
  process.env.TZ = zone;
});

/**
 * These are ids of views. The first shows rows of `task`, which have times, and the second rows of
 * `delivery`, which have plain dates.
 */
const [tasks, deliveries] = [42, 44];

/** Opens a calendar with the events of a month, in the user's time zone. */
async function open_calendar(view_id: number, month = moment([2026, 2])): Promise<CalendarScreen> {
  // Months count from 0 in moment's arrays, so the default month [2026, 2] is March 2026.
  const calendar = await open_view<CalendarScreen>(connection, view_id);
  // `endOf` changes the moment that it is called on, so the end is made from a clone. Without it,
  // start and end would be the same moment.
  calendar.setCalendarVisibleRange(month, month.clone().endOf('month'));
  // A change of the range searches after a delay. The wait ends once that timer is gone and at
  // least one record is there, so the chosen month must contain an event.
  await until(() => calendar._calendarRangeSearchTimeout === null && calendar.data.records.length);
  await settled(calendar);
  return calendar;
}
/**
 * Writes straight into the database, past the client. Start and end must therefore be given in
 * UTC, and an `end` of null makes an event without an end.
 */
const add_task = (start: string, end: string | null, title = 'Event') =>
  server.world.db.insert('task', { company: 1, title, state: 'open', start, end });
/**
 * Counts from the start of the log. Tests that care only about later requests empty
 * `server.world.requests` first.
 */
const requests = (path: string) => server.world.requests.filter(request => request.path === path);
/** The day and the time in the user's time zone. */
const shown = (value: unknown) => moment(value as Date).format('DD HH:mm');

// The zones lie on both sides of UTC. A date that is read as midnight in UTC would be 19:00 of the
// day before in Lima, and midnight in Kiritimati, written in UTC, would fall on the day before as
// well.
test.each(['Europe/Madrid', 'America/Lima', 'Pacific/Kiritimati'])(
  'whole days are the same in every time zone, and move by days: %s',
  async TZ => {
    process.env.TZ = TZ;
    const values = {
      company: 1,
      name: 'Pallets',
      first_day: '2026-03-28',
      last_day: '2026-03-29',
      carrier: 'own',
    };
    const { id } = server.world.db.insert('delivery', values);
    const calendar = await open_calendar(deliveries);
    const event = calendar.get_record_by_id(id)!;
    expect(calendar.get_title_value(event)).toBe('Pallets');
    // The stored last day belongs to the event, but the calendar's end is exclusive: a `last_day`
    // of the 29th gives midnight at the start of the 30th.
    expect([calendar.get_start_date_value(event), calendar.get_end_date_value(event)].map(shown)).toEqual([
      '28 00:00',
      '30 00:00',
    ]);
    // The clocks change between the two days.
    await calendar.move_event(event, new Date(2026, 2, 29));
    // Both dates move by one day, so the delivery still covers two days, and they are stored as
    // dates without a time.
    expect(server.world.db.get('delivery', id)).toMatchObject({
      first_day: '2026-03-29',
      last_day: '2026-03-30',
    });
  },
);

// Each row holds the stored times, then the day and time that should show. An event without length
// is shown as half an hour, 10:05 to 10:35, so that it has a height. One that merely ends at
// midnight is no whole day.
test.each<[string, string, string, string, string]>([
  // The stored times are in UTC. Madrid is an hour ahead.
  ['an hour', '09:05', '10:05', '12 10:05', '12 11:05'],
  ['an event without length', '09:05', '09:05', '12 10:05', '12 10:35'],
  ['an evening until midnight', '21:00', '23:00', '12 22:00', '13 00:00'],
])(
  "the times of %s show in the user's time zone, and keep their length when it is moved",
  async (_case, from, to, start, end) => {
    process.env.TZ = 'Europe/Madrid';
    const { id } = add_task(`2026-03-12 ${from}:00`, `2026-03-12 ${to}:00`);
    const calendar = await open_calendar(tasks);
    const event = calendar.get_record_by_id(id)!;
    expect([calendar.get_start_date_value(event), calendar.get_end_date_value(event)].map(shown)).toEqual([
      start,
      end,
    ]);
    // `slice(3)` cuts the day off "12 10:05", so the title begins with the time alone: "10:05
    // Event".
    expect(calendar.get_title_value(event)).toBe(`${start.slice(3)} Event`);
    await calendar.move_event(event, new Date(2026, 2, 13, 23));
    // The length comes from the stored times, not from the shown ones. For the event without
    // length it is 0, so the half hour that the calendar shows must not reach the database.
    const length = moment(`2026-03-12 ${to}`).diff(`2026-03-12 ${from}`);
    // 23:00 in Madrid is 22:00 in UTC. The evening of two hours thus ends at 00:00 UTC on the
    // 14th.
    const moved = {
      start: '2026-03-13 22:00:00',
      end: moment('2026-03-13 22:00').add(length).format('YYYY-MM-DD HH:mm:ss'),
    };
    expect(server.world.db.get('task', id)).toMatchObject(moved);
  },
);

test('an event from midnight to midnight shows and moves as a whole day', async () => {
  process.env.TZ = 'Europe/Madrid';
  // In Madrid these are the midnights at the start of the 12th and of the 13th.
  const { id } = add_task('2026-03-11 23:00:00', '2026-03-12 23:00:00');
  const calendar = await open_calendar(tasks);
  const event = calendar.get_record_by_id(id)!;
  // With both times at midnight, the day of the end counts in full, like the last day of a
  // delivery. The event covers the 12th and the 13th, so its exclusive end is the 14th.
  expect(shown(calendar.get_end_date_value(event))).toBe('14 00:00');
  await calendar.move_event(event, new Date(2026, 2, 28));
  // Midnight of March 28 in Madrid is 23:00 UTC on the 27th. The end moves along to midnight of
  // the 29th, which still has the winter offset, as the clocks change later in that night.
  expect(server.world.db.get('task', id)).toMatchObject({
    start: '2026-03-27 23:00:00',
    end: '2026-03-28 23:00:00',
  });
});

// Each row gives the day on which the shift is stored, the day to which it moves and the hour at
// which it starts.
test.each([
  // Clocks go forward in the night to March 29.
  ['the day before the change', 10, 28, 8],
  ['the day of the change', 10, 29, 8],
  ['the night of the change', 10, 28, 20],
  ['a day before it, from the day of the change', 29, 28, 8],
])('a shift of 13 hours lasts as long on the clock after a move to %s', async (_case, from, to, hour) => {
  process.env.TZ = 'Europe/Madrid';
  // Hours above 23 run on into the next day: 20 + 13 = 33 is 9:00 of the following day. Going
  // through a local date gives each time the offset of its own day, so 8:00 is 07:00 UTC on March
  // 28 but 06:00 UTC on March 29.
  const time = (day: number, hours: number) =>
    moment(new Date(2026, 2, day, hours))
      .utc()
      .format('YYYY-MM-DD HH:mm:ss');
  const { id } = add_task(time(from, hour), time(from, hour + 13));
  const calendar = await open_calendar(tasks);
  await calendar.move_event(calendar.get_record_by_id(id)!, new Date(2026, 2, to, hour));
  // The clock decides, not the elapsed time. From 20:00 on the 28th to 9:00 on the 29th only 12
  // hours pass, 19:00 to 07:00 in UTC. Adding 13 real hours would end the shift at 10:00.
  expect(server.world.db.get('task', id)).toMatchObject({ start: time(to, hour), end: time(to, hour + 13) });
});

// In Chile and Egypt, clocks go forward at midnight, so the day begins at 1:00. In Cuba they go back to midnight.
const changes = [
  ['America/Santiago', '2026-09-06'],
  ['Africa/Cairo', '2026-04-24'],
  ['America/Havana', '2026-03-08'],
  ['America/Havana', '2026-11-01'],
  ['Europe/Madrid', '2026-03-29'],
] as const;
// Each change of the clocks is tested twice, once with deliveries and once with tasks.
test.each(
  changes.flatMap(change => [
    ['dates', ...change],
    ['times', ...change],
  ]),
)('whole days that are stored as %s stay whole when the clocks change: %s, %s', async (kind, TZ, change) => {
  process.env.TZ = TZ;
  // Counts days from noon, because midnight may not exist or may come twice on the day of a
  // change. `startOf('day')` then finds the real beginning, for example 1:00 in Santiago.
  const day = (offset: number) => moment(`${change} 12:00`).add(offset, 'days').startOf('day');
  // Dates are stored as the local day, times as the UTC moment at which that local day begins.
  const stored = (offset: number) =>
    kind === 'dates' ? day(offset).format('YYYY-MM-DD') : day(offset).utc().format('YYYY-MM-DD HH:mm:ss');
  const add = (first_day: string, last_day: string) =>
    kind === 'dates'
      ? server.world.db.insert('delivery', {
          company: 1,
          name: 'Pallets',
          first_day,
          last_day,
          carrier: 'own',
        })
      : add_task(first_day, last_day);
  // All three events begin on the day before the change and last one, two or three days. As the
  // last day is inclusive, an event of three days runs from offset -1 to offset 1.
  const events = [1, 2, 3].map(days => ({ days, row: add(stored(-1), stored(days - 2)) }));
  const calendar = await open_calendar(
    kind === 'dates' ? deliveries : tasks,
    moment(change).startOf('month'),
  );
  for (const { days, row } of events) {
    // A time without length is no whole day.
    if (kind === 'times' && days === 1) continue;
    // Looked up anew each time, so that each check sees the record that the calendar holds after
    // the last save.
    const event = () => calendar.get_record_by_id(row.id)!;
    // From offset -1, these moves cross the change forwards and backwards and also land on the day
    // itself. An hour that is gained or lost in one move would show in one of the next.
    for (const start of [0, 1, -1, -2, 0, -1]) {
      await calendar.move_event(event(), day(start).toDate());
      // A row has either the two dates or the two times. Reading all four lets one comparison
      // serve both kinds.
      const {
        first_day,
        last_day,
        start: from,
        end: to,
      } = server.world.db.get(kind === 'dates' ? 'delivery' : 'task', row.id)!;
      const end = calendar.get_end_date_value(event());
      const found = [first_day ?? from, last_day ?? to, end?.valueOf()];
      // For three days from offset 0, the stored days are 0 and 2, and the calendar's exclusive
      // end is the beginning of day 3.
      expect(found).toEqual([stored(start), stored(start + days - 1), day(start + days).valueOf()]);
    }
  }
});

test('a refused move is undone, and a move whose answer was lost shows what the server has', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  const start = () => calendar.get_record_by_id(id)!.get_value('start');
  const key = calendar.calendarEventsKey;
  // Only one request is refused, so the next save reaches the server again.
  server.world.faults.add({ path: '/data/save', error: 'Closed', times: 1 });
  const move = () => calendar.move_event(calendar.get_record_by_id(id)!, '2026-03-20 09:00:00');
  expect(await move()).toBe(false);
  // The event is back at its old start, and the key has still grown by one.
  expect([start(), calendar.calendarEventsKey]).toEqual(['2026-03-12 09:00:00', key + 1]);
  expect(calendar.get_record_by_id(id)!._changed).toEqual({});
  // With "after", the server stores the move and only its answer is lost. The client can't know
  // this, so it has to ask the server for the event instead of trusting its old place.
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  // The message comes after the move has returned. Emptying the queue before it arrives would
  // leave it among the messages of the second move.
  await until(() => snack_texts(connection).includes('The move was undone.'));
  connection.notifications.snack_queue.length = 0;
  expect(await move()).toBe(false);
  // The failed move still reports false, but reading the event again brings the new start from the
  // server.
  await until(() => start() === '2026-03-20 09:00:00');
  // The server has moved the event, so no message says that the move was undone.
  expect(snack_texts(connection)).toEqual(["Can't reach the server. Check your connection and try again."]);
});

test('a move that the end of the session prevented is reported after signing in', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  server.world.sign_out();
  await calendar.move_event(calendar.get_record_by_id(id)!, '2026-03-20 09:00:00');
  await until(() => connection.status === false);
  // Drops whatever was said when the session ended, so that only messages from after the login are
  // compared.
  connection.notifications.snack_queue.length = 0;
  const group = new ScreenGroup(connection);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  // The calendar wasn't opened in this group, yet it must be found there as the same object,
  // together with the move that is still to be reported.
  expect(group.getScreen(tasks)).toBe(calendar);
  await until(() => snack_texts(connection).length);
  expect(snack_texts(connection)).toEqual(['The move was undone.']);
});

test('a moved event keeps the length that a colleague has given it meanwhile', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  // Taken before the colleague's change is read, and passed to the move later on.
  const chosen = calendar.get_record_by_id(id)!;
  server.world.db.get('task', id)!.end = '2026-03-12 12:00:00';
  await calendar.do_search();
  await settled(calendar);
  await calendar.move_event(chosen, '2026-03-13 09:00:00');
  // The colleague has made the event three hours long. From 9:00 it must therefore end at 12:00,
  // and not at 10:00, as the length from before the search would give.
  expect(server.world.db.get('task', id)!.end).toBe('2026-03-13 12:00:00');
});

test('a refused move is reported even if another month is shown', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  // Holds the refusal back, so that the calendar can turn to June before it arrives.
  const save = server.world.faults.hold({ path: '/data/save', error: 'Closed' });
  const moving = calendar.move_event(calendar.get_record_by_id(id)!, '2026-03-13 09:00:00');
  calendar.setCalendarVisibleRange(moment([2026, 5]), moment([2026, 5]).endOf('month'));
  await until(() => calendar._calendarRangeSearchTimeout === null);
  await settled(calendar);
  save.release();
  await moving;
  await until(() => snack_texts(connection).includes('The move was undone.'));
  // June doesn't contain the event, so there is no record left to put back. The calendar must
  // still not count as edited.
  expect([calendar.is_dirty, calendar.get_record_by_id(id)]).toEqual([false, undefined]);
});

test('an event that is moved twice returns to its first place if both moves fail', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  const event = calendar.get_record_by_id(id)!;
  // No request reaches the server from here on, neither the saves nor any attempt to read the
  // event again.
  server.world.faults.add({ path: '*', drop: 'before' });
  // Both moves start before either has failed. The second one begins with the event on the 20th,
  // but that place was never saved, so undoing must lead back to the 12th.
  const moves = ['2026-03-20 09:00:00', '2026-03-21 09:00:00'].map(day => calendar.move_event(event, day));
  expect(await Promise.all(moves)).toEqual([false, false]);
  expect([event.get_value('start'), event._changed]).toEqual(['2026-03-12 09:00:00', {}]);
  expect(snack_texts(connection).join()).not.toContain('Your changes are kept');
});

// Each row gives an ending for the test's name and the months to turn to between the moves. [5, 2]
// is June and then March again, so the event's record leaves the calendar and is read anew.
test.each([
  ['', []],
  [', even if another month was shown meanwhile', [5, 2]],
])(
  'an event that is moved twice stays at its last place if only the first move fails%s',
  async (_case, months) => {
    const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
    const calendar = await open_calendar(tasks);
    const event = calendar.get_record_by_id(id)!;
    const answer = server.world.faults.hold({ path: '/data/save', drop: 'after' });
    const first = calendar.move_event(event, '2026-03-20 09:00:00');
    // The second move must start while the first save is on its way; moving earlier would test two
    // moves before any request.
    await answer.ready;
    const second = calendar.move_event(event, '2026-03-21 09:00:00');
    for (const month of months) {
      calendar.setCalendarVisibleRange(moment([2026, month]), moment([2026, month]).endOf('month'));
      await until(() => calendar._calendarRangeSearchTimeout === null);
      await settled(calendar);
    }
    answer.release();
    // False tells of a failed move, and a saved one gives undefined.
    expect([await first, await second]).toEqual([false, undefined]);
    // Undoing or reading again after the first failure must not take back the newer place.
    expect(server.world.db.get('task', id)!.start).toBe('2026-03-21 09:00:00');
  },
);

test('an event that is moved again during a save ends at its last place', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  const event = calendar.get_record_by_id(id)!;
  // Leaves out the requests from opening the calendar, as the saves are counted below.
  server.world.requests.length = 0;
  const save = server.world.faults.hold('/data/save');
  const moves = [calendar.move_event(event, '2026-03-20 09:00:00')];
  await save.ready;
  moves.push(calendar.move_event(event, '2026-03-21 09:00:00'));
  save.release();
  await Promise.all(moves);
  expect(server.world.db.get('task', id)!.start).toBe('2026-03-21 09:00:00');
  expect(calendar.get_record_by_id(id)!.get_value('start')).toBe('2026-03-21 09:00:00');
  // The first save was already sent with the 20th, so the 21st needs a request of its own. A
  // single request would mean that the second move was lost or had waited for nothing.
  expect(requests('/data/save')).toHaveLength(2);
});

test('a moved event keeps its place while the calendar is read again during a slow save', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  const start = () => calendar.get_record_by_id(id)!.get_value('start');
  const move = (to: string) => calendar.move_event(calendar.get_record_by_id(id)!, to);
  const read_again = async () => {
    await calendar.do_search(calendar.search_state);
    await settled(calendar);
  };
  // The request itself is held, so the server still has the event on the 12th. Each search in
  // between brings this old start, and the calendar must keep showing the place of the unsaved
  // move.
  const save = server.world.faults.hold('/data/save', 'request');
  const moves = [move('2026-03-20 09:00:00')];
  await read_again();
  expect(start()).toBe('2026-03-20 09:00:00');
  moves.push(move('2026-03-21 09:00:00'));
  await read_again();
  expect(start()).toBe('2026-03-21 09:00:00');
  save.release();
  await Promise.all(moves);
  expect([server.world.db.get('task', id)!.start, start()]).toEqual(
    Array.from({ length: 2 }, () => '2026-03-21 09:00:00'),
  );
});

test('each request has the visible range and the active filter, and several turns cause one request', async () => {
  const calendar = await open_calendar(tasks);
  server.world.requests.length = 0;
  // Makes new moments on each call, as moments can be changed in place and must not be shared
  // between turns.
  const range = (month: number) => [moment([2026, month]), moment([2026, month]).endOf('month')] as const;
  // Turns to April, May and June, and then to June again, without a pause. Only the last range
  // matters, so a single search is expected.
  for (const month of [3, 4, 5, 5]) calendar.setCalendarVisibleRange(...range(month));
  await until(() => requests('/data/get').length);
  await settled(calendar);
  expect(requests('/data/get')).toHaveLength(1);

  await calendar.do_search({
    current_search: ['OR', ['state', '=', 'open'], ['start', '=', 'x']],
  });
  await settled(calendar);
  // Makes the calendar ask for the number of events too, which must be counted with the same
  // search as the rows.
  await calendar.data.getRecordsCount();
  // The last two requests are the one for the rows and the one for the count.
  const searches = requests('/data/get')
    .slice(-2)
    .map(({ query }) => read_domain(new URLSearchParams(query).get('search')));
  // Whole weeks, and a day on each side.
  const [first, last] = [moment([2026, 4, 31]), moment([2026, 6, 7]).subtract(1, 'second')];
  // June 2026 begins on a Monday and ends on a Tuesday, so its weeks run from June 1 to July 5.
  // With a day on each side, the range is May 31 to July 6, here up to the last second of that
  // day.
  const text = (value: moment.Moment) => value.utc().format('YYYY-MM-DD HH:mm:ss');
  // Finds each event that overlaps the range: it starts before the range is over and ends after it
  // has begun. An event without an end is taken at its start. The user's "OR" stays a clause of
  // its own, so it narrows the range and can't widen it.
  const expected = [
    ['start', '<=', text(last)],
    [
      'OR',
      ['end', '>=', text(first)],
      [
        ['end', '=', null],
        ['start', '>=', text(first)],
      ],
    ],
    ['OR', ['state', '=', 'open'], ['start', '=', 'x']],
  ];
  expect(searches).toEqual([expected, expected]);
  expect([calendar.data.pagination_enabled, calendar.view.type]).toEqual([false, 'calendar']);
});

test('a new calendar searches once, with the range that its view has set meanwhile', async () => {
  const view = await connection.ensureRouteDefinition(tasks);
  // Created directly rather than with `open_calendar`, so that the range can be set before the
  // first search has gone out.
  const calendar = add_screen(new ScreenGroup(connection), view as ViewDefinition, {}) as CalendarScreen;
  add_task('2026-05-12 09:00:00', null, 'In May');
  calendar.setCalendarVisibleRange(moment([2026, 4]), moment([2026, 4]).endOf('month'));
  // No timer is running, because the first search is still to come and takes the new range with
  // it. A delayed second search would be superfluous.
  expect(calendar._calendarRangeSearchTimeout).toBe(null);
  await until(() => calendar.data.records.length, 'the events');
  expect(calendar.data.records.map(record => record.get_value('title'))).toEqual(['In May']);
});

test('a calendar can not be grouped, as it would show no events', async () => {
  const calendar = await open_calendar(tasks);
  expect(calendar.group_by_fields).toEqual([]);
  await calendar.set_group_by(['state'], true, false);
  await settled(calendar);
  // A row for a group has no start. A start on each record shows that the calendar still holds
  // events.
  expect(calendar.data.records.every(event => calendar.get_start_date_value(event))).toBe(true);
});

test('the events of the selected day stay when another month is shown', async () => {
  const titles = ['Chosen', 'In between', 'In June'];
  // The places 0, 1 and 2 give the 12th of April, May and June.
  for (const [place, title] of titles.entries())
    add_task(`2026-0${4 + place}-12 09:00:00`, `2026-0${4 + place}-12 10:00:00`, title);
  const calendar = await open_calendar(tasks);
  calendar.chosen_day = moment([2026, 3, 12]);
  calendar.setCalendarVisibleRange(moment([2026, 5]), moment([2026, 5]).endOf('month'));
  // Hides the outer `shown`: here it gives the titles of the loaded events.
  const shown = () => calendar.data.records.map(record => record.get_value('title'));
  await until(() => shown().includes('In June'));
  // The chosen day is searched in addition to the visible range. If the range were stretched to
  // reach it, the event in May would be found as well.
  expect(titles.filter(title => shown().includes(title))).toEqual(['Chosen', 'In June']);
});

test.each([
  ['the day before', undefined, '2026-04-01', 'April'],
  ['a day that was chosen', '2026-03-20', '2026-03-20', 'March'],
])('a calendar that showed %s shows this in the morning', async (_case, chosen, day, month) => {
  // Only the date is faked. Timers keep running, since the waits and the delayed search need them.
  vi.useFakeTimers({ now: new Date(2026, 2, 31, 18), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const calendar = await open_view<CalendarScreen>(connection, tasks);
  if (chosen) {
    calendar.setCurrentDate(moment(chosen));
    calendar.setCalendarVisibleRange(moment([2026, 2]), moment([2026, 2]).endOf('month'));
  }
  // The calendar stays open overnight, from 18:00 on March 31 to 8:00 on April 1.
  vi.setSystemTime(new Date(2026, 3, 1, 8));
  calendar.catch_up();
  // Without a choice the calendar follows the present day, and its visible month changes with it.
  // A day that was chosen stays, although it is in the past.
  expect(moment(calendar.currentDate as Date).format('YYYY-MM-DD')).toBe(day);
  expect(moment(calendar.calendarVisibleRange?.start as Date).format('MMMM')).toBe(month);
});

test('an event without an end counts at its start, and a filter on a date also applies', async () => {
  const [early, late] = ['2026-03-05', '2026-03-25'].map(
    day =>
      server.world.db.insert('task', { company: 1, title: day, state: 'open', start: `${day} 09:00:00` }).id,
  );
  // Has no end either, so a search that let through each event without an end would also find this
  // one.
  add_task('2026-02-05 09:00:00', null, 'Long ago');
  const calendar = await open_calendar(tasks);
  // Looks only at events without an end, as the calendar may hold others that have one.
  const without_end = () =>
    calendar.data.records.filter(event => !event.get_value('end')).map(({ id }) => id);
  expect(without_end().sort()).toEqual([early, late]);
  const event = calendar.get_record_by_id(early!)!;
  expect(calendar.get_end_date_value(event)).toBe(null);
  await calendar.move_event(event, '2026-03-06 09:00:00');
  expect(server.world.db.get('task', early!)).toMatchObject({ start: '2026-03-06 09:00:00' });
  // The row was inserted without an `end`, so a missing value and null both count as none. The
  // move must not invent one.
  expect(server.world.db.get('task', early!)!.end ?? null).toBe(null);

  await calendar.do_search({ current_search: [['start', '>', '2026-03-20 00:00:00']] });
  await settled(calendar);
  expect(without_end()).toEqual([late]);
  // Comparing as text works, because these times are written from the year down to the second.
  expect(calendar.data.records.every(each => String(each.get_value('start')) > '2026-03-20')).toBe(true);
});

test('a read-only calendar lists exactly the events of its month', async () => {
  // Returns the title of the new event, so that the expected ones can be collected while they are
  // added.
  const title = (start: string, end: string | null) => add_task(start, end, `Of ${start}`).title;
  title('2026-02-28 09:00:00', '2026-02-28 10:00:00');
  // The first one overlaps March only with its end, and the second has no end and starts on the
  // last day.
  const found = [title('2026-02-28 09:00:00', '2026-03-01 10:00:00'), title('2026-03-31 09:00:00', null)];
  title('2026-04-01 09:00:00', '2026-04-01 10:00:00');
  const calendar = await open_view<CalendarScreen>(connection, tasks, [], { readonly: true });
  expect(calendar.type).toBe('list');
  // March 2026 begins on a Sunday and ends on a Tuesday, so whole weeks would also show February
  // 28 and April 1. The list must not take in those days.
  calendar.setCalendarVisibleRange(moment([2026, 2]), moment([2026, 2]).endOf('month'));
  await until(() => calendar._calendarRangeSearchTimeout === null);
  await settled(calendar);
  const titles = calendar.data.records.map(event => event.get_value('title'));
  // Leaves out events that the test hasn't added. The titles begin with the start, so sorting them
  // gives the order of `found`.
  expect(titles.filter(each => String(each).startsWith('Of ')).sort()).toEqual(found);
});

// Each row locks the calendar on another level: the whole view, one of the two fields that a move
// writes, the single event, or its workflow.
test.each<[string, (calendar: CalendarScreen, event: Record) => void]>([
  ['the view', calendar => calendar.set_readonly(true)],
  ['its end field', calendar => calendar.end_date_field!.set_readonly(true)],
  ['the event', (_calendar, event) => event.store({ record_status: '{"_readonly": true}' })],
  ['its workflow', (calendar, event) => calendar.set_record_workflow_waits(event.id, [{ id: 1 } as never])],
])("an event can't be moved while %s is locked", async (_case, lock) => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  const event = calendar.get_record_by_id(id)!;
  expect(calendar.can_move_event(event)).toBe(true);
  lock(calendar, event);
  event.set_record_status();
  expect(calendar.can_move_event(event)).toBe(false);
  // `move_event` has to check the lock itself. It is called here although `can_move_event` has
  // just said no, and nothing may be sent.
  expect(await calendar.move_event(event, '2026-03-20 09:00:00')).toBe(false);
  expect([event.get_value('start'), requests('/data/save').length]).toEqual(['2026-03-12 09:00:00', 0]);
  expect(snack_texts(connection)).toEqual(['The move was undone.']);
});

async function opened(calendar: CalendarScreen): Promise<Screen> {
  await until(() => calendar.modal_childs.screens.size, 'the form');
  const [form] = calendar.modal_childs.screens.values();
  // The form exists before its record is filled, so the wait also asks for a value of `state`. A
  // record without one, such as the deliveries here, would never get through; `open_event` serves
  // for those.
  await until(
    () => form!.default_save_action && form!.active_record && form!.active_record.get_value('state'),
  );
  return form!;
}

test('the calendar shows what the forms of its events have saved', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  calendar.view_event_detail([calendar.get_record_by_id(id)!]);
  let form = await opened(calendar);
  // Reads `form` when it is called, so the same function saves each form that is assigned later.
  const save = () => form.default_save_action!.execute([form.active_record as never]);
  (form.active_record as never as { set_values(v: object): void }).set_values({
    title: 'New',
    state: 'blocked',
  });
  server.world.faults.add({ path: '/data/save', error: 'Closed', times: 1 });
  expect(await save()).toBe(false);
  // The form stays open after a refused save, and what was typed can be saved again. Only the
  // second, successful save closes it.
  expect(calendar.modal_childs.screens.size).toBe(1);
  await save();
  const event = () => calendar.get_record_by_id(id)!;
  expect([event().get_value('title'), event()._changed, calendar.modal_childs.screens.size]).toEqual([
    'New',
    {},
    0,
  ]);
  // The colour depends on the state, but the form has no colour.
  await until(() => calendar.get_event_style(event()).color === '#b3261e');

  calendar.view_event_detail([event()]);
  form = await opened(calendar);
  // The event disappears on the server while its form is open. Nothing was saved, so going back
  // alone must make the calendar notice.
  server.world.db.remove('task', id);
  form.back_to_list();
  await until(() => !event());

  await calendar.new_event({ start: '2026-03-18 08:00:00' });
  form = await opened(calendar);
  // The preset start doesn't count as an edit of the user.
  expect(form.active_record && form.active_record.work.edits.position).toBe(0);
  (form.active_record as never as { set_value(n: string, v: string): void }).set_value('title', 'Made here');
  calendar.data.show_records_count = true;
  await calendar.data.getRecordsCount();
  const { count } = calendar.data;
  // Two saves at the same time, as after a double click, must create one event. The count may rise
  // by 1 only, and the list below must have a single entry.
  await Promise.all([save(), save()]);
  await until(() => calendar.data.count === count + 1, 'the new number of events');
  const made = calendar.data.records.filter(record => record.get_value('title') === 'Made here');
  expect(made.map(record => [record.id > 0, record.get_value('start')])).toEqual([
    [true, '2026-03-18 08:00:00'],
  ]);
});

test.each([
  ['a new event', false],
  ['an event that is opened', true],
])('the calendar goes to the day for which a form saves %s', async (_what, is_stored) => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  // Saves an event with the given start through a form, and returns the day on which the calendar
  // is then.
  const save_on = async (start: string) => {
    if (is_stored) calendar.view_event_detail([calendar.get_record_by_id(id)!]);
    else await calendar.new_event({ start: '2026-03-12 09:00:00' });
    const form = await opened(calendar);
    const record = form.active_record as Record;
    record.set_values({ title: 'Visit', start, end: start });
    await form.default_save_action!.execute([record]);
    return moment(calendar.currentDate).format('YYYY-MM-DD');
  };
  const present = moment().format('YYYY-MM-DD');
  // The form was opened with March 12 and saves the same day at another hour, so the calendar
  // stays where it was.
  expect(await save_on('2026-03-12 11:00:00')).toBe(present);
  server.world.faults.add({ path: '/data/save', error: 'Closed', times: 1 });
  // The start has another day now, but the save is refused, so the calendar must not move yet.
  expect(await save_on('2026-04-20 11:00:00')).toBe(present);
  const [form] = calendar.modal_childs.screens.values();
  // Saves the same form again, which is still open after the refusal. Now the calendar goes to the
  // day.
  await form!.default_save_action!.execute([form!.active_record as Record]);
  expect(moment(calendar.currentDate).format('YYYY-MM-DD')).toBe('2026-04-20');
});

/** The server gives a task another title for each start that it is asked about. */
function name_by_start() {
  // Both views show tasks. The flag goes on the `start` field of each, so that a change of it
  // makes the client ask the server.
  for (const view of [tasks, 41])
    server.world.designs.edit(view).fields.find(({ name }) => name === 'start')!.on_change_method = true;
  const model = server.world.db.model('task')!;
  // Answers only if the start is among the changed fields, so other changes leave the title alone.
  model.on_change = ({ start }, changed) => (changed.includes('start') ? { title: `On ${start}` } : {});
  onTestFinished(() => {
    model.on_change = undefined;
  });
}

test('a moved event takes what the server fills in for its new start, and a refused move takes it back', async () => {
  name_by_start();
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  const event = () => calendar.get_record_by_id(id)!;
  const move = (to: string) => calendar.move_event(event(), to);
  server.world.faults.add({ path: '/data/save', error: 'Closed', times: 1 });
  expect(await move('2026-03-20 09:00:00')).toBe(false);
  // The title had become "On 2026-03-20 09:00:00" during the move. Undoing must take back this
  // value too, not just the start and the end.
  expect([event().get_value('title'), event()._changed]).toEqual(['Event', {}]);
  await move('2026-03-21 09:00:00');
  expect(server.world.db.get('task', id)!.title).toBe('On 2026-03-21 09:00:00');

  server.world.faults.add({ path: '*', drop: 'before' });
  connection.notifications.snack_queue.length = 0;
  expect(await move('2026-03-25 09:00:00')).toBe(false);
  expect([event().get_value('start'), event()._changed]).toEqual(['2026-03-21 09:00:00', {}]);
  // The question about the new start fails as well as the save, but the user gets one message for
  // the move.
  expect(snack_texts(connection)).toEqual(["Can't reach the server. Check your connection and try again."]);
});

test('what the server fills in for a moved event follows from what a colleague has changed meanwhile', async () => {
  name_by_start();
  // Replaces the answer that `name_by_start` has set. Its cleanup still applies, as it empties the
  // same member.
  server.world.db.model('task')!.on_change = ({ start, state }) => ({ title: `${state} on ${start}` });
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  server.world.db.get('task', id)!.state = 'blocked';
  await calendar.move_event(calendar.get_record_by_id(id)!, '2026-03-21 09:00:00');
  // The calendar has last read the state as "open". The title must come from the state that the
  // server has now.
  expect(server.world.db.get('task', id)!.title).toBe('blocked on 2026-03-21 09:00:00');
});

test('a new event takes what the server fills in for the chosen time', async () => {
  name_by_start();
  // The server itself proposes no start.
  server.world.faults.add({ path: '/view/default_values', body: [{ state: 'open' }] });
  const calendar = await open_calendar(tasks);
  await calendar.new_event({ start: '2026-03-18 08:00:00' });
  const record = (await opened(calendar)).active_record as Record;
  await until(() => record.get_value('title') === 'On 2026-03-18 08:00:00', 'the answer');
  // The server is asked just once, and what it fills in is no edit of the user.
  expect([requests('/data/on_change').length, record.work.edits.position]).toEqual([1, 0]);
});

test('a new event on a day gets the time and the length that the server offers, and its end follows its start', async () => {
  const calendar = await open_calendar(tasks);
  // A moment at midnight stands for a click on a day, unlike the texts with a time in other tests.
  await calendar.new_event({ start: moment([2026, 2, 18]) });
  const form = await opened(calendar);
  const record = form.active_record as Record;
  const times = () => [record.get_value('start'), record.get_value('end')];
  await until(() => !record.awaits_defaults, 'the defaults');
  const on = (day: string, start: string, end: string) => [`${day} ${start}:00`, `${day} ${end}:00`];
  // The day comes from the click, and the hours come from the server's defaults.
  expect(times()).toEqual(on('2026-03-18', '09:00', '10:00'));
  expect(record.work.edits.position).toBe(0);

  const choose = (name: string, value: string) => form.get_field_by_name(name)!.choose(value, record);
  // The event now lasts from 9:00 to 11:30. The next choice moves the start to 14:00, and these
  // two and a half hours give an end of 16:30.
  choose('end', '2026-03-18 11:30:00');
  choose('start', '2026-03-20 14:00:00');
  expect(times()).toEqual(on('2026-03-20', '14:00', '16:30'));
});

test('a new event on a day begins at a full hour and takes one, if the server offers no time', async () => {
  server.world.faults.add({ path: '/view/default_values', body: [{ state: 'open' }] });
  const calendar = await open_calendar(tasks);
  await calendar.new_event({ start: moment([2026, 2, 18]) });
  const record = (await opened(calendar)).active_record as Record;
  await until(() => !record.awaits_defaults, 'the defaults');
  // The values are UTC texts. They are turned into local time, since the day and the full hour are
  // meant on the user's clock.
  const [start, end] = ['start', 'end'].map(name => moment.utc(String(record.get_value(name))).local());
  // The exact hour is left open. It only must not be midnight, which would look like a whole day.
  expect([start!.format('YYYY-MM-DD'), start!.hour() > 0, start!.minute()]).toEqual(['2026-03-18', true, 0]);
  expect(end!.diff(start, 'minutes')).toBe(60);
});

/** Chooses a date as a form does, which then asks the other date for its limit. */
function choose_start(form: Screen, [first, last]: readonly [string, string], value: string) {
  const record = form.active_record as Record;
  form.get_field_by_name(first)!.choose(value, record);
  // The limit itself isn't used. Both dates are read after this call, so anything that it does to
  // the end shows in the result.
  (form.get_field_by_name(last) as DateField).get_min_value(record);
  return [record.get_value(first), record.get_value(last)];
}

async function open_event(calendar: CalendarScreen, id: number) {
  calendar.view_event_detail([calendar.get_record_by_id(id)!]);
  await until(() => calendar.current_modals[0]?.active_record, 'the event');
  return calendar.current_modals[0]!;
}

test('an event keeps its length when its form moves its start', async () => {
  const visit = add_task('2026-03-12 15:00:00', '2026-03-12 16:30:00');
  const days = { first_day: '2026-03-12', last_day: '2026-03-14' };
  const delivery = server.world.db.insert('delivery', {
    company: 1,
    name: 'Pallets',
    carrier: 'own',
    ...days,
  });
  // The second form is opened on its own and not from a calendar, and it must keep the length too.
  const forms = [
    await open_event(await open_calendar(tasks), visit.id as number),
    await open_view(connection, 41, { current_search: [['id', '=', visit.id]] }),
  ];
  // First the start jumps past the old end, then it goes back before its first place. The hour and
  // a half must last through both.
  for (const form of forms)
    for (const day of ['2026-03-20', '2026-03-09'])
      expect(choose_start(form, ['start', 'end'], `${day} 15:00:00`)).toEqual([
        `${day} 15:00:00`,
        `${day} 16:30:00`,
      ]);
  const whole_days = await open_event(await open_calendar(deliveries), delivery.id as number);
  const names = ['first_day', 'last_day'] as const;
  // The 12th to the 14th is a distance of two days, so a start on the 20th gives the 22nd.
  expect(choose_start(whole_days, names, '2026-03-20')).toEqual(['2026-03-20', '2026-03-22']);
  expect(choose_start(whole_days, names, '2026-03-09')).toEqual(['2026-03-09', '2026-03-11']);
});

test('a calendar without an end field loads its month, and a new event starts on the clicked day', async () => {
  // The view is read when the calendar opens, so its end field has to be gone before that.
  delete server.world.designs.edit(tasks).definition.event_end_date;
  add_task('2026-02-05 09:00:00', null, 'Long ago');
  add_task('2026-03-05 09:00:00', null, 'This month');
  const calendar = await open_calendar(tasks);
  const titles = () => calendar.data.records.map(record => record.get_value('title'));
  expect([titles().includes('This month'), titles().includes('Long ago')]).toEqual([true, false]);
  await calendar.new_event({ start: '2026-03-15 08:00:00' });
  const form = await opened(calendar);
  const record = form.active_record as Record;
  expect(record.get_value('start')).toBe('2026-03-15 08:00:00');
  record.set_values({ title: 'Made here', end: null });
  await form.default_save_action!.execute([record]);
  // "Saved" as the only message shows that the missing end field has caused no error on the way.
  expect([titles().includes('Made here'), snack_texts(connection)]).toEqual([true, ['Saved']]);
});

test('an event shows its latest state after a failed read, and after answers in the wrong order', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  const rename = (title: string) => Object.assign(server.world.db.get('task', id)!, { title });
  const title = () => calendar.get_record_by_id(id)!.get_value('title');
  rename('Second');
  server.world.faults.add({ path: '/data/get', drop: true });
  await calendar.refresh_event(id);
  // The fault must be gone before `read_now`, or the repeated reading would fail in the same way.
  server.world.faults.clear();
  connection.recovery.read_now();
  await until(() => title() === 'Second');

  const answers = [];
  for (const name of ['Third', 'Fourth']) {
    rename(name);
    // The server's answer is held after it was made. The first one therefore carries "Third",
    // although the event is already called "Fourth" when it arrives.
    const answer = server.world.faults.hold('/data/get');
    const reading = calendar.refresh_event(id);
    await answer.ready;
    answers.push({ answer, reading });
  }
  for (const { answer, reading } of answers) {
    answer.release();
    await reading;
  }
  expect(title()).toBe('Fourth');
});

/** Turns to April. The server has answered, but the rows only arrive when the test calls the returned function. */
async function read_april(calendar: CalendarScreen) {
  const rows = server.world.faults.hold('/data/get');
  calendar.setCalendarVisibleRange(moment([2026, 3]), moment([2026, 3]).endOf('month'));
  // From here on, the server has read its rows. An event that is created later can't be among
  // them.
  await rows.ready;
  return async () => {
    rows.release();
    await settled(calendar);
  };
}

test('an event that is created while its month is loading stays in it', async () => {
  const calendar = await open_calendar(tasks);
  const arrive = await read_april(calendar);
  await calendar.new_event({ start: '2026-04-18 08:00:00' });
  const form = await opened(calendar);
  (form.active_record as Record).set_value('title', 'Made here');
  await form.default_save_action!.execute();
  const made = server.world.db.all('task').at(-1)!;
  // Waits until the new event has got its `row_style`, so that the older rows arrive last and
  // could overwrite it.
  await until(() => calendar.get_record_by_id(made.id)?.get_value('row_style') !== undefined);
  await arrive();
  // The rows of April were read before the event existed. Taking them as the full list would
  // remove it.
  expect(calendar.get_record_by_id(made.id)?.get_value('title')).toBe('Made here');
});

test('a new event stays in sight when old events are read again, even if a filter excludes it', async () => {
  const calendar = await open_calendar(tasks);
  await calendar.do_search({ current_search: [['state', '=', 'done']] });
  await settled(calendar);
  await calendar.new_event({ start: '2026-03-18 08:00:00' });
  const form = await opened(calendar);
  (form.active_record as Record).set_value('title', 'Made here');
  const colleague = add_task('2026-03-12 09:00:00', null);
  // Makes the colleague's event match the filter, so that it appears as soon as the calendar reads
  // again.
  server.world.db.get('task', colleague.id as number)!.state = 'done';
  // Sets the clock an hour ahead, so that the events that were read before count as old when the
  // form is saved.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await form.default_save_action!.execute();
  // This event can only come from the server, so its arrival proves that the calendar has read
  // again.
  await until(() => calendar.get_record_by_id(colleague.id as number), 'the event of the colleague');
  expect(calendar.data.records.map(event => event.get_value('title'))).toContain('Made here');
});

test('an event that is moved into a month that is loading shows there', async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  // The move hasn't reached the server yet when April is read, so the answer for April lacks the
  // event. The calendar has to add it by itself.
  const save = server.world.faults.hold('/data/save', 'request');
  const moving = calendar.move_event(calendar.get_record_by_id(id)!, '2026-04-13 09:00:00');
  await save.ready;
  calendar.setCalendarVisibleRange(moment([2026, 3]), moment([2026, 3]).endOf('month'));
  await until(() => calendar._calendarRangeSearchTimeout === null);
  await settled(calendar);
  save.release();
  await moving;
  expect(calendar.get_record_by_id(id)?.get_value('start')).toBe('2026-04-13 09:00:00');
});

test("text that is typed during the save of an event's form keeps the form open", async () => {
  const { id } = add_task('2026-03-12 09:00:00', '2026-03-12 10:00:00');
  const calendar = await open_calendar(tasks);
  calendar.view_event_detail([calendar.get_record_by_id(id)!]);
  const form = await opened(calendar);
  const type = (title: string) => form.active_record && form.active_record.set_value('title', title);
  const save = () => form.default_save_action!.execute([form.active_record as never]);
  type('Sent');
  const held = server.world.faults.hold('/data/save');
  const saving = save();
  await held.ready;
  // Typed after the request has left with "Sent", so this text is in no save yet.
  type('Typed later');
  held.release();
  await saving;
  // Closing the form here would lose the later text, so the first save leaves it open and the
  // second one closes it.
  expect([calendar.modal_childs.screens.size, server.world.db.get('task', id)!.title]).toEqual([1, 'Sent']);
  await save();
  expect([calendar.modal_childs.screens.size, server.world.db.get('task', id)!.title]).toEqual([
    0,
    'Typed later',
  ]);
});

test('"Next" in the form of an event saves the typed text and shows the next event', async () => {
  const [first, second] = [add_task('2026-03-12 09:00:00', null), add_task('2026-03-13 09:00:00', null)];
  const calendar = await open_calendar(tasks);
  calendar.view_event_detail([calendar.get_record_by_id(first.id)!]);
  const form = await opened(calendar);
  // `next` gives the id of the event that it shows. The test notes it and goes back, to compare it
  // after the save below.
  const next = form.flip_session && (await form.flip_session.next());
  if (form.flip_session) await form.flip_session.prev();
  expect(next).toBeTruthy();
  if (form.active_record) form.active_record.set_value('title', 'Typed');
  // There is unsaved text now, so the form asks before it flips.
  form.request_flip('next');
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === 'Save')!.callback!();
  await until(() => form.active_record && form.active_record.id === next, 'the next event');
  // A plain save closes the form of an event. Here it must stay open, as it goes on to show the
  // next one.
  expect(calendar.modal_childs.screens.size).toBe(1);
  expect(calendar.get_record_by_id(first.id)!.get_value('title')).toBe('Typed');
  expect([first, second].map(({ id }) => server.world.db.get('task', id)!.title)).toEqual(['Typed', 'Event']);
});

test('"Next" goes through the events of the chosen day before it goes on', async () => {
  // Loops over a copy, as rows are removed on the way. Afterwards only the events below exist, so
  // the whole sequence can be compared.
  for (const { id } of [...server.world.db.all('task')]) server.world.db.remove('task', id);
  const late = add_task('2026-03-12 22:00:00', '2026-03-12 22:30:00');
  // Begins two days before the chosen day and lasts beyond it, so it belongs to that day as well.
  const fair = add_task('2026-03-10 06:00:00', '2026-03-13 12:00:00');
  const next_day = add_task('2026-03-13 00:30:00', null);
  const early = add_task('2026-03-12 00:30:00', null);
  add_task('2026-03-11 09:00:00', '2026-03-11 10:00:00');
  const calendar = await open_calendar(tasks);
  calendar.setCurrentDate(moment([2026, 2, 12]));
  calendar.view_event_detail([calendar.get_record_by_id(fair.id)!]);
  const { flip_session } = await opened(calendar);
  const seen: unknown[] = [];
  while (flip_session && flip_session.has_next()) seen.push(await flip_session.next());
  // The event on the 11th starts after the long one, so by start alone it would come next. It
  // doesn't touch the chosen 12th and is passed over. The other two events of the 12th follow by
  // time, and only then the 13th.
  expect(seen).toEqual([early.id, late.id, next_day.id]);
});

test('a selection with Shift holds its last day, although the first one begins at 1:00', async () => {
  process.env.TZ = 'America/Santiago';
  const calendar = await open_calendar(tasks);
  calendar.onSlotClick({ start: new Date(2026, 8, 6) });
  // Only 47 hours lie between the two clicks. Steps of a day from 1:00 would reach 1:00 on the
  // 8th, which is past the clicked midnight, and the last day would be missing.
  calendar.onSlotClick({ start: new Date(2026, 8, 8) }, { shiftKey: true });
  expect(calendar.selectedSlots.map(({ start }) => shown(start))).toEqual([
    '06 01:00',
    '07 00:00',
    '08 00:00',
  ]);
});

test('Shift and Ctrl extend the selection of days', async () => {
  const calendar = await open_calendar(tasks);
  const click = (day: number, keys = {}) => {
    calendar.onSlotClick({ start: moment([2026, 2, day]) }, keys);
    return calendar.selectedSlots.map(({ date }) => date.date());
  };
  // With nothing selected before, Shift has no day to extend from and selects the clicked one
  // alone.
  expect(click(5, { shiftKey: true })).toEqual([5]);
  // The range also grows backwards, and its days are listed in order.
  expect(click(2, { shiftKey: true })).toEqual([2, 3, 4, 5]);
  expect(click(9, { ctrlKey: true })).toEqual([2, 3, 4, 5, 9]);
  // The key works as a switch: the 3rd was selected already, so it is taken out and the rest
  // stays.
  expect(click(3, { metaKey: true })).toEqual([2, 4, 5, 9]);
  expect(click(1)).toEqual([1]);
  const [open_day] = calendar.get_context_menu_options({ start: moment([2026, 2, 7]) });
  open_day!.action!();
  expect([calendar.currentView, moment(calendar.currentDate).date()]).toEqual(['day', 7]);
  expect(calendar.get_context_menu_options({ start: moment() })).toEqual([]);
});
