/*
 * Moves between lists, forms, dashboards and the calendar as a user of the phone app would, and
 * checks that lists return as they were left and that the arrows of a form follow the right list.
 * `go` opens a route in the shared `group`, `shown` reads its active screen, and `open_first`
 * combines both to reach a form with a list behind it. The tests hold, drop, delay or replace
 * answers of the server to fix the order in which reads finish. A hold has to be in place before
 * the request it should catch is sent.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { One2ManyField } from '../fields/one2many/one2many';
import { press } from '../records/action/execute';
import { lacks_record } from '../records/group/loading';
import type { Record } from '../records/record/record';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { in_background } from '../session/requests/background';
import { snack_texts } from '../session/testing';
import { quiet } from '../testing';
import type { CalendarScreen } from '../views/calendar/calendar';
import type { FormScreen } from './form';
import type { Screen } from './screen/screen';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';
import type { FlipSession, SearchState } from './types';

type Json = any;

let group: ScreenGroup;
with_server();
beforeEach(async () => {
  connection.setRouter({ routes: connection.routes, navigate: false });
  // A fresh group keeps screens of one test out of the next. The helpers below read the variable
  // when they are called, so a test may also replace the group midway, as the one with the ended
  // session does.
  group = new ScreenGroup(connection);
});

/** Opens a route like the phone's router: by name, with the search as parameters. */
async function go(name: string, state: SearchState = {}): Promise<void> {
  const route = connection.routes.find(candidate => candidate.name === name)!;
  const view = await connection.ensureRouteDefinition(route.id);
  // `go` is handed on so that navigation started inside the group takes the same path. Without a
  // definition nothing is added and the former screen stays active.
  if (view) group.addScreen(view, go, state);
}
/**
 * Asks the group anew at each call, so the result changes with navigation. Tests keep the list in
 * a constant and wait until `shown()` differs from it. The type parameter is a mere cast and
 * checks nothing at run time.
 */
const shown = <T extends Screen>() => group.active_screen as T;
const names = (screen: Screen) => screen.data.records.map(record => String(record.get_value('name')));

test('opens a record of a list, steps beyond the end of the page, and returns to the list as it was', async () => {
  await go('Parties', {});
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  await list.do_search({ current_search: [['kind', '=', 'customer']], order: [['name', 'DESC']] });
  await settled(list);
  // A limit of 3 and the second page put the opened row, `records[2]`, at the very end of a page.
  // The next step then has to read another page.
  await list.set_limit(3);
  await list.data.nextPage();
  await settled(list);
  await until(() => list.data.count);
  const page = names(list);
  list.set_scroll_state({ y: 240 });

  await list.open_record(list.data.records[2]);
  await until(() => shown() !== list && shown().active_record);
  const form = shown<FormScreen>();
  await until(() => form.actions.length);
  const name = () => form.active_record && form.active_record.get_value('name');
  expect(name()).toBe(page[2]);
  form.request_flip('next');
  await until(() => name() !== page[2]);
  // The expected order is worked out from the table itself: customers outside company 2, names
  // descending. Page 2 holds `sorted[3]` to `sorted[5]`, so the step after its last row must show
  // `sorted[6]`.
  const all = server.world.db
    .all('party')
    .filter(({ kind, company }) => kind === 'customer' && company !== 2);
  const sorted = all
    .map(party => party.name)
    .sort()
    .reverse();
  expect(name()).toBe(sorted[6]);
  form.request_flip('prev');
  await until(() => name() === page[2]);

  // After a failed step, the next one starts from the same record.
  server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
  // Calls the step itself instead of `request_flip`, because its promise can be awaited. The
  // failure has then been dealt with before the name is checked.
  await form._do_flip(form.flip_session as Json, 'prev');
  expect(name()).toBe(page[2]);
  await form._do_flip(form.flip_session as Json, 'prev');
  expect(name()).toBe(page[1]);
  await form._do_flip(form.flip_session as Json, 'next');

  await form.back_to_list();
  await until(() => shown() === list);
  await until(() => list.pending_scroll_restore);
  // The form had stepped on to page 3 meanwhile. The list must nevertheless come back with page 2,
  // its limit of 3 and the same names, and hand out the scroll position kept for it.
  expect([names(list), list.data.current_page, list.data.limit]).toEqual([page, 2, 3]);
  expect(list.consume_pending_scroll_restore()).toEqual({ y: 240 });
});

test.each([
  ['at first', false],
  ['after a change of its filter', true],
])(
  'a form that is opened before its list is counted %s steps on to the next page, and takes over the count',
  async (_case, is_filtered) => {
    if (is_filtered) {
      // In the filtered case the list has been open and quiet before, so it starts with an old
      // count. The change of filter must not let that count decide whether there is a next record.
      await open_first('Parties');
      await shown<FormScreen>().back_to_list();
      await settled(shown());
      await quiet(server);
    }
    const rows = server.world.faults.hold('/data/get');
    // The search can't be awaited here, since its rows are being held and are released further
    // down.
    if (is_filtered) in_background(shown().do_search({ current_search: [['kind', '=', 'customer']] }));
    else await go('Parties');
    await rows.ready;
    // Set up before the rows are released, since the count is asked for after them. In the other
    // order the request for the count could slip through and the form would open with a known
    // count.
    const counted = server.world.faults.hold('/data/get');
    rows.release();
    await counted.ready;
    const list = shown<SpreadsheetScreen>();
    await until(() => list.actions.length && !list.data.loading);
    const page = list.data.records.map(({ id }) => id);
    await list.open_record(list.data.records.at(-1));
    await until(() => shown() !== list && shown().active_record && !shown().data.loading);
    const form = shown<FormScreen>();
    const place = form.flip_session as FlipSession;
    // The last row of the page is open and the total is not known yet, but a next step has to be
    // offered all the same. With a page of 20 rows the index is 19.
    expect([place.index, place.has_next()]).toEqual([page.length - 1, true]);
    await form._do_flip(place, 'next');
    expect(page).not.toContain((form.active_record as Record).id);
    counted.release();
    await until(() => list.data.is_counted, 'the count');
    const { length } = server.world.db
      .all('party')
      .filter(({ kind, company }) => company !== 2 && (!is_filtered || kind === 'customer'));
    // The same session object is checked again, so the late count has to reach a form that is
    // already open. The index has moved on by one, from `page.length - 1` to the first row of the
    // next page.
    expect([place.index, place.count, place.is_counted]).toEqual([page.length, length, true]);
  },
);

test("a new search replaces the saved state of a list, and a dialog doesn't restore it", async () => {
  await go('Parties', {});
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  // Opening a record is what makes the list keep a state to return to. Each part of the test
  // leaves first, so that there is something for the new search to replace.
  const leave = async () => {
    await list.open_record(list.data.records[0]);
    await until(() => shown() !== list && shown().active_record);
  };
  await leave();
  await go('Parties', { current_search: [], action_params: [['name', 'ilike', '%Bakery%']] });
  await until(() => names(list).length && names(list).every(name => /bakery/i.test(name)));

  await leave();
  await go('Parties', { current_search: [['id', '=', 3]], action_params: [] });
  await until(() => list.data.records.length === 1 && list.data.records[0]!.id === 3);

  const session = connection.getNavigationSession((list.view_group_info as Json).id)!;
  await leave();
  expect(session.should_restore(list.id)).toBe(true);
  // A search from the filter bar is a new choice by the user, so the state kept on leaving no
  // longer applies. Opening a record in a dialog afterwards doesn't leave the list and must not
  // bring that state up again.
  if (list.filters) list.filters.search(false);
  await settled(list);
  expect(session.should_restore(list.id)).toBe(false);
  await list._modal_action(11).execute([list.data.records[0]!]);
  expect(session.should_restore(list.id)).toBe(false);
});

test('"back" returns to the sales of one customer, the menu opens all sales', async () => {
  await go('Parties');
  await until(() => shown().initialized && shown().actions.length);
  const parties = shown<SpreadsheetScreen>();
  await settled(parties);
  const sales = server.world.db.all('sale').filter(({ company }) => company === 1);
  // The customer has to have a sale in company 1. Otherwise the narrowed list would be empty and
  // there would be no row to open in the loop.
  const customer = parties.data.records.find(({ id }) => sales.some(({ party }) => party === id))!;
  await parties.actions.find(({ name }) => name === 'sales')!.execute([customer]);
  await until(() => shown() !== parties && shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  const are_of_one = () => list.data.records.every(row => row.get_value('party') === customer.id);
  // The order of the ways matters. "Back" has to keep the list narrowed to the customer, which the
  // second round needs as its start; the menu then has to widen it.
  for (const [way, narrowed] of [
    [() => shown<FormScreen>().back_to_list(), true],
    [() => go('Sales', { current_search: [], action_params: [] }), false],
  ] as const) {
    expect(are_of_one()).toBe(true);
    await list.open_record(list.data.records[0]);
    await until(() => shown() !== list && shown().active_record && shown().actions.length);
    await way();
    await until(() => shown() === list && !list.data.loading);
    await until(() => are_of_one() === narrowed);
  }
});

test.each([
  ['first', false],
  ['later', true],
])(
  'a link to the tasks of a customer shows those that are done, too, if the list opens %s',
  async (_when, is_open) => {
    // The menu sends both keys with empty arrays, whereas the link sends `action_params` alone.
    // The screen has to tell these two apart: one asks for the list as such, the other for certain
    // records.
    const menu: SearchState = { current_search: [], action_params: [] };
    const open = async (state: SearchState) => {
      await go('Tasks', state);
      await until(() => shown().initialized && shown().actions.length);
      await settled(shown());
      return shown().data.records.map(row => row.get_value('state'));
    };
    const { db } = server.world;
    // One open and one finished task for the same customer. The finished one can appear only if
    // the link sets aside the tab with which the list usually starts.
    for (const state of ['open', 'done']) db.insert('task', { company: 1, title: 'Call', state, party: 3 });
    if (is_open) await open(menu);
    expect(await open({ action_params: [['party', '=', 3]] })).toContain('done');
    expect(shown().active_tab_domain).toBe(false);
    // The menu shows the list as at first, with the tab of the view.
    expect(await open(menu)).not.toContain('done');
    expect(shown().active_tab_domain).toBe(shown().tab_domains[0]);
    // A tab that the user has chosen stays.
    shown().apply_tab_domain(shown().tab_domains[1]);
    await open(menu);
    expect(shown().active_tab_domain).toBe(shown().tab_domains[1]);
  },
);

test('after a look at the sales of one customer, the menu brings back what was chosen in the list', async () => {
  const menu: SearchState = { current_search: [], action_params: [] };
  await go('Sales', menu);
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  const [open] = list.tab_domains;
  // Applying the tab that is already active would clear it, so it is applied only if another state
  // is found.
  if (list.active_tab_domain !== open) list.apply_tab_domain(open);
  await settled(list);
  await list.do_search({ current_search: [['priority', '=', 'urgent']], order: [['number', 'DESC']] });
  await settled(list);
  const chosen = list.data.records.map(({ id }) => id);
  const party = server.world.db.all('sale').find(({ state }) => state === 'done')!.party as number;
  // Two links follow each other on purpose. The second finds the list as the first has left it,
  // and that must not be remembered as the user's own choice.
  for (const customer of [party, 3]) {
    await go('Sales', { action_params: [['party', '=', customer]] });
    await settled(list);
    expect(list.data.records.every(row => row.get_value('party') === customer)).toBe(true);
  }
  await go('Sales', menu);
  await settled(list);
  expect(list.data.records.map(({ id }) => id)).toEqual(chosen);
  // The rows alone would not show whether the controls match them. The tab has to be active again
  // and the filter bar has to count the one filter on priority.
  expect([list.active_tab_domain, list.filters && list.filters.applied_qty]).toEqual([open, 1]);
});

test('"back" and the menu lead to the list as the user has filtered it, although a link has shown other records there', async () => {
  const menu: SearchState = { current_search: [], action_params: [] };
  await go('Sales', menu);
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  const [, done] = list.tab_domains;
  list.apply_tab_domain(done);
  await settled(list);
  await list.do_search({ current_search: [['priority', '=', 'normal']] });
  await settled(list);
  const seen = list.data.records.map(({ id }) => id);
  await list.open_record(list.data.records[0]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  const form = shown<FormScreen>();
  await go('Sales', { current_search: [], action_params: [['party', '=', 3]] });
  await settled(list);
  // Puts the form back in front without going through its list, which now shows the records of the
  // link. The form was opened from the list as filtered by the user, and "back" has to lead there.
  group.set_active_screen(form);
  // First "back" from the form, then the menu while the list is already shown. Neither may leave
  // the tab or the rows of the link behind.
  for (const way of [() => form.back_to_list(), () => go('Sales', menu)]) {
    await way();
    await until(() => shown() === list);
    await settled(list);
    expect(list.active_tab_domain).toBe(done);
    expect(list.data.records.map(({ id }) => id)).toEqual(seen);
  }
});

test('a list and the steps of its form keep their place while events are opened in the calendar', async () => {
  await go('Tasks');
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await list.do_search({ current_search: [['title', 'ilike', '%Call%']] });
  await settled(list);
  const ids = () => list.data.records.map(({ id }) => id);
  const listed = ids();
  await list.open_record(list.data.records[1]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  const form = shown<FormScreen>();

  await go('Calendar');
  const calendar = shown<CalendarScreen>();
  await until(() => calendar.initialized && calendar.actions.length);
  calendar.setCalendarVisibleRange('2026-03-01', '2026-03-31');
  await until(() => calendar.data.records.length, 'the events');
  // Opens the first event in a dialog, notes how many records its arrows cover and closes it
  // again. `dialog` is a function because the modal screen turns up only some time after the call.
  const steps_of_event = async () => {
    calendar.view_event_detail([calendar.data.records[0]!]);
    const dialog = () => [...calendar.modal_childs.screens.values()][0];
    await until(() => dialog()?.active_record && !dialog()!.data.loading);
    const { flip_session } = dialog()!;
    dialog()!.back_to_list();
    return flip_session && flip_session.count;
  };
  expect(await steps_of_event()).toBe(calendar.data.records.length);

  // The form was opened on `listed[1]`, so it has to reach `listed[2]`. If the dialog had taken
  // over the form's session, the step would lead to an event of the calendar.
  await form._do_flip(form.flip_session as FlipSession, 'next');
  expect(form.active_record && form.active_record.id).toBe(listed[2]);
  await form.back_to_list();
  await until(() => shown() === list);
  await settled(list);
  expect(ids()).toEqual(listed);
});

test('a list shows its filter and its tab when the user returns to it after the session had ended', async () => {
  const open_tasks = async () => {
    await go('Tasks');
    await until(() => shown().initialized && shown().actions.length);
    await settled(shown());
    return shown<SpreadsheetScreen>();
  };
  const list = await open_tasks();
  list.apply_tab_domain(list.tab_domains[1]);
  await list.do_search({ current_search: [['title', 'ilike', '%Call%']] });
  await settled(list);
  await list.open_record(list.data.records[0]);
  await until(() => shown() !== list && shown().active_record);
  // Leaves an unsaved title in the form. The forced logout has to go through in spite of it, which
  // the wait for the status confirms.
  shown()
    .get_field_by_name('title')!
    .set_value('Call twice', shown().active_record as Record);
  connection.logout(true);
  await until(() => connection.status === false);
  // The old group and its screens are given up here. What the new list knows of the former filter
  // and tab must therefore have been kept outside the group.
  group = new ScreenGroup(connection);
  await connection.login({ email: 'ana@example.com', password: 'demo' });

  const again = await open_tasks();
  expect(again).not.toBe(list);
  expect([again.current_search.length, again.filters && again.filters.sent.length]).toEqual([1, 1]);
  expect(again.active_tab_domain).toBe(again.tab_domains[1]);
});

test('a link to an open list shows what the link names, without the former filters', async () => {
  await go('Sales', {});
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  const steps = vi.spyOn(list, 'open_human_input_deeplink').mockResolvedValue();
  // Chat and knowledge links write into one array, which also shows their order: chat first. The
  // replaced methods keep the kind of result expected of them: `void` drops the number that `push`
  // returns, and `> 0` turns it into `true`.
  const opened: Json[] = [];
  list.open_chat_deeplink = async state => void opened.push(state.chat_session);
  list.open_knowledge_deeplink = state => opened.push(state.knowledge) > 0;
  list.apply_tab_domain(list.tab_domains[0]);
  await settled(list);
  await go('Sales', {
    custom_filter: [['state', '=', 'done']],
    chat_session: 'talk',
    human_input_token: 'step',
    knowledge: { mode: 'docs', path: null },
  });
  await until(() => opened.length === 2);
  await until(
    () => list.data.records.length && list.data.records.every(row => row.get_value('state') === 'done'),
  );
  expect([opened, steps.mock.calls, list.active_tab_domain]).toEqual([
    ['talk', { mode: 'docs', path: null }],
    [['step']],
    false,
  ]);
  // Clearing the tab must not remove the filter of the link from rows, count or pages.
  const done = list.data.records.length;
  // The first call sets the tab and the second one clears it. Afterwards the list must have as
  // many rows as right after the link, all of them done; a filter lost with the tab would bring in
  // other sales.
  list.apply_tab_domain(list.tab_domains[0]);
  await settled(list);
  list.apply_tab_domain(list.tab_domains[0]);
  await settled(list);
  await until(() => list.data.records.length === done);
  expect(list.data.records.every(row => row.get_value('state') === 'done')).toBe(true);
});

test('stepping through a grouped list follows the open groups, which stay open', async () => {
  await go('Parties', { group_by: ['kind'] });
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  // Opens the first two groups, so the rows become a mix of group rows and records. The list is
  // read again afterwards because its rows have grown.
  for (const row of list.data.records.slice(0, 2)) await row.get_leaf_records();
  const rows = list.data.records;
  // Finds the row of the second group. If the first group has four records, they are rows 1 to 4
  // and the second group is row 5. The form opens row 4, and "next" has to pass over the group row
  // to row 6.
  const second = rows.findIndex(row => row.grouped_by && row !== rows[0]);
  await list.open_record(rows[second - 1]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  const form = shown<FormScreen>();
  await until(() => form.flip_session && (form.flip_session as Json).index >= 0);
  await form._do_flip(form.flip_session as Json, 'next');
  expect(form.active_record && form.active_record.id).toBe(rows[second + 1]!.id);
  await form.back_to_list();
  await until(() => shown() === list && !list.data.loading);
  await until(() => list.data.records.length === rows.length);
});

test('stepping to the next record first asks about unsaved changes', async () => {
  await go('Parties', {});
  await until(() => shown().initialized && shown().actions.length);
  await settled(shown());
  const list = shown<SpreadsheetScreen>();
  await until(() => list.data.count);
  await list.open_record(list.data.records[0]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  const form = shown<FormScreen>();
  const first = form.active_record && form.active_record.id;
  form.get_field_by_name('phone')!.set_value('555', form.active_record as Json);
  form.request_flip('next');
  const [dialog] = connection.notifications.dialog_queue;
  expect(form.active_record && form.active_record.id).toBe(first);
  // The step has to wait for an answer: the dialog is open and the record unchanged until now.
  // "Save" has to do both, store the phone number and then move on.
  await dialog!.actions.find(({ name }: Json) => name === 'Save')!.callback!();
  await until(() => form.active_record && form.active_record.id !== first);
  expect(server.world.db.get('party', first)!.phone).toBe('555');
});

test('discards a new line also if the user returns to its sale before the next one has come', async () => {
  const form = await open_first('Sales');
  const sale = form.active_record as Record;
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(sale);
  await until(() => lines.getRecords().length, 'the lines');
  await settled(lines.list_screen!);
  // Counted before the new line is added, so the same number at the end means that the discarded
  // line is gone and the stored ones are still there.
  const { length } = lines.getRecords();
  lines.addRecord({ values: { product: 1 } });
  const discard_and_step = (direction: 'next' | 'prev') => {
    form.request_flip(direction);
    const { dialog_queue } = connection.notifications;
    return dialog_queue.at(-1)!.actions.find(({ name }) => name === 'Discard')!.callback!();
  };
  // Keeps the next sale from arriving, so that the user turns back while the first step is under
  // way. The answer is released only after the second step has been asked for and must not disturb
  // the sale that is open again.
  const next = server.world.faults.hold('/data/get');
  await discard_and_step('next');
  await next.ready;
  await discard_and_step('prev');
  next.release();
  await until(() => !form.has_pending_changes(), 'the stored lines');
  lines.initialize(form.active_record as Record);
  await settled(lines.list_screen!);
  expect([(form.active_record as Record).id, lines.getRecords().length]).toEqual([sale.id, length]);
});

test('a list to which the user has gone during a save shows the new record', async () => {
  connection.main_screen_group = group;
  await go('Party');
  await until(() => shown().active_record && shown().default_save_action);
  const form = shown<FormScreen>();
  const record = form.active_record as Record;
  const values = { name: 'Aaron Paper', code: 'AARON' };
  for (const [name, value] of Object.entries(values)) form.get_field_by_name(name)!.set_value(value, record);
  const save = server.world.faults.hold('/data/save', 'request');
  // Not awaited, because the save is being held. The user goes to the list meanwhile, and the list
  // reads its rows before the new record exists there.
  const saving = form.default_save_action!.execute();
  await save.ready;
  await go('Parties');
  await until(() => shown() !== form && shown().data.records.length, 'the rows');
  const list = shown();
  await settled(list);
  // Sorting by name puts "Aaron Paper" near the start, so it has to appear on the page that is
  // shown. Without a fixed order it could land on another page and prove nothing.
  await list.do_search({ current_search: [], order: [['name', 'ASC']] });
  await settled(list);
  save.release();
  await saving;
  await until(() => names(list).includes('Aaron Paper'), 'the new row');
});

test('leaves discarded changes behind also if a colleague has deleted the next record', async () => {
  const form = await open_first('Parties');
  const list = [...group.screens.values()].find(screen => screen !== form)!;
  form.get_field_by_name('phone')!.set_value('555', form.active_record as Record);
  // Deletes the very record to which "next" leads. The user has already chosen to discard, so the
  // typed phone number may not stay pending on a form that has nothing to show.
  server.world.db.remove('party', list.data.records[1]!.id);
  form.request_flip('next');
  const [{ actions }] = connection.notifications.dialog_queue as Json;
  await actions.find(({ name }: Json) => name === 'Discard').callback();
  await until(() => lacks_record(form.data), 'the message that it is gone');
  expect([form.active_record, form.has_pending_changes()]).toEqual([false, false]);
});

test('typing while the next record is loading keeps the current one open', async () => {
  await go('Parties', {});
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  await until(() => list.data.count);
  await list.open_record(list.data.records[0]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  const form = shown<FormScreen>();
  const [first, second] = list.data.records.map(({ id }) => id);
  const type = (text: string) => form.get_field_by_name('phone')!.set_value(text, form.active_record as Json);
  const choose = (name: string) =>
    connection.notifications.dialog_queue.at(-1)!.actions.find(each => each.name === name)!.callback!();
  const shows = () => form.active_record && [form.active_record.id, form.active_record.get_value('phone')];

  const read = server.world.faults.hold('/data/get');
  const step = form._do_flip(form.flip_session as Json, 'next');
  await read.ready;
  // Typed after the read has started and before its answer. The step finishes, but the form has to
  // stay on the first record, as moving on would lose the text without a question.
  type('555');
  read.release();
  await step;
  expect(shows()).toEqual([first, '555']);
  // A reload must not overwrite the typed value either. It goes away only through the dialog that
  // the next step opens, here by saving it.
  await form.reload_data();
  expect(shows()).toEqual([first, '555']);
  form.request_flip('next');
  await choose('Save');
  await until(() => form.active_record && form.active_record.id === second);
  expect(server.world.db.get('party', first)!.phone).toBe('555');
});

test.each([
  ['another record', (list: SpreadsheetScreen) => list.open_record(list.data.records[0])],
  ['a new one with its defaults', (list: SpreadsheetScreen) => list.open_new_in_view(11)],
])('while a record is loading, its form does not show %s', async (_case, open_former) => {
  await go('Parties', {});
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  await open_former(list);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  // Waits for real values of the first form, so that there is something stale it could show later.
  await until(() => (shown().active_record as Json).get_value('kind'), 'its values');
  await shown<FormScreen>().back_to_list();
  await until(() => shown() === list && !list.data.loading);
  const second = list.data.records[1]!;
  const read = server.world.faults.hold('/data/get');
  await list.open_record(second);
  await until(() => shown() !== list);
  // `false` means that the form shows no record at all while the answer is held. Neither the
  // record opened before nor the defaults of a new one may fill the gap, as the user could take
  // them for the chosen row.
  expect(shown().active_record).toBe(false);
  read.release();
  await until(() => shown().active_record);
  expect((shown().active_record as Json).id).toBe(second.id);
});

test('a form does not show the former record while the server finds the one that a link leads to', async () => {
  await go('Find a machine', { current_search: [['name', 'ilike', '%']] });
  const list = shown<SpreadsheetScreen>();
  await until(() => list.data.records.length && list.actions.length);
  const [first, second] = list.data.records;
  await list.open_record(first);
  await until(() => shown() !== list && shown().active_record);
  const read = server.world.faults.hold('/data/get');
  await list.actions.find(({ name }) => name === 'open')!.execute([second!]);
  // The request is under way but unanswered, so the form can't know its record yet. It must be
  // empty rather than go on showing the first machine.
  await read.ready;
  expect(shown().active_record).toBe(false);
  read.release();
  await until(() => shown().active_record);
  expect((shown().active_record as Record).id).toBe(second!.id);
});

test.each([
  { status: 500 },
  { status: 502 },
  { status: 400, error: 'Not now' },
  { html: 'Hotel' },
  { drop: 'before' as const },
])('a failed step to the next record is reported and can be repeated: %j', async answer => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await go('Parties', {});
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  // Three rows to a page and a start at index 1: the first step leads to index 2 on the same page,
  // the second to index 3 on the next. Both kinds of step have to survive each of the answers.
  await list.set_limit(3);
  await until(() => list.data.count);
  await list.open_record(list.data.records[1]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  const form = shown<FormScreen>();
  const id = () => (form.active_record as Json)?.id;
  const told = vi.spyOn(connection.notifications, 'addSnack');
  // The second step leads to another page of the list.
  for (const _step of [1, 2]) {
    const before = id();
    told.mockClear();
    // `times: 1` lets the failure hit one read, so the repeated attempt below gets a proper
    // answer.
    server.world.faults.add({ path: '/data/get', ...answer, times: 1 });
    // There are two acceptable outcomes. Either the form has moved and lacks its record, in which
    // case its own search repeats the read, or it has stayed, in which case a snack must have been
    // shown and the step is simply taken again.
    await form._do_flip(form.flip_session as Json, 'next');
    // If the server refuses the record, the form itself shows the message and offers another try.
    if (lacks_record(form.data)) await form.do_search();
    else {
      expect([told.mock.calls.length > 0, id()]).toEqual([true, before]);
      await form._do_flip(form.flip_session as Json, 'next');
    }
    // The expression is `false` if the record has not changed and `undefined` if there is none, so
    // the check covers both.
    expect(id() !== before && id()).toBeTruthy();
  }
});

test('on a slow connection, each press of "next" counts, and a failed one skips no record', async () => {
  await go('Parties', {});
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  await until(() => list.data.count);
  // Collected while the page is still larger than 4. The array thus holds ids from beyond the
  // later page, and `ids[4]` is the first record of page 2.
  const ids = list.data.records.map(({ id }) => id);
  // The fourth step leads to another page of the list.
  await list.set_limit(4);
  await list.open_record(list.data.records[0]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  const form = shown<FormScreen>();
  const shows = () => form.active_record && form.active_record.id;
  const press = async (...steps: ('next' | 'prev')[]) => {
    for (const step of steps) {
      form.request_flip(step);
      // A pause of 15 ms is shorter than the delay of 60 ms set for each read. The next press
      // therefore comes before the former one has its answer.
      await new Promise(resolve => setTimeout(resolve, 15));
    }
  };
  server.world.faults.add({ path: '/data/get', delay: 60 });
  // Four presses from index 0 have to end at 4, although the answers overlap. The next three go
  // back, forth and back again, from 4 to 3, 4 and 3.
  await press('next', 'next', 'next', 'next');
  await until(() => shows() === ids[4], 'the fourth record after it');
  await press('prev', 'next', 'prev');
  await until(() => shows() === ids[3]);

  server.world.faults.clear();
  // There is no limit to how often this fault applies, so both presses fail. Screen and index have
  // to stay together at 3; an index that ran ahead would make the later press skip a record.
  server.world.faults.add({ path: '/data/get', drop: 'before', delay: 60 });
  const flips = vi.spyOn(form, '_do_flip');
  await press('next', 'next');
  // `request_flip` is not awaited, so the spy gathers the promises of the steps it has started.
  // Only after these are done is the position final.
  await Promise.all(flips.mock.results.map(({ value }) => value));
  expect([shows(), (form.flip_session as Json).index]).toEqual([ids[3], 3]);
  server.world.faults.clear();
  await press('next');
  await until(() => shows() === ids[4]);
});

/** Opens the first record of a list or of its second page, so that "next" has a list to step through. */
async function open_first(name: string, page_size?: number, page = 1) {
  await go(name);
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  // The limit comes first, as changing it loads the rows anew. The steps then rest on the rows and
  // the count of that page size.
  if (page_size) await list.set_limit(page_size);
  await settled(list);
  await until(() => list.data.count);
  // Turns a single page for any value above 1, so 2 is the highest page that can be reached here.
  if (page > 1) await list.data.nextPage();
  await list.open_record(list.data.records[0]);
  await until(() => shown() !== list && shown().active_record && shown().actions.length);
  return shown<FormScreen>();
}

test.each([
  ['next', 'has come', {}, 1],
  ['prev', 'has come', {}, -1],
  ['next', 'got lost', { drop: true }, 0],
  ['prev', 'was refused', { error: 'Not now' }, 0],
  ['next', 'turned out to be empty', { body: [] }, 0],
] as const)(
  'after "%s" at the edge of a page, the form takes no press until the other page %s',
  async (direction, _case, fault, steps) => {
    const form = await open_first('Parties', 1, 2);
    // Waits until earlier reads have died down. A late one could otherwise be caught by the hold
    // in place of the page that the step asks for.
    await quiet(server);
    const { id } = form.active_record as Record;
    const page = server.world.faults.hold({ path: '/data/get', ...fault });
    // The hold covers one read. Where the step is meant to fail, the same fault stays for further
    // reads as well, so a repeated attempt can't succeed unnoticed.
    if (!steps) server.world.faults.add({ path: '/data/get', ...fault });
    form.request_flip(direction);
    // The host covers the form while this is true.
    expect(form.data.loading).toBe(true);
    await page.ready;
    expect(form.data.loading).toBe(true);
    page.release();
    await settled(form);
    const session = form.flip_session as FlipSession;
    // With one record to a page, page 2 is index 1. A successful "next" gives 2, a successful
    // "prev" gives 0, and a failed step stays at 1. The ids of the test data follow the list here,
    // so the id shifts by the same amount.
    expect([(form.active_record as Record).id, session.index]).toEqual([id + steps, 1 + steps]);
  },
);

test.each([
  ['goes back', (form: Screen) => form.request_flip('prev')],
  ['follows a link', () => go('Party', { current_search: [['id', '=', 3]] })],
])('who %s while the next page is on its way can work at once', async (_case, leave) => {
  const form = await open_first('Parties', 1);
  await quiet(server);
  const page = server.world.faults.hold('/data/get');
  form.request_flip('next');
  await page.ready;
  await leave(form);
  await settled(form);
  // What the form shows once the user has left the step; within this test the name hides the
  // helper `shown`. The page released afterwards comes too late and may neither replace this
  // record nor set the form loading again.
  const { active_record: shown } = form;
  page.release();
  await quiet(server);
  expect([!!shown, form.active_record, form.data.loading]).toEqual([true, shown, false]);
});

test.each([
  ['within a page', 20],
  ['at the end of a page', 1],
])(
  'a press on the bar of a form changes no record that the user has left by "next" %s',
  async (_case, size) => {
    const form = await open_first('Sales', size);
    await quiet(server);
    const discount = form.actions.find(({ name }) => name === 'apply_discount')!;
    const answer = server.world.faults.hold('/data/get');
    form.request_flip('next');
    await answer.ready;
    // `undefined` means that the press was not taken. The user already looks ahead to the next
    // sale, so a discount now would hit the one being left. After the step has ended the same
    // button works on the new record.
    expect(press(discount)).toBeUndefined();
    answer.release();
    await settled(form);
    expect((form.flip_session as FlipSession).index).toBe(1);
    expect(await press(discount)).toBeTruthy();
  },
);

test('"Save" right after "next" saves what was typed since then, and nothing else', async () => {
  const form = await open_first('Sales', 1);
  await quiet(server);
  const former = form.active_record as Record;
  const save = form.default_save_action!;
  const page = server.world.faults.hold('/data/get');
  form.request_flip('next');
  await page.ready;
  // Nothing has been typed since "next", so there is nothing to save and the press is ignored. The
  // text entered below changes that: the save is then taken although the page is still on its way,
  // and it has to go to the former sale.
  expect(press(save)).toBeUndefined();
  form.get_field_by_name('comment')!.set_value('Ring twice', former);
  expect(await press(save)).toBeTruthy();
  expect(server.world.db.get('sale', former.id)!.comment).toBe('Ring twice');
  page.release();
  await settled(form);
});

test('after a failed "next", the former record is back, and its arrows stay when it is saved', async () => {
  const form = await open_first('Sales');
  await quiet(server);
  const { id } = form.active_record as Record;
  server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
  await form._do_flip(form.flip_session as FlipSession, 'next');
  // The form has to show the old record and not the message that it lacks one. The save that
  // follows reads the record again, which must not cost the form its place in the list.
  expect([(form.active_record as Record).id, lacks_record(form.data)]).toEqual([id, false]);
  form.get_field_by_name('comment')!.set_value('Ring twice', form.active_record as Record);
  expect(await form.default_save_action!.execute()).toBeTruthy();
  await quiet(server);
  expect(form.flip_session && [form.flip_session.index, form.flip_session.has_next()]).toEqual([0, true]);
});

test('"next" right after an action leads on, although the record is still being read after it', async () => {
  const form = await open_first('Sales', 1);
  await quiet(server);
  const former = form.active_record as Record;
  const read = server.world.faults.hold('/data/get');
  // The action returns before the form has read the sale again, and that read is held. The second
  // hold is set only after the first has caught its request, so it is left for the page of the
  // step.
  await form.actions.find(({ name }) => name === 'apply_discount')!.execute();
  await read.ready;
  const page = server.world.faults.hold('/data/get');
  form.request_flip('next');
  await page.ready;
  // The older read is answered first and gives the form a new object for the same sale. This must
  // not cancel the step, whose page is released after it.
  read.release();
  await until(() => form.active_record !== former, 'the record as the action has left it');
  page.release();
  await settled(form);
  expect((form.active_record as Record).id).not.toBe(former.id);
});

test.each([
  ['after', true],
  ['before', false],
])('a link %s "next" asks only about its own sale if its read gets lost', async (_case, is_last) => {
  // Each page has one sale, so "next" first reads another page.
  const form = await open_first('Sales', 1);
  await quiet(server);
  const sale = server.world.db.all('sale')[2]!;
  // The token belongs to a step that waits for an answer on this sale. The link carries it so that
  // the form asks the question as soon as the sale is there.
  const human_input_token = server.world.workflows.step_of(sale)!.pending_token as string;
  const follow_link = async () => {
    // The read of the link gets lost once. The form then has to remember both the sale and the
    // token until the read is repeated.
    server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
    await go('Sale', { current_search: [['id', '=', sale.id]], human_input_token });
    await until(() => form.data.load_failure, 'the failure');
  };

  if (!is_last) await follow_link();
  const page = server.world.faults.hold('/data/get');
  const step = form._do_flip(form.flip_session as FlipSession, 'next');
  await page.ready;
  if (is_last) await follow_link();
  page.release();
  await step;
  // Makes up for the lost read at once. What the user asked for last has to win: after the link
  // its sale with one question, after "next" another sale and no question, although the token was
  // given before.
  connection.recovery.read_now();
  await until(() => form.active_record, 'the record');
  await quiet(server);
  const questions = form.current_modals.map(({ fullscreen_context }) => fullscreen_context);
  expect([(form.active_record as Record).id === sale.id, questions]).toEqual([
    is_last,
    is_last ? [{ rec_name: sale.number }] : [],
  ]);
});

test('"next" follows the list from which the record was opened', async () => {
  const form = await open_first('Sales');
  const id = () => (form.active_record as Json)?.id;
  const steps = () => {
    const session = form.flip_session;
    return !!session && (session.has_next() || session.has_prev());
  };
  expect(steps()).toBe(true);

  await go('Every kind of tile');
  await until(() => shown().type === 'board' && (shown() as Json).widgets_loaded);
  const board = shown() as Json;
  // The tile is a list of its own inside the board. The form opened from it is the same one as
  // before, so its arrows have to be switched from the sales list to the rows of the tile.
  const tile: SpreadsheetScreen = board.view_widgets.find(
    ({ name }: Json) => name === 'Drafts of sales',
  ).screen;
  await settled(tile);
  await until(() => tile.actions.length && tile.data.count);
  const [first, second] = tile.data.records.map(record => record.id);
  await tile.open_record(tile.data.records[0]);
  await until(() => shown() === form && id() === first);
  await settled(form);
  form.request_flip('next');
  await until(() => id() !== first);
  expect(id()).toBe(second);
  // "Back" must lead to the dashboard, not to the list that was visited before.
  await form.back_to_list();
  await until(() => shown() === board);

  // A link from a notification opens a single record without a list.
  await form.do_search({ current_search: [['id', '=', first]] });
  expect([id(), steps()]).toEqual([first, false]);
});

test('a record opened from a worklist has no steps of the list visited before', async () => {
  const form = await open_first('Sales');
  const [first] = form.data.records;
  expect(form.flip_session && form.flip_session.has_next()).toBe(true);
  await go('Worklist');
  await until(() => shown() !== form && shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  // Rows of the worklist may stand for different models. One that stands for a sale is chosen,
  // because it opens in the same form that still has the steps of the sales list.
  const row = list.data.records.find(record => record.get_value('real_model') === 'sale')!;
  await list.open_record(row);
  await until(() => shown() === form && form.active_record !== first);
  await settled(form);
  expect([
    form.flip_session && form.flip_session.has_next(),
    form.flip_session && form.flip_session.has_prev(),
  ]).toEqual([false, false]);
  await form.back_to_list();
  await until(() => shown() === list);
});

test('"back" returns to the dashboard on which a new record was begun', async () => {
  const form = await open_first('Sales');
  await go('Every kind of tile');
  await until(() => shown().type === 'board' && shown().actions.length);
  const board = shown();
  await board.actions.find(({ name }) => name === 'new_sale')!.execute([]);
  // A new record has a negative id until it is saved. Waiting for it makes sure that the form no
  // longer shows the sale opened at first.
  await until(() => shown() === form && form.active_record && form.active_record.id < 0);
  await settled(form);
  await form.back_to_list();
  await until(() => shown() === board);
});

test('stepping to the next record also asks about unsaved lines', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view<FormScreen>(connection, 21, { current_search: [['id', '=', sale.id]] });
  const lines = form.get_field_by_name('lines') as Json;
  lines.initialize(form.active_record);
  await until(() => lines.screen && lines.screen.initialized && lines.screen.data.records.length);
  await settled(lines.screen);
  // The form was opened without a list, so it has no steps of its own. The stubs pretend that
  // there is a next record and count whether a step is begun.
  const flips = vi.spyOn(form, '_do_flip').mockResolvedValue();
  vi.spyOn(form, 'flip_session', 'get').mockReturnValue({ has_next: () => true } as Json);
  // Changes a line and leaves the sale itself untouched. The form has to include its lines when it
  // looks for unsaved changes: no step and one dialog.
  lines.screen.data.records[0].set_value('quantity', 77);
  form.request_flip('next');
  expect([flips.mock.calls.length, connection.notifications.dialog_queue.length]).toEqual([0, 1]);
});

test.each([
  ['the view that it names', { own_view: 21 }, 21],
  ["the group's view if it names none", { own_view: null }, 11],
  ["the group's view if the server leaves the name out", {}, 11],
])('a record opens in %s', async (_case, named, view) => {
  await go('Parties');
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  list.view_group_info = { ...(list.view_group_info as Json), default_open_view_field: 'own_view' };
  // The actions are derived from the view group, so they have to be created again after the group
  // info was replaced. Otherwise opening would still follow the former settings.
  list.create_view_group_actions();
  const [record] = list.data.records;
  // The three cases differ in what the record holds: a view number, an explicit `null`, or no
  // value at all. The last two have to fall back to view 11 alike.
  record!.store(named);
  await list.open_record(record);
  await until(() => shown().id === view);
});

test('a record that names no view opens in the one that the user chooses in its menu', async () => {
  await go('Parties');
  await until(() => shown().initialized && shown().actions.length);
  const list = shown<SpreadsheetScreen>();
  await settled(list);
  // Takes the default view away as well, so neither the group nor the record names one. The view
  // picked from the menu has to be enough.
  const own = { default_open_view: undefined, default_open_view_field: 'own_view' };
  list.view_group_info = { ...(list.view_group_info as Json), ...own };
  list.create_view_group_actions();
  await list.open_in_view(11, [list.data.records[0]!]);
  await until(() => shown().id === 11);
});

test("fills the record's values into the search that opens it, without letting them add clauses", async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const info = list.view_group_info;
  list.view_group_info = {
    ...(info as Json),
    default_open_view_domain: "[['name', '=', {name}], ['code', '=', { code }], ['none', '=', {missing}]]",
  };
  // The apostrophe in this name would end a quoted string if the value were pasted into the text
  // as it is. It has to arrive as one value, and a placeholder without a matching field becomes
  // `null`.
  const record = list.data.records.find(row => row.get_value('name') === "O'Brien Hardware")!;
  const domain = () => list._resolve_dynamic_open_domain(record);
  const code = record.get_value('code');
  expect(domain()).toEqual([
    ['name', '=', "O'Brien Hardware"],
    ['code', '=', code],
    ['none', '=', null],
  ]);
  // Pasted as text, this value would close its clause and open another. The result must keep three
  // clauses, with all of this being just the name to look for.
  record.set_value('name', '"], ["id", ">", 0], ["{code}');
  expect(domain()).toHaveLength(3);
});

test('leaves out default filters of fields that the user does not get', async () => {
  // The view has no field with this id. The filter has to be skipped without an error, which
  // leaves the bar empty.
  const default_filters = [{ field: 99999, operator: '=', default_value: 1 }];
  const list = await open_view<SpreadsheetScreen>(connection, 20, [], { default_filters });
  expect(list.filters && list.filters.active_filters).toEqual([]);
});

test('filter rows and tabs apply together', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  const [customer] = bar.active_filters;
  const party = list.data.records[0]!.get_value('party');
  customer!.field && customer!.field.set_value([party], bar.record);
  bar.search(false);
  await settled(list);
  await until(() => list.data.records.every(row => row.get_value('party') === party));
  expect(bar.applied_qty).toBe(1);
  expect(bar.record.get_value(bar.get_filter_fname('party')!.id)).toEqual([party]);

  // Sets the tab directly and then repeats the current search, which has to combine both
  // conditions. The expected rows are sales of this customer that are neither done nor cancelled.
  list.active_tab_domain = list.tab_domains[0]!;
  await list.do_search(list.search_state);
  await settled(list);
  const open = server.world.db
    .all('sale')
    .filter(sale => sale.party === party && !['done', 'cancelled'].includes(sale.state));
  expect(list.data.records.map(({ id }) => id).sort()).toEqual(open.map(({ id }) => id).sort());
});

test("names an empty required filter, and still searches with an operator that it doesn't know", async () => {
  const default_filters = [{ field: 10001, operator: 'ilike', required: true, description: 'Full name' }];
  const list = await open_view<SpreadsheetScreen>(connection, 10, [], { default_filters });
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  // The filter is required and has no default, so the search is refused with `false`. The message
  // uses the description given with the filter.
  expect(bar.search(false)).toBe(false);
  expect(snack_texts(connection).at(-1)).toBe('Please complete the required fields. Full name');

  await list.do_search({ current_search: [['name', 'like', 'Ros%']] });
  await settled(list);
  expect(names(list)).toContain('Rossi Paper');
  // The search by `like` matches no operator of the filter row. The rows have to be found all the
  // same, and the bar keeps its single row instead of gaining a second.
  expect(bar.active_filters).toHaveLength(1);
});

test('a record can be opened while the actions of its list are still loading', async () => {
  const actions = server.world.faults.hold('/view/actions');
  await go('Parties');
  const list = shown();
  await until(() => list.data.records.length, 'the rows');
  // The actions are released only after this call has returned. If opening a record waited for
  // them, the test would hang here.
  await list.open_record(list.data.records[0]);
  actions.release();
  await until(() => shown() !== list && shown().active_record, 'the form');
});
