/*
 * Runs the app's screens against a development server in the same process and checks how they
 * start workflow steps, follow them in the background and ask the user for an approval. Each test
 * gets a reset server world and a freshly signed-in connection, which the helpers read from a
 * shared variable. The usual path is to open a sale, press a button, end the background check with
 * `settle` and then answer or close the form that opens. Tests arrange trouble by changing the
 * server's rows directly, by adding faults that lose or replace answers, and by holding requests
 * so that two events meet in a chosen order. Results are checked on both sides: what the screen
 * shows, what the server has stored and which requests it has received.
 */
import { autorun, observable, runInAction } from 'mobx';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../../devserver/server';
import type { Button } from '../../fields/button';
import type { One2ManyField } from '../../fields/one2many/one2many';
import { NoteCaptureHandler } from '../../providers/ui-handlers';
import type { FormScreen } from '../../screens/form';
import { kept_forms } from '../../screens/kept-forms';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { open_view, settled, until } from '../../screens/testing';
import type { Connection } from '../../session/connection/connection';
import { add_screen } from '../../session/open-screens/add-screen';
import { remove_screen, ScreenGroup } from '../../session/open-screens/screen-group';
import { session_services } from '../../session/services';
import { MemoryStore, signed_in, snack_texts } from '../../session/testing';
import { note_discarded } from '../../session/unsaved-work';
import { change_delays, quiet } from '../../testing';
import { Action } from '../action/action';
import type { Record } from '../record/record';
import { failed_step } from './failed-steps';
import { on_settled } from './waits';

type Json = any;

let server: DevServer;
/**
 * The helpers read this variable at the time of the call. A test that signs in again has to assign
 * the new connection here, or `open_sale` would go on using the one that has ended.
 */
let connection: Connection;
/** The app asks about steps every five seconds. This makes it ask sooner. */
const delays = new Map([[5000, 30]]);
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
  // The map is looked up on each call, so a test can add another delay later and remove it again.
  // Delays that are not in the map stay as they are: 5000 becomes 30, while a pause of 50 in a
  // test stays 50.
  change_delays(delay => delays.get(delay) ?? delay);
});
const connections: Connection[] = [];
async function sign_in(store?: MemoryStore) {
  // Each connection goes into the list, also those of colleagues, so that the clean-up after the
  // test signs them all out. Pass the same store again to sign in on the same device after a
  // restart.
  connections.push(await signed_in(server.url, undefined, store));
  return connections.at(-1)!;
}
beforeEach(async () => {
  server.world.reset();
  // Steps in the background end only when the test calls `settle`.
  server.world.workflows.pace = { check: 1e9, reserve: 1e9 };
  connection = await sign_in();
});
// Screens of a signed-in connection would go on asking about their steps.
afterEach(() => {
  // `splice(0)` hands over the connections and empties the list in one go, so the next test does
  // not sign out those of the previous one again.
  for (const each of connections.splice(0)) each.logout();
});
afterAll(async () => {
  vi.restoreAllMocks();
  await server.close();
});

/**
 * Reads the table anew on each call. The rows are the server's own, so writing to one of them
 * changes the sale behind the app's back, as a colleague would.
 */
const sales = () => server.world.db.all('sale');
/** A draft that passes or fails the credit check. */
function draft(passes = true): number {
  const { db } = server.world;
  // Takes the first draft there is, so a second call gives the same sale as long as that one is
  // still a draft. Once it has been confirmed, the call would find another one.
  const sale = sales().find(({ state }) => state === 'draft')!;
  // The limit belongs to the party, not to the sale, so the other sales of that party are affected
  // too. A limit of 1 makes the check fail, and 1,000,000 lets it pass.
  db.get('party', sale.party)!.credit_limit = passes ? 1_000_000 : 1;
  return sale.id;
}
const open_sale = (id: number) =>
  open_view<FormScreen>(connection, 21, { current_search: [['id', '=', id]] });
/**
 * The cast hides that a screen without a loaded record has `false` here. Call this only after the
 * record has arrived.
 */
const shown = (screen: Screen) => screen.active_record as Record;
/**
 * The state as the server has it. Compare it with the value on the screen to tell a change that
 * was not made from one that the app has not read yet.
 */
const state_of = (id: number) => sales().find(sale => sale.id === id)!.state;
/**
 * Counts by the end of the path, so '/cancel' covers every step whatever its token. A bare token
 * counts the looks at that step, but not its '/submit' or '/cancel'.
 */
const asked = (end: string) => server.world.requests.filter(({ path }) => path.endsWith(end)).length;

async function press(screen: Screen, name: string) {
  // Only visible buttons are searched. A button that the state of the record hides therefore makes
  // the test fail here, instead of running a transition that the user could not have pressed.
  const button = screen.workflow && screen.workflow.visible_buttons.find(each => each.name === name);
  if (!button) throw new Error(`No button ${name}`);
  return (button.custom_action as Json).execute([shown(screen)]);
}
/** Waits for the form of a step and its defaults. */
async function step_form(screen: Screen): Promise<Screen> {
  // The order of the waits matters. The dialog exists before its record does, and the record
  // exists before the server's defaults have come. A value typed earlier could meet defaults that
  // are still on their way. A form whose comment stays empty never gets past the last wait.
  await until(() => screen.current_modals[0]?.active_record, 'the form of the step');
  const [form] = screen.current_modals;
  await settled(form);
  await until(() => shown(form).get_value('comment'), 'the defaults of the step');
  return form;
}
/**
 * Presses the first button of the form. It runs without records, and the promise ends when the app
 * has dealt with the answer, which may also be a refusal that leaves the form open.
 */
const approve = (form: Screen) => (form.workflow as Json).buttons[0].custom_action.execute([]);
/** A sale that waits for its approval. The user has typed a reason. */
async function approval() {
  // The sale is left in the state 'waiting' on the server, with its form open over the sale and
  // nothing sent yet. Tests that need a change by a colleague make it after this, so that the form
  // has opened with the old values.
  const id = draft();
  const screen = await open_sale(id);
  await press(screen, 'confirm');
  server.world.workflows.settle();
  const form = await step_form(screen);
  shown(form).set_value('reason', 'A good customer');
  return { id, screen, form };
}

test('confirms a sale: a background check, then an approval in a form', async () => {
  const id = draft();
  const screen = await open_sale(id);
  const offered = () => screen.workflow && screen.workflow.visible_buttons.map(({ name }) => name);
  expect(offered()).toEqual(['confirm', 'cancel']);
  // Listen for the message: on a slow machine, it may disappear before the test can look.
  const told = vi.spyOn(connection.notifications, 'addSnack');
  await press(screen, 'confirm');
  // The press has returned, but the check still runs, because its pace on the server lets it end
  // only with `settle`. Meanwhile the record must not be edited.
  expect(shown(screen)._readonly).toBe(true);
  expect(told.mock.calls.map(([{ message }]) => message).join()).toContain(
    'Credit check is running in the background',
  );

  server.world.workflows.settle();
  const form = await step_form(screen);
  expect(form.modal_attrs.interrupts).toBe(true);
  expect(shown(form).get_value('comment')).toMatch(/^About S-/);
  expect(form.fields.map(({ type }) => type)).not.toContain('button');
  shown(form).set_value('reason', 'A customer');
  // The value changes once more, and the submit must wait for that.
  shown(form).note_coming(
    'late',
    new Promise(resolve => setTimeout(resolve, 50)).then(() =>
      shown(form).set_value('reason', 'A good customer'),
    ),
  );

  // The connection fails during the submit, so the form stays as it was.
  server.world.faults.add({ path: '/workflow/human_input/*', drop: 'before', times: 1 });
  const [approve] = form.workflow ? form.workflow.buttons : [];
  await (approve.custom_action as Json).execute([]);
  // The reason has its late value although the press came before it. That shows that the submit
  // waited for the announced change. The lost connection must leave neither screen marked as
  // processing, or the second press could not work.
  expect([screen.current_modals, shown(form).get_value('reason')]).toEqual([[form], 'A good customer']);
  expect([form.processing, screen.processing]).toEqual([false, false]);

  // The fault was good for one request, so this press gets through. The form closes because it was
  // answered, and that must not send a cancel as closing it by hand does.
  await (approve.custom_action as Json).execute([]);
  expect([screen.current_modals.length, state_of(id), asked('/cancel')]).toEqual([0, 'confirmed', 0]);
  expect([shown(screen).get_value('state'), shown(screen)._readonly]).toEqual(['confirmed', false]);
  expect(offered()).toEqual(['deliver', 'cancel']);
});

test('after an approval, the buttons of the sale wait until they are those of a confirmed one', async () => {
  const { form, screen } = await approval();
  // Or the app would learn from this that the step has ended, and read the sale once more.
  const status = server.world.faults.hold('/workflow/waits/status');
  // The poll is caught before the approval is sent. From here on, only the answer to the submit
  // can tell the app that something has happened.
  await status.ready;
  await quiet(server);
  const submit = server.world.faults.hold('/workflow/human_input/*/submit');
  const answered = approve(form);
  await submit.ready;
  // This hold has to be in place before the submit is released. Otherwise the read that follows
  // the answer could slip through, and there would be no moment with old buttons to look at.
  const reading = server.world.faults.hold('/data/get');
  submit.release();
  await reading.ready;
  const buttons = (screen.workflow as Json).visible_buttons as Button[];
  const are_busy = () => buttons.map(button => !!button.busy_on(shown(screen)));
  // The screen itself is no longer processing, but the buttons still belong to the old state. Both
  // have to be busy, or the user could press a transition that the sale has already left behind.
  expect([screen.processing, are_busy()]).toEqual([false, [true, true]]);
  // The answer to this read stays away, and the user reloads the form.
  await screen.reload_data();
  // The reload makes a read of its own, which ends while the first one is still held. The buttons
  // must become free with it and not wait for the read that got stuck.
  expect([shown(screen).get_value('state'), are_busy()]).toEqual(['confirmed', [false, false]]);
  reading.release();
  status.release();
  await answered;
});

test.each([
  ['', 50],
  [', also if another page is shown', 3],
])('the question of a step is about the row that it was started on%s', async (_case, default_page_size) => {
  const id = draft();
  const paged = { pagination_enabled: true, default_page_size };
  const list = await open_view<SpreadsheetScreen>(connection, 20, { order: [['id', 'ASC']] }, paged);
  while (!list.get_record_by_id(id)) await list.data.nextPage();
  await list.run_actions_workflow(1, list.get_record_by_id(id)!);
  // With three rows to a page this takes the row of the step out of the list, and the next line
  // selects a different row. The question must therefore remember its row from the start and can
  // take it neither from the page nor from the selection.
  if (list.data.has_more_pages) await list.data.nextPage();
  list.changeSelection({ id: list.data.records.find(row => row.id !== id)!.id });
  server.world.workflows.settle();
  const form = await step_form(list);
  const about = form.parent_record as Record;
  expect([about.id, about.get_value('number')]).toEqual([id, sales().find(sale => sale.id === id)!.number]);
});

test('when a list and a form follow the same step, it asks once, over the one in sight', async () => {
  const id = draft();
  const form_screen = await open_sale(id);
  await press(form_screen, 'confirm');
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  await until(() => list._workflow_watched.size, 'the list to follow the step');
  // The form reads its record before it asks. Meanwhile, the list learns that the step has ended.
  const learned = vi.spyOn(list, 'note_workflow_settled');
  const reload = form_screen.reload_workflow_result.bind(form_screen);
  // Holds back the form's reload until the list has learned of the end. Without this the order
  // would depend on chance, and the case in which both screens want to open the same question
  // might not occur.
  vi.spyOn(form_screen, 'reload_workflow_result').mockImplementation(async () => {
    await until(() => learned.mock.calls.length, 'the list to learn it');
    await reload();
  });
  server.world.workflows.settle();
  await step_form(list);
  await quiet(server);
  // The list was opened last, so it is the screen in sight. Two dialogs for one step would let the
  // user answer it in one and cancel it by closing the other.
  expect([form_screen.current_modals.length, list.current_modals.length]).toEqual([0, 1]);
});

test.each([
  ['arrives', false],
  ['is open, but out of sight', true],
])('an approval that %s while the user opens another sale waits for a list', async (_case, is_open) => {
  const id = draft();
  const form = await open_sale(id);
  // The step is taken from the server and handed to the form directly, without confirming the
  // sale. That way the test alone decides when the question arrives.
  const token = (server.world.workflows.step_of(server.world.db.get('sale', id)!) as Json).pending_token;
  const ask = async () => {
    const step = server.world.workflows.step(token);
    // Not awaited, because the call may go on for as long as the question has no place to open.
    // The request for the definition of the form shows that it is under way.
    void form.open_human_input(step as Json, { model: 'sale', id }, true);
    await until(() => asked('/view/definition'), 'the form of the step');
    await quiet(server);
  };
  // The two cases differ in the order. Either the question opens first and the other sale then
  // takes the record away from under it, or the other sale is there first and the question finds
  // no matching record.
  if (is_open) await ask();
  expect(form.current_modals.length).toBe(is_open ? 1 : 0);
  await form.do_search({ current_search: [['id', '=', sales().find(sale => sale.id !== id)!.id]] });
  if (!is_open) await ask();
  await quiet(server);
  expect(form.current_modals).toEqual([]);
  const list = await open_view(connection, 20);
  expect((await step_form(list)).fullscreen_context).toEqual({ rec_name: expect.stringContaining('S-') });
  // The dialog went away because the record changed, not because the user closed it. A cancel here
  // would end a step that nobody has decided on.
  expect(asked('/cancel')).toBe(0);
});

test('follows a transition that was done although its answer got lost', async () => {
  const screen = await open_sale(draft());
  // With 'after', the server does the work and only the answer is lost. With 'before', as in other
  // tests, the request does not take effect. Here the sale is being checked, although the press
  // looked like a failure to the app.
  server.world.faults.add({ path: '*run_transition*', drop: 'after', times: 1 });
  await press(screen, 'confirm');
  await until(() => shown(screen).get_value('state') === 'checking', 'the new state');
  // The new state alone is not enough. The app must also find the running step again, or the
  // record would be open for edits during the check and the approval would not be asked for.
  await until(() => screen.is_record_locked(shown(screen).id), 'the lock');
  server.world.workflows.settle();
  await step_form(screen);
});

test('the approval of a sale in a list opens although the answer to its confirmation got lost', async () => {
  const search = { current_search: [['id', '=', draft()]] } as Json;
  const list = await open_view<SpreadsheetScreen>(connection, 20, search);
  server.world.faults.add({ path: '/workflow/*/run', drop: 'after', times: 1 });
  await list.run_actions_workflow(1, list.data.records, { as_set: true });
  await quiet(server);
  server.world.workflows.settle();
  await step_form(list);
});

test('does not show a step as running that ends while its outcome is being read', async () => {
  const id = draft(false);
  const screen = await open_sale(id);
  server.world.faults.add({ path: '*run_transition*', drop: 'after', times: 1 });
  // The original has to be taken before the spy replaces it, or the replacement would call itself
  // without end.
  const dispatch = connection.dispatch.bind(connection);
  vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) => {
    const answer = await dispatch(...request);
    // Ends the steps just after the server has answered and before the app gets to see that
    // answer. What the app then reads is already out of date: it says that the check is running
    // when it has ended.
    if (/data.get|waits.status/.test(request[1])) server.world.workflows.settle();
    return answer;
  });
  const reload = vi.spyOn(screen, 'reload_workflow_result');
  await press(screen, 'confirm');
  await until(() => reload.mock.results.length > 1, 'the record to be read after its steps');
  // Waits for the second reload itself and not just for its call. The first one may still have
  // brought the old state.
  await reload.mock.results[1]!.value;
  // The party's limit is 1, so the check fails and the sale goes back to 'draft'. If the outdated
  // answer won, the form would stay at 'checking'.
  expect([state_of(id), shown(screen).get_value('state')]).toEqual(['draft', 'draft']);
});

test('tells the user when the form of a step can not be loaded, and does not cancel the step', async () => {
  const screen = await open_sale(draft());
  await press(screen, 'confirm');
  const told = vi.spyOn(connection.notifications, 'addSnack');
  server.world.faults.add({ path: '/view/definition', drop: 'before', times: 1 });
  server.world.workflows.settle();
  await until(() => told.mock.calls.some(([{ message }]) => /Can't reach/.test(message)));
  expect(asked('/cancel')).toBe(0);
});

/** Whether the user is typing. The tests change it. */
function user_types(types = true) {
  // The value sits in an observable box, so code of the app that waits for a pause in typing is
  // woken when a test sets it to false. A plain variable would change without anyone noticing.
  const typing = observable.box(types);
  session_services.is_typing = () => typing.get();
  // The service is shared by all tests, so it has to be taken away again. Otherwise the steps of a
  // later test could wait for a typing user who no longer exists.
  onTestFinished(() => {
    session_services.is_typing = undefined;
  });
  return typing;
}

test.each([
  ['closed the dialog on the screen', false],
  ['closed the dialog that they opened just after typing', true],
])('a step opens its form only after the user has %s', async (_case, types) => {
  const typing = user_types(types);
  const screen = await open_sale(draft());
  await press(screen, 'confirm');
  const asks = vi.spyOn(screen, 'open_human_input');
  const arrives = async () => {
    server.world.workflows.settle();
    await until(() => asks.mock.calls.length, 'the step to wait');
    await quiet(server);
  };
  // If the user is typing, the step arrives before the dialog is opened and has to wait for both.
  // In the other case it arrives only below, when the dialog is already there.
  if (types) await arrives();
  const link = new Action(
    { type: 'link', name: 'look', target_view: 21, inline_loading: true, modal: true },
    screen,
  );
  const dialog = (await link.execute([shown(screen)])) as Screen;
  expect(screen.current_modals).toEqual([dialog]);
  // The end of typing must not be enough, because the dialog is still open. In the case without
  // typing, the value was false already and nothing changes here.
  runInAction(() => typing.set(false));
  await arrives();
  expect(screen.current_modals).toEqual([dialog]);
  remove_screen(dialog);
  expect((await step_form(screen)).title).toMatch(/^Approv/);
  expect(asked('/cancel')).toBe(0);
});

test('a waiting step opens no form after the user has signed out', async () => {
  const screen = await open_sale(draft());
  await press(screen, 'confirm');
  // The function reads `is_covered` only when it is called. The box is created a few lines below,
  // with no pause in between, so it exists by the time the step asks.
  session_services.is_window_open = () => is_covered.get();
  onTestFinished(() => {
    session_services.is_window_open = undefined;
  });
  const is_covered = observable.box(true);
  const asks = vi.spyOn(screen, 'open_human_input');
  server.world.workflows.settle();
  await until(() => asks.mock.calls.length, 'the step to wait');
  const dispatch = connection.dispatch.bind(connection);
  const looked = vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) => {
    const answer = await dispatch(...request);
    // Signs out between the look at the step and the loading of its form. The app has to check for
    // the session again after this wait; if it did not, the list of paths below would contain a
    // request for the definition.
    if (request[1].startsWith('/workflow/human_input')) connection.logout();
    return answer;
  });
  runInAction(() => is_covered.set(false));
  await until(() => !connection.status, 'the end of the session');
  await quiet(server);
  expect(looked.mock.calls.map(([, path]) => path)).not.toContain('/view/definition');
});

test.each([
  ['a new form', false],
  ['a new form, which is set up again meanwhile', true],
  ['an open form', false],
])('a link opens its question once the lost request for the record is repeated: %s', async (form, again) => {
  const [other, sale] = sales() as [Json, Json];
  const { pending_token } = server.world.workflows.step_of(sale) as Json;
  const search: Json = { current_search: [['id', '=', sale.id]], human_input_token: pending_token };
  // With a form already open, the link meets an existing screen that shows another sale. In the
  // other cases a new screen is set up.
  if (form === 'an open form') await open_sale(other.id);
  const group = (connection.main_screen_group || new ScreenGroup(connection)) as ScreenGroup;
  const view = (await connection.ensureRouteDefinition(21)) as Json;
  // Without `times` the fault stays until it is cleared. Each read of the record fails until then,
  // also the one after the screen is set up again.
  server.world.faults.add({ path: '/data/get', drop: 'before' });
  const initialize_callback = vi.fn();
  const screen = add_screen(group, view, { search, initialize_callback }) as Screen;
  await until(() => screen.data.load_failure, 'the failure');
  if (again) {
    await screen.reinitialize();
    await until(() => screen.data.load_failure, 'the second failure');
  }
  // Without its record the question has nothing to stand over, so the step must not even be looked
  // up yet.
  expect([screen.active_record, asked(pending_token)]).toEqual([false, 0]);
  server.world.faults.clear();
  connection.recovery.read_now();
  await until(() => screen.current_modals.length, 'the question');
  await quiet(server);
  // One dialog and one look at the step: neither the failed attempt nor the second setup may have
  // left a question behind that opens as well.
  expect([shown(screen).id, screen.current_modals.length, asked(pending_token)]).toEqual([sale.id, 1, 1]);
  // The callback belongs to setting up a new screen, so it runs once even if that setup was
  // repeated. For a form that was open already it does not run.
  expect(initialize_callback).toHaveBeenCalledTimes(form === 'an open form' ? 0 : 1);
});

test('closing the form without a choice cancels the step, once', async () => {
  const screen = await open_sale(draft());
  await press(screen, 'confirm');
  server.world.workflows.settle();
  const form = await step_form(screen);
  remove_screen(form);
  await until(() => asked('/cancel'));
  expect([asked('/cancel'), asked('/submit')]).toEqual([1, 0]);
});

test.each([
  ['opens by itself', 'confirm'],
  ['was asked for', 'answer'],
])('an approval that %s says what a colleague has changed', async (_case, name) => {
  const id = draft();
  const [line] = server.world.db.all('sale.line').filter(({ sale }) => sale === id) as [Json];
  // The 'answer' button belongs to a sale that waits, so the state is set on the server before the
  // form reads it. No background check is needed in this case.
  if (name === 'answer') server.world.db.get('sale', id)!.state = 'waiting';
  const screen = await open_sale(id);
  const total = () => screen.get_field_by_name('total')!.get_string_value(shown(screen));
  const before = total();
  if (name === 'confirm') await press(screen, name);
  // The change falls between what the user has seen and the opening of the form. For 'confirm'
  // that is during the check; for 'answer' it is before the press. The screen still holds the old
  // total, which the notice needs for its comparison.
  line.quantity += 10;
  if (name === 'confirm') server.world.workflows.settle();
  else await press(screen, name);
  const { notice } = (await step_form(screen)).modal_attrs;
  expect(total()).not.toBe(before);
  expect(notice).toContain(`Total: ${before} → ${total()}`);
  // The state changes through the workflow itself and not through a colleague. Naming it would
  // bury the change that matters.
  expect(notice).not.toContain('State');
});

test.each([
  ['who only has the list open', 20],
  ['who has the sale open', 21],
])('a colleague %s can not close the approval of the user who has confirmed it', async (_case, view) => {
  const id = draft();
  const screen = await open_sale(id);
  await press(screen, 'confirm');
  const colleague = await sign_in();
  const search = { current_search: [['id', '=', id]] } as Json;
  // The colleague gets a separate screen group, because each group belongs to one connection.
  // Without it, the screens of both users would mix.
  const theirs = await open_view(colleague, view, search, {}, new ScreenGroup(colleague));
  const asks = vi.spyOn(theirs, 'open_human_input');
  server.world.workflows.settle();
  const form = await step_form(screen);
  await until(() => asks.mock.calls.length, 'the colleague to learn it');
  await quiet(server);
  const [other] = theirs.current_modals;
  // Having the sale open is reason enough to show the approval to the colleague, while having it
  // in a list is not. The user who confirmed is asked in both cases.
  expect(!!other).toBe(view === 21);
  if (other) remove_screen(other);
  // Gives the app a chance to ask again. The form that the colleague has closed must stay closed
  // for them, and closing it must not have reached the server as a cancel.
  theirs.catch_up();
  await quiet(server);
  expect([theirs.current_modals, asked('/cancel')]).toEqual([[], 0]);
  shown(form).set_value('reason', 'A good customer');
  await (form.workflow as Json).buttons[0].custom_action.execute([]);
  expect(state_of(id)).toBe('confirmed');
});

test.each(['before "Confirm"', 'during the check', 'while the approval is open'])(
  'no approval is sent before the user knows the amount that a colleague has changed %s',
  async moment => {
    const id = draft();
    const screen = await open_sale(id);
    const total = () => screen.get_field_by_name('total')!.get_string_value(shown(screen));
    const before = total();
    const [line] = server.world.db.all('sale.line').filter(({ sale }) => sale === id) as [Json];
    const change = (now: string) => {
      // Called at three places, but it changes the line only at the one that the case names. Each
      // run therefore has exactly one change, of 10 pieces.
      if (moment === now) line.quantity += 10;
    };
    change('before "Confirm"');
    await press(screen, 'confirm');
    change('during the check');
    server.world.workflows.settle();
    const form = await step_form(screen);
    shown(form).set_value('reason', 'A good customer');
    const approve = () => (form.workflow as Json).buttons[0].custom_action.execute([]);
    // Compares with the total that the screen shows now. The notice counts only if it names both
    // the amount from the start and the one on display.
    const is_told = () => !!form.modal_attrs.notice?.includes(`Total: ${before} → ${total()}`);
    expect(is_told()).toBe(moment !== 'while the approval is open');
    change('while the approval is open');
    // If the change came while the form was open, this press must not count: the app looks once
    // more, finds the new total, shows it and leaves the sale waiting. In the other two cases the
    // user has been told already, and this press is skipped.
    if (!is_told()) await approve();
    expect([is_told(), state_of(id)]).toEqual([true, 'waiting']);
    await approve();
    expect(state_of(id)).toBe('confirmed');
  },
);

test.each([
  ['changes with each look', undefined],
  ['can not be read', { path: '/data/get', drop: 'before' as const }],
  ['is read by a server that is out of order', { path: '/data/get', status: 503 }],
  ['is read by a server that fails', { path: '/data/get', status: 500 }],
  ['is read through a network that first wants a sign-in', { path: '/data/get', html: '<p>Welcome</p>' }],
])('an approval waits for another look, but not for ever, if its sale %s', async (_case, fault) => {
  const { id, form } = await approval();
  const sale = sales().find(each => each.id === id)!;
  // The fault is added after the form has opened, so it hits the look that comes before the submit
  // and not the loading of the form.
  if (fault) server.world.faults.add(fault);
  const states: string[] = [];
  for (const time of ['9:00', '9:01', '9:02']) {
    // A new comment for each press, so the sale never looks the same twice. An approval that
    // insisted on an unchanged sale could not be sent at all.
    sale.comment = `Looked at: ${time}`;
    await approve(form);
    states.push(state_of(id));
  }
  // Two presses are held back and the third counts. A user must not be shut out for good by a sale
  // that keeps changing or that can't be read.
  expect(states).toEqual(['waiting', 'waiting', 'confirmed']);
});

test('an approval covers the correction of its sale that the user sees, or waits for it', async () => {
  const { db, faults, workflows } = server.world;
  // Without the lock, the sale can be edited while its approval is open. With it, the correction
  // below would not be possible.
  workflows.locks = false;
  const { id, screen, form } = await approval();
  const lines = screen.get_field_by_name('lines') as One2ManyField;
  lines.initialize(shown(screen));
  await until(() => lines.list_screen?.data.is_counted, 'the lines');
  const [line] = lines.getRecords() as [Record];
  const before = shown(screen).get_value('total');
  const quantity = lines.list_screen!.get_field_by_name('quantity')!;
  // First the text as the user types it, then the change event with the number. The total is
  // computed as a result of the change, so the test waits until it differs from the old one.
  quantity.set_value('77', line);
  quantity.custom_on_change({ value: 77, record: line });
  await until(() => shown(screen).get_value('total') !== before, 'the new total');

  // Saving the correction is part of approving. As long as the server refuses the line, the
  // approval must not go out, because it would cover an amount that the server does not have.
  faults.add({ path: '/data/save', status: 400, error: 'Too many', times: 1 });
  await approve(form);
  expect([state_of(id), shown(form).get_value('reason')]).toEqual(['waiting', 'A good customer']);
  await approve(form);
  // The second press saves the line first and then confirms. The 77 in the database shows that the
  // approval covers what the user saw.
  expect([state_of(id), db.get('sale.line', line.id as number)!.quantity]).toEqual(['confirmed', 77]);
  expect([screen.is_dirty, shown(screen).get_value('state')]).toEqual([false, 'confirmed']);
});

test.each([
  ['counts', 0],
  ['opens again with what was typed, if a colleague has changed the sale meanwhile', 10],
])('an approval whose form is closed right after the press %s', async (_case, more) => {
  const { id, screen, form } = await approval();
  // Reads that are still under way have to end first. Otherwise the hold below could catch one of
  // those instead of the last look before the submit.
  await quiet(server);
  const [line] = server.world.db.all('sale.line').filter(({ sale }) => sale === id) as [Json];
  // In the first case this adds 0, so the last look finds the sale as the user knew it. In the
  // second it adds 10, and the approval may not go through unseen.
  line.quantity += more;
  const last_look = server.world.faults.hold('/data/get', 'request');
  const sending = approve(form);
  await last_look.ready;
  // The user has pressed the button already, so closing the form now does not mean "no". It must
  // not cancel the step, as it would without the press.
  remove_screen(form);
  last_look.release();
  await sending;
  if (more) {
    const again = await step_form(screen);
    expect([state_of(id), shown(again).get_value('reason')]).toEqual(['waiting', 'A good customer']);
    await approve(again);
  }
  await quiet(server);
  expect([state_of(id), screen.current_modals, asked('/cancel')]).toEqual(['confirmed', [], 0]);
});

test('what was typed for an approval is there again after a colleague has closed it without an answer', async () => {
  session_services.kept_forms = kept_forms;
  onTestFinished(() => {
    session_services.kept_forms = undefined;
  });
  kept_forms(connection).go_on();
  const { id, screen, form } = await approval();
  const { workflows, db } = server.world;
  // Cancelled on the server itself and not by a request, so the app does not know of it until the
  // next press.
  workflows.cancel(workflows.step_of(db.get('sale', id)!)!.pending_token);
  const told = vi.spyOn(connection.notifications, 'addSnack');
  await approve(form);
  expect([state_of(id), screen.current_modals]).toEqual(['waiting', []]);
  // Compares the whole list of messages, so a second one for the same step would fail here too.
  expect(told.mock.calls.map(([{ message }]) => message)).toEqual(['This step has been answered or closed.']);
  // The sale still waits, so the user can ask for the approval again. That is a new form, and the
  // reason can only come from what was kept of the old one.
  await press(screen, 'answer');
  const next = await step_form(screen);
  await until(() => shown(next).get_value('reason') === 'A good customer', 'the typed reason');
  await approve(next);
  expect(state_of(id)).toBe('confirmed');
});

test('a step that a colleague has answered is not told again after a restart', async () => {
  session_services.kept_forms = kept_forms;
  onTestFinished(() => {
    session_services.kept_forms = undefined;
  });
  const store = new MemoryStore();
  // Replaces the connection of the set-up, because that one has no store that the test could hand
  // to the restart.
  connection = await sign_in(store);
  kept_forms(connection).go_on();
  const { id, form } = await approval();
  const { workflows, db } = server.world;
  workflows.submit(workflows.step_of(db.get('sale', id)!)!.pending_token, 1, { reason: 'For a colleague' });
  await approve(form);
  expect(form.is_open).toBe(false);
  // The restart assigns a new connection, so the spy on its messages has to be set afterwards. The
  // user was told at the press, and the kept text must not bring the message back.
  await restart(store);
  const told = vi.spyOn(connection.notifications, 'addSnack');
  await quiet(server);
  expect(told).not.toHaveBeenCalled();
});

test('over a form, an approval that was started in a list waits for one look at a new amount', async () => {
  const id = draft();
  const list = await open_view<SpreadsheetScreen>(connection, 20, { current_search: [['id', '=', id]] });
  await list.run_actions_workflow(1, list.data.records);
  const screen = await open_sale(id);
  server.world.workflows.settle();
  const form = await step_form(screen);
  shown(form).set_value('reason', 'A good customer');
  await quiet(server);
  server.world.db.all('sale.line').find(({ sale }) => sale === id)!.quantity += 10;
  // The step was started in the list, but its form stands over the sale's own screen. The first
  // press finds the changed line and shows the new total, and the second one counts. Coming from
  // the list must not cost the user an extra look.
  await approve(form);
  expect([state_of(id), form.modal_attrs.notice]).toEqual(['waiting', expect.stringContaining('Total: ')]);
  await approve(form);
  expect(state_of(id)).toBe('confirmed');
});

test('an approval says what has changed in its form, although the user has pressed something in a list since', async () => {
  const id = draft();
  const screen = await open_sale(id);
  await press(screen, 'confirm');
  sales().find(sale => sale.id === id)!.comment = 'Wants a discount';
  const search = { current_search: [['id', '=', id]] } as Json;
  const list = await open_view<SpreadsheetScreen>(connection, 20, search);
  // Another action on the same sale, started from another screen. It reads the sale with its new
  // comment, but that must not replace the state from which the notice starts, which is that of
  // the confirmation.
  await new Action({ type: 'classmethod', name: 'look' }, list).execute([list.data.records[0]!]);
  server.world.workflows.settle();
  expect((await step_form(list)).modal_attrs.notice).toContain('Comment: - → Wants a discount');
});

test('a colleague who opens an approval by "Approve..." and closes it does not cancel it', async () => {
  const { id, form } = await approval();
  const colleague = await sign_in();
  const search = { current_search: [['id', '=', id]] } as Json;
  const theirs = await open_view(colleague, 21, search, {}, new ScreenGroup(colleague));
  const asks = vi.spyOn(theirs, 'open_human_input');
  await press(theirs, 'answer');
  // The press makes the first call. The second one comes from the background, when the app learns
  // about the step by itself.
  await until(() => asks.mock.calls.length > 1, 'the colleague to learn whose it is');
  remove_screen(theirs.current_modals[0]!);
  await quiet(server);
  await approve(form);
  expect([state_of(id), asked('/cancel')]).toEqual(['confirmed', 0]);
});

test('an approval waits while the user works for another company', async () => {
  await press(await open_sale(draft()), 'confirm');
  const user = connection.user_context as Json;
  await user.updateUserContext({ portal_company: 2 });
  const list = await open_view(connection, 10);
  server.world.workflows.settle();
  // Longer than the pause between two questions about the step.
  await new Promise(resolve => setTimeout(resolve, 150));
  await quiet(server);
  expect(list.current_modals).toEqual([]);
  await user.updateUserContext({ portal_company: 1 });
  await step_form(list);
});

test.each([
  ['a sale', false],
  ['a new sale', true],
])('the approval of %s names nothing that the user has changed', async (_case, is_new) => {
  server.world.workflows.locks = false;
  const id = draft();
  const screen = is_new ? await open_view<FormScreen>(connection, 21) : await open_sale(id);
  if (is_new) {
    await until(() => shown(screen).get_value('date'), 'the defaults');
    // Looking up the draft has raised the limit of its party, so a new sale for the same party
    // passes the check as well.
    shown(screen).set_value('party', server.world.db.get('sale', id)!.party);
  }
  const field = screen.get_field_by_name('lines') as Json;
  field.initialize(shown(screen));
  await settled(field.list_screen);
  if (is_new) field.addRecord({ values: { product: 1, quantity: 3, price: 5 } });
  else field.list_screen.data.records[0].set_value('quantity', 7);
  await press(screen, 'confirm');
  // A change by the user during the check, saved before the check ends. It reaches the server like
  // one of a colleague, so the app has to remember whose it was.
  shown(screen).set_value('comment', 'During the check');
  await screen.default_save_action!.execute([shown(screen)]);
  server.world.workflows.settle();
  const form = await step_form(screen);
  expect(shown(screen).get_value('number')).toMatch(/^S-/);
  // The line, the comment and, for the new sale, the number that the server gave it are all
  // different from before. None of them came from a colleague, so the notice stays empty.
  expect(form.modal_attrs.notice).toBe('');
});

test('an approval over a form that the user has left follows to the next list and back', async () => {
  const { screen, form } = await approval();
  const parties = await open_view(connection, 10);
  await until(() => parties.current_modals.length, 'the approval over the list');
  // It is the same form and not a copy, which is why the typed reason survives the move. It stands
  // over one screen at a time.
  expect([parties.current_modals, screen.current_modals]).toEqual([[form], []]);
  screen.group.set_active_screen(screen);
  await until(() => screen.current_modals.length, 'the approval over its sale');
  expect([parties.current_modals, shown(form).get_value('reason')]).toEqual([[], 'A good customer']);
});

test('an approval that has followed to a list shows the total there that a colleague has changed since', async () => {
  const { id, form } = await approval();
  const list = await open_view(connection, 20, { current_search: [['id', '=', id]] } as Json);
  await until(() => list.current_modals.length, 'the approval over the list');
  const [line] = server.world.db.all('sale.line').filter(({ sale }) => sale === id) as [Json];
  line.quantity += 10;
  await approve(form);
  // The total is computed by the server for the changed line. The press was held back, and the row
  // in the dialog now has to show that amount, as the list cannot show more than its own columns.
  const total = server.world.db.value('sale', server.world.db.get('sale', id)!, 'total');
  expect([state_of(id), (form.modal_attrs.row as Record).get_value('total')]).toEqual(['waiting', total]);
});

test('an approval that a colleague has answered does not follow the user', async () => {
  const { id, form } = await approval();
  await open_view(connection, 11);
  const { pending_token } = server.world.workflows.step_of(sales().find(sale => sale.id === id)!)!;
  server.world.workflows.submit(pending_token, 1, { reason: 'For a colleague' });
  const told = vi.spyOn(connection.notifications, 'addSnack');
  const list = await open_view(connection, 10);
  // The app finds out about the colleague's answer when the form would move on to the next screen.
  // It closes there instead, and the user gets the message without having pressed anything.
  await until(() => !form.is_open, 'the form to close');
  expect([list.current_modals, asked('/cancel')]).toEqual([[], 0]);
  const message = 'This step has been answered or closed.';
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ message }));
});

test('the next user on the device is not asked what the first one has started', async () => {
  const screen = await open_sale(draft());
  await press(screen, 'confirm');
  const asks = vi.spyOn(screen, 'open_human_input');
  const typing = user_types();
  server.world.workflows.settle();
  // The user is typing, so the step has arrived but its form has not opened. Such a waiting
  // question is what could leak into the next session on the device.
  await until(() => asks.mock.calls.length, 'the step to wait');
  connection.logout();
  // Typing ends only after the first user has left. From here on nothing but the change of user
  // keeps the question back.
  runInAction(() => typing.set(false));
  new ScreenGroup(connection);
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  const list = await open_view(connection, 20);
  await quiet(server);
  expect(list.current_modals).toEqual([]);
  connection.logout();
  new ScreenGroup(connection);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  // The first user comes back and is asked after all, so signing out has put the step aside
  // without cancelling it.
  await step_form(await open_view(connection, 20));
});

test.each([
  ['with what was typed', 'A good customer'],
  ['without what the user has discarded', undefined],
])('an approval that made way for another record opens again at its own, %s', async (_case, reason) => {
  const { id, screen, form } = await approval();
  if (!reason) note_discarded(form);
  const other = sales().find(sale => sale.id !== id && sale.company === 1)!;
  // Moves the same form screen to another record. The dialog belongs to the first one, so it has
  // to make way and come back when that record is shown again.
  const show = async (wanted: number) => {
    await screen.do_search({ current_search: [['id', '=', wanted]] });
    await until(() => shown(screen).id === wanted, 'the record');
  };
  await show(other.id);
  expect([screen.current_modals, form.is_open]).toEqual([[], false]);
  await show(id);
  // An empty field counts as no reason at all, so `undefined` covers both an empty text and a
  // missing value.
  expect(shown(await step_form(screen)).get_value('reason') || undefined).toBe(reason);
  expect(asked('/cancel')).toBe(0);
});

/** Ends the app and starts it again, with what it has kept on the device. */
async function restart(store: MemoryStore) {
  kept_forms(connection).store();
  // The writes have to be finished before the session ends. Otherwise the restart could read a
  // store that lacks the last typed text.
  await (kept_forms(connection) as Json).writes;
  connection.logout(true);
  // Only the store connects the two sessions. The variable changes here, so code after a restart
  // must not hold on to the old connection or to screens that belong to it.
  connection = await sign_in(store);
  new ScreenGroup(connection);
  kept_forms(connection).go_on();
}

test.each([
  ['after a restart', ''],
  ['after the user has opened another sale, and a restart', 'leaves'],
  ['after a restart, when the server asks anew', 'asks anew'],
])('what was typed for an approval is there again %s, until it is answered', async (_case, what) => {
  session_services.kept_forms = kept_forms;
  onTestFinished(() => {
    session_services.kept_forms = undefined;
  });
  const told = () => connection.notifications.snack_queue.map(({ text }) => text).join();
  const store = new MemoryStore();
  connection = await sign_in(store);
  const { id, screen } = await approval();
  kept_forms(connection).go_on();
  const other = sales().find(sale => sale.id !== id && sale.company === 1)!;
  if (what === 'leaves') {
    await screen.do_search({ current_search: [['id', '=', other.id]] });
    await until(() => !screen.current_modals.length, 'the dialog to close');
  }
  await restart(store);
  await until(() => told().includes('Not saved yet'), 'the message');
  if (what === 'asks anew') {
    // Gives the same step another token, both in the table of steps and in the waits that point to
    // it. The app then cannot find the typed text by the token and has to go by the sale.
    const { steps, waits } = server.world.workflows as Json;
    const [[token, step]] = steps;
    steps.delete(token);
    steps.set('another', { ...step, token: 'another' });
    for (const wait of waits.values()) if (wait.token === token) wait.token = 'another';
  }
  const form = await step_form(await open_sale(id));
  await until(() => shown(form).get_value('reason') === 'A good customer', 'the typed reason');

  // A colleague answers.
  const { number } = sales().find(sale => sale.id === id)!;
  // The colleague has another device, which doesn't know what was typed here.
  session_services.kept_forms = undefined;
  const colleague = await sign_in(store);
  const theirs = await step_form(
    await open_view(colleague, 21, { current_search: [['id', '=', id]] }, {}, new ScreenGroup(colleague)),
  );
  shown(theirs).set_value('reason', 'Paid');
  await ((theirs.workflow as Json).buttons[0].custom_action as Json).execute([]);
  expect(state_of(id)).toBe('confirmed');
  // Back to the first user's device before the restart, because the restart writes and reads the
  // kept forms.
  session_services.kept_forms = kept_forms;
  await restart(store);
  await until(() => told().includes(`${number}: This step has been answered or closed.`), 'the message');
  await restart(store);
  // The message about the answered step appears once, after the first restart. The kept text must
  // be gone by then, or it would be told at each start.
  expect(told()).toBe('');
});

/** A list with sales that wait for their approval. */
async function checked_at_once(count: number) {
  const drafts = sales()
    .filter(({ state, company }) => state === 'draft' && company === 1)
    .slice(0, count);
  // Several of the sales may have the same party, so the limit is set high enough for all of them
  // together.
  for (const { party } of drafts) server.world.db.get('party', party)!.credit_limit = 1_000_000_000;
  const ids = drafts.map(({ id }) => id);
  const list = await open_view<SpreadsheetScreen>(connection, 20, { current_search: [['id', 'in', ids]] });
  await list.run_actions_workflow(1, list.data.records, { as_set: true });
  // The spy is set after the steps have begun and before they end, so it counts the questions of
  // these steps. Each step is expected to ask once; `all_asked` waits for exactly that number.
  const asks = vi.spyOn(list, 'open_human_input');
  server.world.workflows.settle();
  const all_asked = () => until(() => asks.mock.calls.length === count, 'all steps to be asked');
  const sale_of = (form: Screen) => {
    // The form itself has no field for its sale. The name in its heading begins with the sale's
    // number, and that is how the helper finds the row on the server.
    const name = (form.fullscreen_context || {}).rec_name;
    return drafts.find(({ number }) => name?.startsWith(number))!;
  };
  const answer = async (form: Screen) => {
    shown(form).set_value('reason', `For ${sale_of(form).number}`);
    await (form.workflow as Json).buttons[0].custom_action.execute([]);
  };
  return { drafts, list, sale_of, answer, all_asked };
}
test('several steps of one list ask one after the other, each with the name of its sale', async () => {
  const { drafts, list, sale_of, answer, all_asked } = await checked_at_once(3);
  const first = await step_form(list);
  shown(first).set_value('reason', 'Being typed');
  await all_asked();
  // While the user is being asked, the list must not reload: it would return to its first page.
  const some_time = async (polls = asked('/waits/status')) =>
    until(() => asked('/waits/status') > polls + 5, 'the steps to be looked at');
  // The first wait lets reads that belong to the opening of the form come to an end. The count is
  // taken after it, and in the second wait, of more than five further polls, no read may be added.
  await some_time();
  const read = asked('/data/get');
  await some_time();
  expect(asked('/data/get')).toBe(read);
  expect([list.current_modals, shown(first).get_value('reason')]).toEqual([[first], 'Being typed']);
  // A colleague answers a step whose form has not opened yet.
  const [second, third] = drafts.filter(sale => sale !== sale_of(first));
  const { pending_token } = server.world.workflows.step_of(second!)!;
  server.world.workflows.submit(pending_token, 1, { reason: 'For a colleague' });
  await answer(first);
  // The answered step has lost its turn, so the next form is that of the third sale. Its form must
  // be skipped quietly and without a cancel.
  const last = await step_form(list);
  expect([sale_of(last), asked('/cancel')]).toEqual([third, 0]);
  remove_screen(last);
  await until(() => asked('/cancel'));
  await settled(list);
  // Closing the last form by hand cancels that one step and no other, which makes one cancel in
  // the whole test.
  expect([list.current_modals, asked('/cancel'), third!.reason ?? '']).toEqual([[], 1, '']);
});

test('the message about an answered approval names its sale, as the next approval opens below it', async () => {
  const { list, sale_of, answer, all_asked } = await checked_at_once(2);
  const first = await step_form(list);
  await all_asked();
  const { number } = sale_of(first);
  const { pending_token } = server.world.workflows.step_of(sale_of(first))!;
  server.world.workflows.submit(pending_token, 1, { reason: 'For a colleague' });
  await answer(first);
  const texts = connection.notifications.snack_queue.map(({ text }) => text);
  // The next form opens in the same moment as the message appears. Without the number, the user
  // would take the message for the sale that they now see.
  expect(texts.filter(text => text.includes('answered'))).toEqual([
    `${number}: This step has been answered or closed.`,
  ]);
});

test('steps that end while the user types ask in the first pause, even if the connection breaks off then', async () => {
  const typing = user_types();
  const { list, all_asked } = await checked_at_once(2);
  await all_asked();
  await quiet(server);
  expect(list.current_modals).toEqual([]);
  // The fault stays until the end of the test, so the form can open only if its definition was
  // loaded while the user was still typing.
  server.world.faults.add({ path: '/view/definition', drop: 'before' });
  runInAction(() => typing.set(false));
  await until(() => list.current_modals.length, 'the first form');
});

test('a step of a dialog that the user closes just after typing does not hold up the next one', async () => {
  const typing = user_types();
  const list = await open_view(connection, 20);
  const dialog = (await list._modal_action(21).execute([list.data.records[0]!])) as Screen;
  const [first, second] = sales().map(sale => server.world.workflows.ask_why(sale) as Json);
  // Neither call is awaited, because both wait for the same pause in typing. The one of the dialog
  // comes first in the queue.
  void dialog.open_human_input(first, [], true);
  void list.open_human_input(second, [], true);
  await quiet(server);
  // The first question loses its screen while it waits. It has to give up its turn, or the list's
  // question behind it would never come up.
  remove_screen(dialog);
  runInAction(() => typing.set(false));
  await until(() => list.current_modals.length, 'the form of the next step');
});

test('the form of a step moves from the list to the record that the user opens, with what was typed', async () => {
  const { list, sale_of, answer, all_asked } = await checked_at_once(2);
  const first = await step_form(list);
  await all_asked();
  shown(first).set_value('reason', 'Half');
  const screen = await open_sale(sale_of(first).id);
  await until(() => screen.current_modals.length, 'the form over the record');
  // The same form object has moved from the list to the record. A new one would have lost the
  // half-typed reason.
  expect([screen.current_modals[0], shown(first).get_value('reason')]).toEqual([first, 'Half']);
  await answer(first);
  await until(() => !shown(screen)._readonly, 'the record to be free');
  // The next one is about another sale, so it waits for the list.
  await quiet(server);
  expect([screen.current_modals, list.current_modals, asked('/cancel')]).toEqual([[], [], 0]);
  list.group.set_active_screen(list);
  expect(sale_of(await step_form(list))).not.toBe(sale_of(first));
});

test('an approval still asks if the user goes on twice while its form loads', async () => {
  const screen = await open_sale(draft());
  await press(screen, 'confirm');
  // Two holds one after the other stop the opening at two points: while the definition loads and
  // while the step is looked up. The user changes the screen at each of them, so both places must
  // cope with a screen that is no longer in sight.
  const view = server.world.faults.hold('/view/definition');
  server.world.workflows.settle();
  await view.ready;
  const list = await open_view(connection, 10);
  const look = server.world.faults.hold('/workflow/human_input/*');
  view.release();
  await look.ready;
  await open_view(connection, 11);
  look.release();
  await quiet(server);
  list.group.set_active_screen(list);
  await step_form(list);
});

test('shows the outcome of a step that ended while the user was opening its record', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const row = list.data.records.find(record => record.get_value('state') === 'draft')!;
  server.world.db.get('party', row.get_value('party') as number)!.credit_limit = 1;
  await list.run_actions_workflow(1, [row]);
  const dispatch = connection.dispatch.bind(connection);
  vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) => {
    const answer = await dispatch(...request);
    // Ends the step only after the read by the form view. The list's reads leave it running, and
    // the form receives a record that is already out of date.
    if (request[1] === '/data/get' && (request[2] as Json).view_id === 21) server.world.workflows.settle();
    return answer;
  });
  const form = await open_sale(row.id as number);
  await until(() => shown(form).get_value('state') === 'draft', 'its outcome');
  expect(state_of(row.id as number)).toBe('draft');
});

test('the form of a step stays with the list when its record is open, but out of sight', async () => {
  const screen = await open_sale(draft());
  const { list, sale_of } = await checked_at_once(1);
  const form = await step_form(list);
  const step = server.world.workflows.step_of(sale_of(form)) as Json;
  // `false` tells the caller that the form did not open here. The first part confirms that both
  // screens are about the same sale, so being out of sight is the only reason.
  expect([shown(screen).id, await screen.open_human_input(step)]).toEqual([sale_of(form).id, false]);
  expect([screen.current_modals, list.current_modals]).toEqual([[], [form]]);
});

test.each([
  ['for a record', undefined],
  ['without records', []],
])('a server method can ask the user to fill in a form: %s', async (_case, records) => {
  const id = draft();
  const screen = await open_sale(id);
  const next_action = server.world.workflows.ask_why(server.world.db.get('sale', id)!);
  // The answer is replaced by one that asks for a form, so the test does not depend on what the
  // button itself does on the server.
  server.world.faults.add({ path: '/actions/classmethod', body: { next_action }, times: 1 });
  await screen.actions.find(({ name }) => name === 'apply_discount')!.execute(records);
  const opened = screen.current_modals.map(({ title, modal_attrs }) => [title, modal_attrs.interrupts]);
  // The question follows directly from the user's own press, so it does not count as an
  // interruption. The approval after a background check does.
  expect(opened).toEqual([['Cancel sale', false]]);
});

test('the user is told when only a newer version of the app can show the next step', async () => {
  const id = draft();
  const screen = await open_sale(id);
  const body = { next_action: { type: 'sign_on_glass' } };
  server.world.faults.add({ path: '/actions/classmethod', body, times: 1 });
  // Changed on the server after the form was read. The new comment can reach the screen only if
  // the record is read again, although the app can't carry out the next step.
  sales().find(sale => sale.id === id)!.comment = 'Ready to sign';
  const told = vi.spyOn(connection.notifications, 'addSnack');
  await screen.actions.find(({ name }) => name === 'apply_discount')!.execute();
  const message = expect.stringContaining('"sign_on_glass"');
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ message }));
  expect(shown(screen).get_value('comment')).toBe('Ready to sign');
});

test('an action on a line can ask the user after another screen was open', async () => {
  const [sale] = sales() as [Json];
  const screen = await open_sale(sale.id);
  const field = screen.get_field_by_name('lines') as Json;
  field.initialize(shown(screen));
  const lines = field.list_screen as SpreadsheetScreen;
  await settled(lines);
  await open_view(connection, 20);
  screen.group.set_active_screen(screen);
  const next_action = server.world.workflows.ask_why(sale);
  // The question is about a line, so it is opened on the list of lines inside the form. That inner
  // list is in sight again only because its form is, and the dialog belongs to the inner list.
  await lines.open_human_input(next_action as Json, lines.data.records.slice(0, 1));
  expect(lines.current_modals.map(({ title }) => title)).toEqual(['Cancel sale']);
});

test('the list under a dialog shows what a question in the dialog has changed', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20, { order: [['id', 'ASC']] });
  const id = list.data.records.find(row => row.get_value('state') === 'draft')!.id;
  const dialog = (await list._modal_action(21).execute([list.get_record_by_id(id)!])) as Json as Screen;
  const state = () => list.get_record_by_id(id)!.get_value('state');
  await settled(dialog);
  await dialog.do_search({ current_search: [['id', '=', id]] });
  await press(dialog, 'cancel');
  const [form] = dialog.current_modals;
  await until(() => form!.active_record);
  await settled(form!);
  shown(form!).set_value('reason', 'Too late');
  const [cancel] = form!.workflow ? form!.workflow.buttons : [];
  await (cancel!.custom_action as Json).execute([]);
  expect([state_of(id), shown(dialog).get_value('state')]).toEqual(['cancelled', 'cancelled']);
  // The dialog has changed a sale that the list below has as a row. No one presses anything in the
  // list, so it has to learn of the change from the dialog.
  await until(() => state() === 'cancelled', 'the list to show it');
});

test('a follow-up step opens before the steps of other records, in a new form', async () => {
  const { drafts, list, sale_of, answer, all_asked } = await checked_at_once(2);
  const first = await step_form(list);
  await all_asked();
  const [other] = drafts.filter(sale => sale !== sale_of(first));
  const next_action = server.world.workflows.ask_why(sale_of(first));
  server.world.faults.add({ path: '/workflow/human_input/*/submit', body: { next_action }, times: 1 });
  await answer(first);
  const [following, more] = list.current_modals;
  await settled(following!);
  // The follow-up is there as soon as the answer has been dealt with, without another poll. `more`
  // is empty, so the step of the other sale has not opened next to it.
  expect([following!.title, sale_of(following!), more]).toEqual(['Cancel sale', sale_of(first), undefined]);
  await answer(following!);
  expect([sale_of(await step_form(list)), asked('/cancel')]).toEqual([other, 0]);
});

test.each([
  ['the next step', false],
  ['the step after a background step', true],
])('%s can ask with the same token', async (_case, is_later) => {
  const { id, screen, form } = await approval();
  const { faults, workflows } = server.world;
  const next_action = workflows.step_of(server.world.db.get('sale', id)!);
  // Either the answer itself brings the next step, or it names a background step, whose end then
  // brings it. In both cases the token is the one that was just answered, so the app must not take
  // the new question for the old one.
  const answer = is_later ? { waiting: [{ id: 'later', record: { model: 'sale', id } }] } : { next_action };
  faults.add({ path: '/workflow/human_input/*/submit', body: answer, times: 1 });
  const ended = { waits: [{ id: 'later', state: 'settled', record: { model: 'sale', id }, next_action }] };
  if (is_later) faults.add({ path: '/workflow/waits/status', body: ended });
  await approve(form);
  const next = await step_form(screen);
  expect(next).not.toBe(form);
  shown(next).set_value('reason', 'Once more');
  await approve(next);
  expect([state_of(id), asked('/cancel')]).toEqual(['confirmed', 0]);
});

test.each(['still names its question', 'has forgotten it'])(
  'the app stops asking about an answered step, also if the server %s',
  async outcome => {
    const { screen, form } = await approval();
    const { workflows } = server.world;
    await until(() => screen._workflow_watched.size, 'the step to be followed');
    const before = workflows.status([...screen._workflow_watched]);
    // The server goes on reporting the step as it was before the answer, or no longer knows it.
    // Either way the answer itself has to end the polling, as the status never says that the step
    // has ended.
    vi.spyOn(workflows, 'status').mockReturnValue(outcome === 'has forgotten it' ? [] : before);
    await approve(form);
    await until(() => !screen._workflow_watched.size, 'the end');
  },
);

test('a step that runs on after the answer locks its sale until it ends', async () => {
  const { id, screen, form } = await approval();
  await until(() => screen._workflow_watched.size, 'the step to be followed');
  const step = { id: [...screen._workflow_watched][0]!, record: { model: 'sale', id }, state: 'running' };
  const status = vi.spyOn(server.world.workflows, 'status').mockReturnValue([step]);
  server.world.faults.add({ path: '/workflow/human_input/*/submit', body: { waiting: [step] }, times: 1 });
  await approve(form);
  const polls = asked('/waits/status');
  // The second condition ends the wait early if the app stops following the step. The test then
  // fails at the lock below, where the reason is plain, and not with a timeout.
  await until(() => asked('/waits/status') > polls + 3 || !screen._workflow_watched.size, 'some polls');
  expect(shown(screen)._readonly).toBe(true);
  sales().find(sale => sale.id === id)!.comment = 'Reserved';
  status.mockReturnValue([{ ...step, state: 'settled' }]);
  await until(() => shown(screen).get_value('comment') === 'Reserved', 'the outcome');
  expect(shown(screen)._readonly).toBe(false);
});

test.each([{ status: 400, error: 'Too late' }, { status: 500 }])(
  'keeps the form of a step open when the server refuses it with %o, and reloads the record',
  async fault => {
    const { id, screen, form } = await approval();
    server.world.faults.add({ path: '/workflow/human_input/*', ...fault, times: 1 });
    const dispatch = connection.dispatch.bind(connection);
    vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) => {
      // The sale changes at the moment of the submit, so the new comment can appear on the screen
      // only through a read that comes after the refusal.
      if (request[1].endsWith('/submit'))
        sales().find(sale => sale.id === id)!.comment = 'Approved by a colleague';
      return dispatch(...request);
    });
    const [approve] = form.workflow ? form.workflow.buttons : [];
    await (approve!.custom_action as Json).execute([]);
    expect([screen.current_modals, shown(form).get_value('reason')]).toEqual([[form], 'A good customer']);
    expect(snack_texts(connection).length).toBeGreaterThan(0);
    await until(() => shown(screen).get_value('comment') === 'Approved by a colleague');
    expect([form.processing, screen.processing, asked('/cancel')]).toEqual([false, false, 0]);
  },
);

test.each(['at once', 'with the next press'])(
  'a step whose submit got no answer closes %s, once the server confirms it',
  async when => {
    const { id, screen, form } = await approval();
    const approve = () => (form.workflow as Json).buttons[0].custom_action.execute([]);
    const path = '/workflow/human_input/*';
    // The submit is carried out, but its answer is lost, so the app can't know whether it counted.
    // In the case 'at once' it can look up the step, finds it answered and closes the form.
    server.world.faults.add({ path, method: 'POST', drop: 'after', times: 1 });
    if (when !== 'at once') {
      for (const fault of [{ status: 500 }, { drop: 'before' as const }]) {
        // As long as the look-up fails too, the outcome is unknown and the form has to stay with
        // its text. The loop tries this with a server error and with a lost connection.
        server.world.faults.add({ path, method: 'GET', ...fault });
        await approve();
        expect([screen.current_modals, shown(form).get_value('reason')]).toEqual([[form], 'A good customer']);
        server.world.faults.clear();
        // In the second round the new submit does not arrive either, so the app again depends on
        // the look-up alone.
        if ('status' in fault) server.world.faults.add({ path, method: 'POST', drop: 'before', times: 1 });
      }
    }
    await approve();
    expect([screen.current_modals, state_of(id), shown(screen).get_value('state')]).toEqual([
      [],
      'confirmed',
      'confirmed',
    ]);
    // It was the user's own first press that counted. Telling them that the step was answered
    // already would sound as if someone else had done it.
    expect(snack_texts(connection).join()).not.toContain('answered already');
    expect([form.processing, screen.processing, asked('/cancel')]).toEqual([false, false, 0]);
  },
);

test('closing the form of a step whose submit got no answer shows the outcome', async () => {
  const { screen, form } = await approval();
  const path = '/workflow/human_input/*';
  server.world.faults.add({ path, method: 'POST', drop: 'after', times: 1 });
  // The look-up keeps failing, so the form can't close by itself. When the user closes it, the app
  // must read the sale, because the lost submit has confirmed it.
  server.world.faults.add({ path, method: 'GET', status: 500 });
  await (form.workflow as Json).buttons[0].custom_action.execute([]);
  expect(screen.current_modals).toEqual([form]);
  remove_screen(form);
  await until(() => shown(screen).get_value('state') === 'confirmed', 'the new state');
});

test('the form of a step that a colleague has answered closes with the next press', async () => {
  const { id, screen, form } = await approval();
  const step = server.world.workflows.step_of(sales().find(sale => sale.id === id)!)!;
  server.world.workflows.submit(step.pending_token, 1, { reason: 'For a colleague' });
  await (form.workflow as Json).buttons[0].custom_action.execute([]);
  expect([screen.current_modals, shown(screen).get_value('reason'), asked('/cancel')]).toEqual([
    [],
    'For a colleague',
    0,
  ]);
});

test('an empty answer leaves the form of a step open', async () => {
  const { screen, form } = await approval();
  server.world.faults.add({ path: '/workflow/human_input/*', body: null, times: 1 });
  const [approve] = form.workflow ? form.workflow.buttons : [];
  await (approve!.custom_action as Json).execute([]);
  expect([screen.current_modals, shown(form).get_value('reason')]).toEqual([[form], 'A good customer']);
  expect(snack_texts(connection).join()).toContain("Can't reach the server");
});

test('a failed step tells why, and keeps what was typed while it ran', async () => {
  const id = draft(false);
  const screen = await open_sale(id);
  await press(screen, 'confirm');
  shown(screen).set_value('comment', 'Typed while it ran');
  server.world.workflows.settle();
  await until(() => snack_texts(connection).some(text => text.startsWith('Credit check failed: ')));
  // The reason stays available after the message has disappeared.
  expect(failed_step(screen, id)).toMatch(/^Credit check failed: .+ above the credit limit/);
  // The reload after the failure brings the server's values, but the comment is still unsaved. It
  // has to stay on the screen and stay marked as changed, or the next save would leave it out.
  expect([shown(screen).get_value('comment'), shown(screen)._changed]).toEqual([
    'Typed while it ran',
    { comment: true },
  ]);
  expect(shown(screen)._readonly).toBe(false);
});

test('when a step fails for one of several records in a list, the message names it', async () => {
  const chosen = sales()
    .filter(({ state }) => state === 'draft')
    .slice(0, 2);
  // The limits are set on the parties, so the two drafts need different ones. With the same party,
  // the second limit would replace the first and both checks would fail.
  const [passes, fails] = chosen.map(({ party }) => server.world.db.get('party', party)!);
  passes!.credit_limit = 1_000_000;
  fails!.credit_limit = 1;
  const ids = chosen.map(({ id }) => id);
  const list = await open_view<SpreadsheetScreen>(connection, 20, { current_search: [['id', 'in', ids]] });
  await list.run_actions_workflow(1, list.data.records, { as_set: true });
  server.world.workflows.settle();
  const texts = () => connection.notifications.snack_queue.map(({ text }) => text);
  const told = () => texts().filter(text => text.includes('Credit check failed: '));
  await until(() => told().length, 'the failure');
  expect(told()).toEqual([expect.stringContaining(`${chosen[1]!.number}`)]);
});

test.each([
  ['a failed step', undefined],
  ['a refusal', { path: '/workflow/*', status: 400, error: 'Not today' }],
  ['a lost answer', { path: '/workflow/*', drop: 'after' as const }],
])('%s is told with the name of its sale, as the form may show another one', async (_case, fault) => {
  const [first, next] = [draft(false), sales().find(({ state }) => state === 'done')!];
  const screen = await open_sale(first);
  const { number } = sales().find(({ id }) => id === first)!;
  if (fault) server.world.faults.add(fault);
  // Not awaited, because the user moves on to another sale while the request is under way. By the
  // time the message comes, the form no longer shows the sale that it is about.
  const confirming = press(screen, 'confirm');
  await until(() => asked('/run_transition/confirm'), 'the request');
  await screen.do_search({ current_search: [['id', '=', next.id]] });
  await confirming;
  server.world.workflows.settle();
  const errors = () => connection.notifications.snack_queue.filter(({ level }) => level === 'error');
  await until(() => errors().length, 'the message');
  expect([shown(screen).id, errors().map(({ text }) => text)]).toEqual([
    next.id,
    [expect.stringContaining(number)],
  ]);
});

test('the message after a transition names its sale', async () => {
  const sale = sales().find(({ state }) => state === 'confirmed')!;
  const screen = await open_sale(sale.id);
  const navigate = vi.fn();
  screen.navigate = navigate;
  await press(screen, 'deliver');
  const closing = navigate.mock.calls.find(([page]) => page === '/checkout')!;
  expect(closing[1].message).toMatch(new RegExp(`${sale.number}.*On its way`));
});

test('the failure of a step is not told to the next user', async () => {
  // The failed step belongs to a sale that the list does not contain. The app has to ask the
  // server for its name, and that request is the gap in which the user signs out.
  const [listed, other] = sales() as [Json, Json];
  const search = { current_search: [['id', '=', listed.id]] };
  const list = await open_view<SpreadsheetScreen>(connection, 20, search as Json);
  const search_read = server.world.faults.hold('/data/sale/search_read');
  const telling = on_settled(list, { id: 1, failed: true, record: { model: 'sale', id: other.id } } as Json);
  await search_read.ready;
  connection.logout();
  search_read.release();
  await telling;
  expect(snack_texts(connection)).toEqual([]);
});

test('a transition that a colleague has done already does not run, and the record shows why', async () => {
  const id = draft();
  const screen = await open_sale(id);
  // The form still shows a draft and offers 'confirm'. The press has to notice that the sale has
  // moved on, mark the state as the reason and leave no wait behind.
  sales().find(sale => sale.id === id)!.state = 'confirmed';
  await press(screen, 'confirm');
  expect(shown(screen)._errors).toEqual({ state_: 'changed by someone else' });
  expect([state_of(id), screen.processing, screen.workflow_waits]).toEqual(['confirmed', false, {}]);
});

test('a workflow on a list locks the rows until it ends, even after a reload', async () => {
  const id = draft();
  const list = await open_view<SpreadsheetScreen>(connection, 20, { current_search: [['id', '=', id]] });
  list.data.records[0]!.set_value('priority', 'low');
  await list.run_actions_workflow(1, list.data.records, { as_set: true });
  // The edit is still there, and still unsaved.
  const [row] = list.data.records;
  expect([row!.get_value('priority'), row!._changed]).toEqual(['low', { priority: true }]);
  expect(sales().find(sale => sale.id === id)!.priority).not.toBe('low');
  const locked = () => list.data.records.map(({ _readonly }) => _readonly);
  expect(locked()).toEqual([true]);
  // A search replaces the rows of the list. The lock must come from the steps that the list
  // follows, because a flag on the old rows would be gone.
  await list.do_search(list.search_state);
  expect(locked()).toEqual([true]);
  server.world.workflows.settle();
  await until(() => !Object.keys(list.workflow_waits).length);
});

test.each([
  ['', false],
  [', even if the server is out of order at first', true],
])('after a restart, the app finds the steps that are still running%s', async (_case, is_away) => {
  const id = draft();
  await press(await open_sale(id), 'confirm');
  // This screen would go on asking about steps, and use up the fault.
  connection.logout();
  if (is_away) server.world.faults.add({ path: '/workflow/waits/status', status: 503 });
  const again = await open_view<FormScreen>(await sign_in(), 21, {
    current_search: [['id', '=', id]],
  });
  if (is_away) {
    await until(() => asked('/waits/status') > 1, 'the questions in vain');
    server.world.faults.clear();
    // This request is answered, unlike the ones before. The app takes it as the sign that the
    // server is back and asks about the steps again.
    await again.connection.dispatch('GET', '/notifications');
  }
  await until(() => shown(again)._readonly, 'the lock');
  expect([again.workflow_waits_for(id).length, shown(again)._readonly]).toEqual([1, true]);
});

test('after a restart, the user who has started a step is asked over a list', async () => {
  const store = new MemoryStore();
  connection = await sign_in(store);
  const id = draft();
  await press(await open_sale(id), 'confirm');
  connection.logout(true);
  // Uses the store of the first session. It lets the app know that this user has started the step,
  // which is what makes it ask over a list. A colleague who only has the list open is not asked.
  const list = await open_view(await sign_in(store), 20, { current_search: [['id', '=', id]] });
  await until(() => list._workflow_watched.size, 'the step to be followed');
  server.world.workflows.settle();
  await until(() => list.current_modals.length, 'the approval');
});

test('a sale that waits for its approval is not locked when a colleague opens or saves it', async () => {
  const id = draft();
  await press(await open_sale(id), 'confirm');
  server.world.workflows.settle();
  const colleague = await sign_in();
  const theirs = await open_view<FormScreen>(
    colleague,
    21,
    { current_search: [['id', '=', id]] },
    {},
    new ScreenGroup(colleague),
  );
  const locked: boolean[] = [];
  const stop = autorun(() => {
    // Notes the lock at each change for as long as the step is known. A lock that came and went
    // between two looks of the test would be found here as well.
    if (theirs.workflow_waits_for(id).length) locked.push(theirs.is_record_locked(id));
  });
  onTestFinished(stop);
  await until(() => locked.length, 'the step');
  shown(theirs).set_value('comment', 'By a colleague');
  await theirs.default_save_action!.execute([shown(theirs)]);
  await quiet(server);
  expect([...new Set(locked)]).toEqual([false]);
});

test('shows the outcome of a step that ended while the server was out of order', async () => {
  const id = draft(false);
  await press(await open_sale(id), 'confirm');
  connection.logout();
  server.world.faults.add({ path: '/workflow/waits/status', status: 503 });
  connection = await sign_in();
  const before = asked('/waits/status');
  const screen = await open_sale(id);
  await until(() => asked('/waits/status') > before, 'the question in vain');
  expect(shown(screen).get_value('state')).toBe('checking');
  // The step ends while questions about it still fail, so the form goes on showing 'checking'.
  // After the fault is cleared, the app must not only stop following the step but also read the
  // record.
  server.world.workflows.settle();
  server.world.faults.clear();
  await connection.dispatch('GET', '/notifications');
  await until(() => shown(screen).get_value('state') === 'draft', 'the outcome');
});

test('a list keeps its page and its selection when it asks again about running steps', async () => {
  server.world.faults.add({ path: '/workflow/waits/status', status: 503 });
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  await list.data.nextPage();
  await settled(list);
  const [row] = list.data.records;
  list.set_selected_record([row!]);
  server.world.faults.clear();
  const before = asked('/waits/status');
  // An answered request after the failures makes the app ask about the steps again. That must stay
  // a question about steps; reading the list anew would take the user back to page 1 without the
  // selection.
  await connection.dispatch('GET', '/notifications');
  await until(() => asked('/waits/status') > before, 'the question again');
  await quiet(server);
  expect([list.data.current_page, list.selected_records.map(({ id }) => id)]).toEqual([2, [row!.id]]);
});

test('a poll without an answer does not hold up the steps that begin meanwhile', async () => {
  // The first and the last draft, so that the list has two different sales. The second one starts
  // its step while the question about the first is stuck.
  const ids = [draft(), sales().findLast(({ state, company }) => state === 'draft' && company === 1)!.id];
  const list = await open_view<SpreadsheetScreen>(connection, 20, { current_search: [['id', 'in', ids]] });
  await quiet(server);
  const [first, second] = list.data.records as [Record, Record];
  // Shortens one more delay for this test, from 20,000 to 500. The entry is removed afterwards, so
  // other tests keep the full length.
  delays.set(20_000, 500);
  onTestFinished(() => void delays.delete(20_000));
  await list.run_actions_workflow(1, first);
  await quiet(server);
  const lost = server.world.faults.hold('/workflow/waits/status', 'request');
  onTestFinished(lost.release);
  await lost.ready;
  await list.run_actions_workflow(1, second);
  server.world.workflows.settle();
  await until(() => !list.workflow_waits_for(second.id as number).length, 'the outcome');
});

test('a list asks about the steps of all its sales together, and is read once if they end together', async () => {
  const { db, faults, workflows } = server.world;
  const checked = sales()
    .filter(({ state, company }) => state === 'draft' && company === 1)
    .slice(0, 4);
  for (const sale of checked) {
    db.get('party', sale.party)!.credit_limit = 1;
    // Starts the checks on the server without a press, so the list has to find all four steps by
    // itself when it opens.
    workflows.check(sale);
  }
  const ids = checked.map(({ id }) => id);
  const list = await open_view(connection, 20, { current_search: [['id', 'in', ids]] });
  await until(() => list._workflow_watched.size === ids.length, 'the list to follow the steps');
  const question = faults.hold('/workflow/waits/status');
  await question.ready;
  await quiet(server);
  const questions = asked('/waits/status');
  // The first question is still without an answer. Several rounds pass in which a second one could
  // be sent, but the list must wait and not pile up questions.
  for (let count = 0; count < 5; count++) await quiet(server);
  expect(asked('/waits/status')).toBe(questions);

  const read = vi.spyOn(list, 'reload_workflow_result');
  workflows.settle();
  question.release();
  await until(() => !list._workflow_watched.size, 'the end of the steps');
  await quiet(server);
  // The four steps end together and are reported in one answer. One read covers them all, while a
  // reload for each step would make four.
  expect(read).toHaveBeenCalledTimes(1);
});

test('stops asking about steps when the user signs out', async () => {
  const screen = await open_sale(draft());
  await press(screen, 'confirm');
  await until(() => asked('/waits/status'));
  connection.logout();
  await quiet(server);
  // Counted after everything has come to rest, because a question may still have been under way at
  // the moment of signing out.
  const before = asked('/waits/status');
  // Longer than the pause between two questions.
  await new Promise(resolve => setTimeout(resolve, 120));
  await quiet(server);
  expect(asked('/waits/status')).toBe(before);
});

test.each([
  ['the step ends after the next sign-in', 'running'],
  ['the step ends while nobody is signed in', 'settled'],
  ['the step has ended, and its form waits for the comment', 'asked'],
])(
  'a step asks after the session ended during a comment, and the comment stays: %s',
  async (_case, stage) => {
    const note = new NoteCaptureHandler();
    // Builds the frame around the screens anew with the current connection, but with the same
    // note. That is how the comment outlives the end of the session.
    const host = () => new ScreenGroup(connection, false, false, {}, false, false, note);
    /** Longer than the pause between two questions about the step. */
    const some_time = async () => {
      await new Promise(resolve => setTimeout(resolve, 150));
      await quiet(server);
    };
    // An open comment counts as an open window, so a step has to wait with its form until the
    // comment is closed.
    session_services.is_window_open = () => note.active;
    onTestFinished(() => {
      session_services.is_window_open = undefined;
    });
    host();
    const id = draft();
    const screen = await open_sale(id);
    await press(screen, 'confirm');
    note.open(screen.get_field_by_name('comment')!, shown(screen));
    note.text = 'Calls back';
    if (stage === 'asked') {
      const asks = vi.spyOn(screen, 'open_human_input');
      server.world.workflows.settle();
      await until(() => asks.mock.calls.length, 'the step to wait');
    }

    connection.logout(true);
    const before = server.world.requests.length;
    // The host closes the comment when the session ends.
    note.close();
    await some_time();
    if (stage === 'settled') server.world.workflows.settle();
    // Nobody is signed in during this time, so requests for a step or its form could only fail.
    // The app has to keep the question for later without trying.
    const vain = server.world.requests
      .slice(before)
      .filter(({ path }) => /human_input|definition/.test(path));
    expect(vain).toEqual([]);
    // The screens need their frame before the sign-in, so that the steps that are taken up again
    // find a place to open.
    host();
    await connection.login({ email: 'ana@example.com', password: 'demo' });
    server.world.workflows.settle();
    await some_time();
    // The comment is back with its text, and the step has ended, but the comment keeps its form
    // away. The form opens only after the comment is closed.
    expect([note.text, screen.current_modals]).toEqual(['Calls back', []]);
    note.close();
    const form = await step_form(screen);
    shown(form).set_value('reason', 'A good customer');
    await (form.workflow as Json).buttons[0].custom_action.execute([]);
    expect(state_of(id)).toBe('confirmed');
    await until(() => !shown(screen)._readonly, 'the record to be free');
  },
);

test('a workflow action saves a new record before it runs', async () => {
  const { party } = sales().find(({ id }) => id === draft())!;
  const form = await open_view<FormScreen>(connection, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  shown(form).set_value('party', party);
  const count = sales().length;
  // The form is new, so there is no record on the server that the workflow could run on. The
  // action has to save first. The count then goes up by one, and the new sale is in the state
  // 'checking'.
  await new Action({ type: 'workflow', workflow: 1 }, form).execute();
  expect([sales().length, sales().at(-1)!.state]).toEqual([count + 1, 'checking']);
});

test('after a lost answer, the pressed transition runs once the user has recognised the record', async () => {
  const form = await open_view<FormScreen>(connection, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  shown(form).set_value('party', sales().find(({ id }) => id === draft())!.party);
  const count = sales().length;
  const done = vi.fn();
  form.set_actions_map({ on_workflow_transition: done });
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  // The first press saves the sale, but the answer is lost. The second must not simply save again,
  // because that would make a second sale. It asks the user whether the record that the server has
  // is theirs.
  for (const _try of [1, 2]) await press(form, 'confirm');
  server.world.db.insert('sale.line', { sale: sales().at(-1)!.id, product: 1, quantity: 1, price: 1 });
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === "Yes, that's it")!.callback!();
  await until(() => done.mock.calls.length, 'the transition');
  // One more sale and not two, although the button was pressed twice. The transition that was
  // asked for runs after the user's answer, without a third press.
  expect([sales().length, sales().at(-1)!.state]).toEqual([count + 1, 'checking']);
});

test('the list to which the user has gone back shows what a background step of the form has changed', async () => {
  const sale = server.world.db.get('sale', draft(false))!;
  // This list has no workflow, so it doesn't follow the steps itself.
  const list = await open_view<SpreadsheetScreen>(connection, 27);
  const date = () => list.get_record_by_id(sale.id)!.get_value('date');
  const form = await open_sale(sale.id);
  await form.run_actions_workflow(1, form.active_record as Record);
  list.group.set_active_screen(list);
  // Lets the list make up for what it missed while it was out of sight. The date is changed only
  // after that, so a later reload has to be caused by the end of the step.
  list.catch_up();
  await quiet(server);
  sale.date = '2026-03-09';
  // Makes sure that the list still has the old date. Without this check, the wait below could be
  // fulfilled from the start and prove nothing.
  expect(date()).not.toBe(sale.date);
  server.world.workflows.settle();
  await until(() => date() === sale.date, 'the new date');
});
