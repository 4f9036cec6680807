/*
 * Runs agents against an in-memory test server and checks what they do to forms, lists, fields and
 * chat rooms. Each test starts with a fresh form on sale record 1, gets a manager from a screen or
 * a field, and then submits a prompt or runs a client action. Settings and faults on
 * `server.world` decide how long a run lasts and which request fails. Since runs go on in the
 * background, the tests poll with `until` before they read the screen, the database or the snacks.
 * Managers that a test takes are mostly disposed at its end.
 */
import { beforeEach, expect, test } from 'vitest';
import { extractFilters } from '../expr/common/urls';
import type { Domain } from '../expr/types';
import { has_changes } from '../records/record/edits';
import type { FormScreen } from '../screens/form';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, until, with_server } from '../screens/testing';
import { snack_texts } from '../session/testing';
import type { FieldAgentManager } from './field-manager';
import { fast_clock, texts } from './testing';
import { handleViewLinkAction } from './view-links';

with_server();

/**
 * The view that opens as a form on `sale`; the tests open the list as view 20.
 */
const sale_form = 21;
let form: FormScreen;
beforeEach(async () => {
  // Tests that must catch a run while it is still working raise this to 300.
  server.world.agents.pace = 20;
  // The search selects record 1, which is why the tests can pass 1 to `agent_working_on` and
  // `reload_after_agent`.
  form = await open_view<FormScreen>(connection, sale_form, { current_search: [['id', '=', 1]] });
});
const shown = () => form.active_record || undefined;
/**
 * Sets the value through the field, as an edit that is not saved yet.
 */
const type = (name: string, value: unknown) => form.get_field_by_name(name)!.set_value(value, shown()!);

/**
 * Replaces the manager's clock and waits for its session, so that a test can submit at once.
 */
async function agent_of(screen: Screen) {
  const manager = screen.get_agent_manager();
  manager.clock = fast_clock;
  await manager.session_ready;
  return manager;
}

test('edits are saved before an agent works on the record, and the form shows what it wrote', async () => {
  const manager = await agent_of(form);
  type('priority', 'urgent');
  // Not awaited here, because the lock has to be seen while the run is going on.
  const run = manager.submit('write a note');
  await until(() => form.agent_working_on(1));
  expect(shown()!._readonly).toBe(true);
  await run;
  await until(() => !manager.loading);
  await until(() => shown()?.get_value('comment') === 'Noted by the agent.');
  // 'urgent' was only typed, so finding it in the database next to the agent's comment shows that
  // the edit was saved and that the agent's write did not undo it.
  expect(server.world.db.get('sale', 1)).toMatchObject({
    priority: 'urgent',
    comment: 'Noted by the agent.',
  });
  expect([form.agent_working_on(1), shown()!._readonly, form.is_dirty]).toEqual([false, false, false]);

  // Edits that the user makes after the run survive a reload, too.
  const { model, id } = { model: 'sale', id: 1 };
  // 'low' stays unsaved while the stored comment changes behind the form's back. The reload has to
  // keep the typed value and tell the user about the record.
  type('priority', 'low');
  server.world.db.get(model, id)!.comment = 'Changed since';
  await form.reload_after_agent(1);
  expect(shown()!.get_value('priority')).toBe('low');
  expect(snack_texts(connection).at(-1)).toContain('The agent may have changed this record');
  manager.dispose();
});

test("a prompt is refused if the edits can't be saved, and closing the agent unlocks the record", async () => {
  const manager = await agent_of(form);
  type('priority', 'urgent');
  // The fault works once: it fails the save before the first prompt, and the second prompt gets
  // through.
  server.world.faults.add({ path: '/data/save', error: 'Not now', times: 1 });
  expect(await manager.submit('write a note')).toEqual({ refused: true });
  expect(texts(manager)).toHaveLength(1);
  server.world.agents.pace = 300;
  // `submit` resolves while the run is still working, so the record is locked on the next line and
  // `dispose` has a running turn to end.
  await manager.submit('a long task');
  expect(form.agent_working_on(1)).toBe(true);
  manager.dispose();
  expect(form.agent_working_on(1)).toBe(false);
});

test('a queued prompt stays part of the turn, but does not lock the record when it is opened again', async () => {
  const manager = await agent_of(form);
  const turns: boolean[] = [];
  // Records the turns in place of the form's own handling: true when a turn begins, false when it
  // ends.
  form.set_agent_turn = (_id, _manager, on) => turns.push(on);
  await manager.submit('now');
  server.world.agents.queue = 200;
  await manager.submit('hello');
  await until(() => !manager.loading);
  // One pair for each prompt. The queued prompt adds no extra end and start between its waiting
  // and its running.
  expect(turns).toEqual([true, false, true, false]);

  // A wait this long keeps the prompt queued while the manager is disposed and the session is
  // opened again.
  server.world.agents.queue = 1e6;
  await manager.submit('hello');
  manager.dispose();
  // Emptied in place, because the recorder above holds this same array. What is pushed from here
  // on comes from opening the session again.
  turns.length = 0;
  await manager.start_session();
  // The opened session counts as generating, but it has taken no turn, so the record stays free to
  // edit.
  expect([manager.generating, turns]).toEqual([true, []]);
  manager.dispose();
});

test('"Build" also ends plan mode', async () => {
  const manager = await agent_of(form);
  await manager.set_session_plan_mode(true);
  // In plan mode the run stops for a person's approval, which is the entry that is clicked below.
  await manager.submit('hello');
  await until(() => manager.awaiting_human);
  const approval = manager.entries.find(entry => entry.content_type === 'hitl_approval')!;
  const sent: string[] = [];
  const { dispatch } = connection;
  // Installed after the first prompt, so `sent[0]` is the run that the click starts. The arguments
  // are kept as text, so later changes to the object can't alter what was recorded.
  connection.dispatch = (method, path, args, ...rest) => {
    if (path.endsWith('/run')) sent.push(JSON.stringify(args));
    return dispatch.call(connection, method, path, args, ...rest);
  };
  await manager.on_entry_click({ ...approval, hitl_action: 'build' });
  // The click has to send the end of plan mode and the view that the user is looking at in one
  // request.
  expect(JSON.parse(sent[0]!).inputs).toMatchObject({ exit_plan_and_build: true, active_view: sale_form });
  manager.dispose();
});

test("an agent's filter is applied to the list once", async () => {
  const list = await open_view(connection, 20);
  list.agents_config = form.agents_config;
  const manager = await agent_of(list);
  await manager.submit('filter');
  await until(() => list.active_smart_filter && list.active_smart_filter.name === 'Urgent');
  // The filter can show up while the run is still going on, so the entry's status is read after
  // the run has ended.
  await until(() => !manager.loading);
  expect(manager.entries.find(entry => entry.content_type === 'user_action')!.status).toBe('done');
  manager.dispose();
});

test("an agent's links and filters leave the record of a form in place", async () => {
  const link = { target_view_id: sale_form, record_id: 2, view_link_action: 'apply_here' } as const;
  // The link opens record 2 in a screen of its own, which the call returns; `form` has to stay on
  // record 1.
  const opened = (await handleViewLinkAction({ connection, screen: form }, link)) as Screen;
  await until(() => opened.active_record && opened.active_record.id === 2);
  const manager = await agent_of(form);
  await manager.run_client_action({
    method_name: 'apply_smart_filter',
    args: { domain: "[['priority','=','urgent']]" },
  });
  // Searching again would show it if the agent's filter had become part of the form's own search.
  await form.do_search();
  expect(shown()!.id).toBe(1);
  manager.dispose();
});

test("an agent's filter or reload keeps what the user is typing", async () => {
  const list = await open_view(connection, 20);
  list.agents_config = form.agents_config;
  const manager = await agent_of(list);
  // A row that the agent's filter below does not match, so that it would leave the list if its
  // edit did not hold it there.
  const row = list.data.records.find(record => record.get_value('priority') !== 'urgent')!;
  list.get_field_by_name('priority')!.set_value('low', row);
  // Looked up by id each time, because a reload may put another object in the place of `row`.
  const typed = () => list.data.get_record_by_id(row.id);
  await manager.run_client_action({ method_name: 'reload_screen' });
  expect(typed() && has_changes(typed() as typeof row)).toBe(true);
  await manager.run_client_action({
    method_name: 'apply_smart_filter',
    args: { domain: "[['priority','=','urgent']]" },
  });
  // Exactly one row that isn't urgent may remain: the edited one, which stays although it does not
  // match the filter.
  await until(
    () => list.data.records.filter(record => record.get_value('priority') !== 'urgent').length === 1,
  );
  expect(typed() && (typed() as typeof row).get_value('priority')).toBe('low');
  manager.dispose();

  type('comment', 'Half a th');
  // The same rule for a form: a reload by its agent leaves a half-typed comment alone.
  const about = await agent_of(form);
  await about.run_client_action({ method_name: 'reload_screen' });
  expect(shown()!.get_value('comment')).toBe('Half a th');
  about.dispose();
});

// Both values are falsy, so a check for truth instead of presence would lose the proposal.
test.each([0, false])("a field's agent can propose %s", async value => {
  const manager = form.get_field_by_name('comment')!.get_agent_manager(shown()!) as FieldAgentManager;
  const body = { status: 'done', result: [{ field_value: value, result: 'Nothing' }] };
  // Answers the next run with this body, so the proposed value is exactly the one under test.
  server.world.faults.add({ path: '*/run', body, times: 1 });
  await manager.submit('now');
  expect(manager.editable_record.get_value('comment')).toBe(value);
  manager.dispose();
});

test("without a screen, a link opens the app's address with its filter, or tells that it can't", async () => {
  // The context has no screen, so links go to `linkOpener`, which collects the addresses here.
  const opened: string[] = [];
  connection.linkOpener = url => opened.push(url);
  const context = { connection };
  const domain: Domain = [['priority', '=', 'urgent']];
  const list = { target_view_id: 20, domain, view_link_action: 'open_modal' } as const;
  expect(await handleViewLinkAction(context, { ...list, url: '/Sales' })).toBe(true);
  // Without a `url` in the link, the address comes from the target view; the check below expects
  // it to equal the first one.
  expect(await handleViewLinkAction(context, list)).toBe(true);
  const [path, query] = opened[0]!.split('?');
  expect([opened[1], path]).toEqual([opened[0], '/Sales']);
  // Reading the query back gives the domain again, so the test does not depend on how the filter
  // is encoded.
  expect(extractFilters(new URLSearchParams(query))).toMatchObject({ custom_filter: domain });
  await handleViewLinkAction(context, { target_view_id: 20, record_id: 7, view_link_action: 'open_tab' });
  expect(opened[2]).toBe('/Sales?id==;7');
  // No view has this id, so the result is false and the user gets the one snack that is counted
  // below.
  expect(await handleViewLinkAction(context, { target_view_id: 9999, view_link_action: 'open_tab' })).toBe(
    false,
  );
  expect(snack_texts(connection)).toHaveLength(1);
});

test("a field's agent proposes a value, which the user applies", async () => {
  const field = form.get_field_by_name('comment')!;
  const manager = field.get_agent_manager(shown()!) as FieldAgentManager;
  await manager.submit('now');
  // The proposal stays in the manager until `apply_changes` copies it to the record.
  expect(shown()!.get_value('comment')).not.toBe('Proposed by the agent');
  manager.apply_changes();
  expect(shown()!.get_value('comment')).toBe('Proposed by the agent');
  manager.dispose();
});

test('records and views have rooms of their own, and a link opens one of them', async () => {
  // Both ways to ask for a record's room give the same object, while view 1 gets another room
  // although the number is the same.
  expect(form.get_chat_manager(1)).toBe(form.get_chat_room({ record_id: 1 }));
  expect(form.get_chat_room({ kind: 'view', view_id: 1 })).not.toBe(form.get_chat_manager(1));
  const about = form.get_chat_manager(3);
  await about.load_sessions();
  // Read before `dispose`; the deep link below has to find this session again by its uuid.
  const room = about.active_session_uuid!;
  about.dispose();
  await form.open_chat_deeplink({
    chat_session: room,
    chat_message: '12x',
    current_search: [['id', '=', '3']],
  });
  // The link's values are text: '3' selects record 3, and '12x' gives message 12.
  expect([form.chat_open, about.active_session_uuid, about.focus_message_id]).toEqual([true, room, 12]);
  about.dispose();
  expect(await form.open_record_chat()).toBe(true);
  form.return_to_record();
  expect([form.chat_open, form.knowledge_mode, form.chat_back_to_record]).toEqual([false, 'dossier', false]);
  expect(form.get_chat_scope()).toMatchObject({ kind: 'record', record_id: 1, record_name: 'S-0001' });
  // A text of nothing but spaces is not saved.
  expect(form.save_chat_message_to_timeline({ text: ' ' })).toBe(false);
});

test('a record with unread messages is marked until its room is opened', async () => {
  const list = await open_view(connection, 20);
  const marked = () => list.data.records.filter(record => record.chat_unread).map(({ id }) => id);
  // The marks arrive after the list has opened, so the test waits for the first one.
  await until(() => marked().length);
  expect(marked()).toEqual([3]);
  const about = list.get_chat_manager(3);
  // Loading the room's sessions is enough to clear the mark in the list; no message has to be
  // sent.
  await about.load_sessions();
  await until(() => !marked().length);
  about.dispose();
});

test("a record's agent takes one prompt at a time, and ends with its panel", async () => {
  server.world.agents.pace = 300;
  expect(await form.send_knowledge_record_agent('a long task')).toBe('sent');
  const agent = form.knowledge_record_agent!;
  expect(agent).toMatchObject({ record_id: 1, agent_name: 'Operations' });
  await until(() => agent.manager.loading);
  // The second prompt is turned away, not queued, and the panel's notice tells why.
  expect(await form.send_knowledge_record_agent('again')).toBe('busy');
  expect(form.knowledge_record_agent!.notice).toContain('still working');
  form.close_knowledge();
  // Closing the panel also ends its manager, even in the middle of a run; the missing event bus
  // shows it.
  expect([form.knowledge_record_agent, agent.manager.event_bus]).toEqual([null, undefined]);

  expect(await form.start_knowledge_agent('hello', { agent_key: 'nobody' })).toBe(false);
  // The list holds this one text, so the busy notice above did not appear as a snack as well.
  expect(snack_texts(connection)).toEqual(['The Documenter agent is not available.']);
  // The agent opens on top of this mode, remembers it in `back_mode`, and returns to it when it
  // ends.
  form.open_knowledge('docs');
  expect(await form.start_knowledge_agent('hello')).toBe(true);
  expect([form.knowledge_mode, form.knowledge_agent!.back_mode]).toEqual(['agent', 'docs']);
  form.end_knowledge_agent();
  expect([form.knowledge_mode, form.knowledge_agent]).toEqual(['docs', null]);
});

test("a failed read of a record's files is not shown as an empty list", async () => {
  server.world.faults.add({ path: '/attachment/list/*', status: 500, times: 1 });
  // The first read meets the fault and must reject; the second gets a real empty list. A caller
  // can thus tell the two apart.
  await expect(form.load_record_attachments()).rejects.toThrow();
  expect(await form.load_record_attachments()).toEqual([]);
});

test('"Watch" opens the session of a background step, even if the record has a panel for it', async () => {
  const opened: string[] = [];
  connection.linkOpener = url => opened.push(url);
  const { manager } = await form
    .send_knowledge_record_agent('hello')
    .then(() => form.knowledge_record_agent!);
  // The uuid is not there as soon as the prompt is sent, and the address below needs it.
  await until(() => manager.session_uuid);
  await form.open_workflow_session(manager.session_uuid!);
  expect(opened).toEqual([`/agent-sessions?open=${manager.session_uuid}`]);
});

test('a task for an agent does not start after another user has signed in', async () => {
  // Not awaited, so that the sign-out comes while the agent is still being started.
  const started = form.start_knowledge_agent('the task of the former person');
  connection.logout();
  // The old session must have ended before the next user signs in.
  await until(() => connection.status === false);
  await connection.login({ email: 'luis@example.com', password: 'demo' });
  expect([await started, form.knowledge_agent]).toEqual([false, null]);
  // The new user must not get a message about the former user's agent either.
  expect(snack_texts(connection).join()).not.toContain('Documenter');
});
