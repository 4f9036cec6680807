/*
 * Runs design mode against a test server and checks both what the editor shows and what the server
 * has stored. Most tests follow one path: enter design mode, open a form, wait until it is filled,
 * set values, press save, then compare the screen with `server.world`. Injected faults make single
 * requests fail, to show that a form survives a failed save and that a repeated one stores nothing
 * twice. The server and connection are shared helpers, while `config` is renewed before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../expr/environment';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../screens/testing';
import type { ViewDefinition } from '../screens/types';
import { add_screen } from '../session/open-screens/add-screen';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { signed_in, snack_texts } from '../session/testing';
import type { BoardScreen } from '../views/board/board';
import { inputs_for } from './contract-field';
import type { EditorConfig } from './editor-config';
import type { ScreenEditor } from './screen-editor';
import { design, filled, in_browser } from './testing';

type Json = any;

with_server('rita@example.com');
let config: EditorConfig;
beforeEach(async () => {
  config = await in_browser();
});
// Tests switch the environment themselves, so it is put back to native whatever the test left
// behind.
afterEach(() => declare_environment('native'));

const [sale_list, sale_form, board] = [20, 21, 70];
const view = (id: number) => server.world.designs.view(id)!;
/**
 * Runs the form's save action on its active record. The result tells whether the save succeeded:
 * the tests expect false after a fault and true otherwise.
 */
const press = async (form: Screen) => form.default_save_action!.execute([form.active_record as Json]);
const is_open = (form: Screen) => [...form.group.screens.values()].includes(form);
/**
 * In the first three cases the client learns of a failure or gets no answer from an unreached
 * server. The last one differs: the server has already stored the record, but the client can't
 * know, so a plain second save would create a duplicate.
 */
const faults = [
  ['refused', { status: 400, error: 'Not now' }],
  ['refused with status 200', { body: { error: 'Not now' } }],
  ['lost on its way to the server', { drop: 'before' as const }],
  ['done, but its answer is lost', { drop: 'after' as const }],
] as const;

/**
 * Opens the view in a second user's session, which shows what the server stored and not what the
 * first editor holds in memory. It leaves the environment on native, so a test that continues in
 * design mode must declare "web" again.
 */
async function as_seen_by_luis(id: number): Promise<Screen> {
  declare_environment('native');
  const screen = await open_view(await signed_in(server.url, 'luis@example.com'), id);
  await settled(screen);
  return screen;
}

test.each(faults)(
  'a second attempt creates no duplicate filter if the first save is %s',
  async (_case, fault) => {
    const { screen, editor } = await design(sale_list, []);
    // Destructuring takes the number of filters now, before the save. A reference to the list
    // would grow along with it.
    const [{ fields }, { length }] = [screen, view(sale_list).definition.default_filters];
    const number = fields.find(({ name }) => name === 'number')!;
    const form = editor.openFilterScreen()!;
    const record = await filled(form);
    const input = form.get_field_by_name('filter_field')!;
    const chosen = { id: number.id, type: 'char', rec_name: 'Number' };
    input.set_value(chosen, record);
    // Setting the value doesn't stand in for the user's input here, so the test also calls the
    // change handler before it reads the operators on offer for a char field.
    input.custom_on_change({ value: chosen, record });
    const operators = (form.get_field_by_name('filter_operator') as Json).selection_options;
    expect(operators.map(({ value }: Json) => value)).toContain('ilike');
    record.set_values({ filter_operator: 'ilike', description: 'Sale no.' });

    // The fault is added only after the form is filled and works once, so it hits the first save
    // and spares the second.
    server.world.faults.add({ path: '*/filter/save', times: 1, ...fault });
    expect([await press(form), is_open(form)]).toEqual([false, true]);
    // Two presses at the same moment must both report success and still add one filter: the count
    // below is `length + 1`, not `length + 2`.
    expect(await Promise.all([press(form), press(form)])).toEqual([true, true]);
    await settled(screen);
    expect([is_open(form), view(sale_list).definition.default_filters.length]).toEqual([false, length + 1]);
    const rows = (await as_seen_by_luis(sale_list)).filters;
    expect(rows && rows.active_filters.map(({ description }) => description)).toContain('Sale no.');
  },
);

test('the form of a filter closes if the filter can not be read', async () => {
  const { screen } = await design(sale_list, []);
  // Only the first read fails. The same row must then open a working form the second time, so the
  // failed form may not linger among the modal children.
  server.world.faults.add({ path: '*/filter/get', status: 500, times: 1 });
  const [row] = (screen.filters as Json).active_filters;
  row.edit_filter();
  const [form] = screen.modal_childs.screens.values() as Json;
  await until(() => !is_open(form));
  expect(snack_texts(connection)).toHaveLength(1);
  row.edit_filter();
  const [again] = screen.modal_childs.screens.values() as Json;
  expect((await filled(again)).get_value('description')).toBe(row.description);
});

test('saving a filter keeps unsaved changes to fields', async () => {
  const { screen, editor } = await design(sale_list, []);
  const name = screen.get_field_by_name('number')!;
  const { field_screen } = editor.openFieldScreen({ field_id: name.id }) as Json;
  (await filled(field_screen)).set_value('description', 'No.');
  const form = editor.openFilterScreen(201)!;
  (await filled(form)).set_value('description', 'Whose');
  expect(await press(form)).toBe(true);
  await screen.running_setup;
  // `includes` compares by identity: the field must be the same object as before the filter was
  // saved. Were the fields rebuilt with the filters, the new description and the one pending
  // change would be lost.
  expect([name.description, screen.fields.includes(name), editor.has_pending_changes()]).toEqual([
    'No.',
    true,
    1,
  ]);
});

test.each(faults)(
  'a second attempt creates no duplicate action if the first save is %s; then it can be deleted',
  async (_case, fault) => {
    const { editor } = await design(sale_form);
    editor.openActionsScreen();
    await until(() => config.left_toolbar === 'actions');
    // A function, because the toolbar's arguments are read afresh at each use. A panel kept in a
    // variable could show the cards from before a save.
    const panel = (): Json => config.left_toolbar_args;
    const cards = () => panel().actions.map(({ description }: Json) => description);
    const { action_screen, action_record_id } = panel().on_new();
    // An action that isn't saved yet has the id -1, which also becomes part of its screen's id.
    expect([action_record_id, action_screen.id]).toEqual([-1, 'contract_action_-1_-2']);
    (await filled(action_screen)).set_values({ name: 'print_it', description: 'Print <it>', type: 'report' });
    server.world.faults.add({ path: '*/action/save', times: 1, ...fault });
    expect(await press(action_screen)).toBe(false);
    expect([await press(action_screen), is_open(action_screen)]).toEqual([true, false]);
    expect(cards().filter((text: string) => text === 'Print <it>')).toHaveLength(1);
    const theirs = await as_seen_by_luis(sale_form);
    expect(theirs.actions.map(({ name }) => name)).toContain('print_it');
    // Reading the view as the other user switched to native, and deleting goes on in the first
    // user's web session.
    declare_environment('web');

    panel().on_delete(panel().actions.at(-1));
    const dialog = connection.notifications.dialog_queue.at(-1) as Json;
    // The description contains markup characters. The dialog's message must escape them, whereas
    // the cards keep the text as typed.
    expect(dialog.message).toBe('Delete “Print &lt;it&gt;” ? This cannot be undone.');
    // The last action of the dialog is the one that confirms. Nothing is deleted before its
    // callback runs.
    dialog.actions.at(-1).callback();
    await until(() => !cards().includes('Print <it>'));
  },
);

test('board widgets, view settings and smart filters can be saved', async () => {
  const definition = (await connection.ensureRouteDefinition(board)) as ViewDefinition;
  const screen = add_screen(new ScreenGroup(connection, true), definition, {}) as BoardScreen;
  // The widgets load after the screen is added, and design mode is entered only once they are
  // there.
  await until(() => screen.widgets_loaded);
  const editor = screen.editor as ScreenEditor;
  editor.toogle_design_mode();
  const form = editor.openBoardWidgetScreen()!;
  (await filled(form)).set_values({ name: 'Hello', type: 'text', text: 'Good morning' });
  expect(await press(form)).toBe(true);
  await until(() => screen.widgets.some(({ name }) => name === 'Hello'));
  // The screen was checked above; this looks at the server, where the widget must exist exactly
  // once.
  expect(view(board).widgets.filter(({ name }) => name === 'Hello')).toHaveLength(1);

  const { screen: list, editor: list_editor } = await design(sale_list, []);
  const settings = list_editor.openViewScreen()!;
  (await filled(settings)).set_value('title', 'All sales');
  await press(settings);
  await until(() => list.title === 'All sales');
  list_editor.openSmartFilterScreen();
  const popup = [...list.modal_childs.screens.values()].at(-1)!;
  (await filled(popup)).set_values({ name: 'Mine', domain: "[['id','>',1]]" });
  await press(popup);
  await until(() => list.smart_filters.some(({ name }) => name === 'Mine'));
});

// Calls the screen's own delete methods directly, which delete at once instead of queueing a
// dialog. Deleting the smart filter that is the active tab must also reset `active_tab_domain` to
// false, or the screen would keep filtering by something that no longer exists.
test('a host deletes filters without a question', async () => {
  const { screen } = await design<Json>(sale_list, []);
  const [smart, ...others] = screen.smart_filters;
  screen.active_tab_domain = smart;
  await screen._delete_smart_filter([smart.id]);
  expect([screen.smart_filters, screen.active_tab_domain]).toEqual([others, false]);
  const filters = () => view(sale_list).definition.default_filters as Json[];
  const [{ filter_id }, ...rest] = filters();
  await screen._delete_filter([filter_id]);
  expect(filters()).toEqual(rest);
  expect(snack_texts(connection)).toEqual(['Smart Filter Deleted', 'Filter Deleted']);
});

test('column widths are saved after the fields, and reordered smart filters keep their order after a reload', async () => {
  const { screen, editor } = await design<Json>(sale_list, []);
  // The width is given in pixels with the total: 300 of 1000 is stored as "30%", as the last check
  // shows.
  screen.set_columns_changed({ 1: 300 }, 1000);
  const [first, second] = screen.smart_filters.map(({ id }: Json) => id);
  screen.swap_smart_filters(0, 1);
  screen.queue_smart_filter_order();
  // The new order is only queued at this point. Reinitialising reads the view again, and the
  // queued order must win over the one the server still has.
  await screen.reinitialize();
  await screen.running_setup;
  expect(screen.smart_filters.slice(0, 2).map(({ id }: Json) => id)).toEqual([second, first]);
  const { field_screen } = editor.openFieldScreen({
    field_id: screen.get_field_by_name('number').id,
  }) as Json;
  (await filled(field_screen)).set_value('description', 'No.');
  // Empties the request log, so that the paths below come from `save_pending_changes` alone.
  server.world.requests.length = 0;
  await editor.save_pending_changes();
  const paths = server.world.requests
    .filter(({ method, path }) => method === 'POST' && path.startsWith('/view_handler'))
    .map(({ path }) => path.split('/').at(-1));
  // The order matters here: the fields are saved first, then the column widths, then the order of
  // the smart filters.
  expect(paths).toEqual(['new_save', 'update_view_fields', 'reorder']);
  expect(
    view(sale_list)
      .definition.smart_filters.slice(0, 2)
      .map(({ id }: Json) => id),
  ).toEqual([second, first]);
  expect(view(sale_list).fields.find(({ name }) => name === 'number')!.width).toBe('30%');
});

test('design mode starts at the breakpoint of the view, with a button for each form that the server sent', async () => {
  const screen = await open_view(connection, sale_list, [], { master_breakpoint: 'mobile' } as Json);
  const editor = screen.editor as ScreenEditor;
  editor.toogle_design_mode();
  expect([
    editor.selected_breakpoint,
    (editor.selected_breakpoint_style as Json).maxWidth,
    config.left_toolbar,
  ]).toEqual(['mobile', 600, 'fields']);
  expect(editor.left_edition_buttons.map(({ name }) => name)).toEqual(['Add Filter', '+ Add Smart Filter']);
  expect([editor.edition_options.map(({ id }) => id), editor.available_view_edition_wizards.length]).toEqual([
    ['edit_view', 'edit_actions'],
    1,
  ]);
  // The second call leaves design mode, which clears both the breakpoint style and the toolbar.
  editor.toogle_design_mode();
  expect([editor.selected_breakpoint_style, config.left_toolbar]).toEqual([false, false]);
  // Each call gives the next lower number, so several new fields in one editor get different ids.
  expect([1, 2, 3].map(() => editor.getNextFieldId())).toEqual([-1, -2, -3]);
});

test('entering design mode loads the configuration again if an earlier load failed', async () => {
  connection.cache.clear();
  // This fault has no `times`, so it would keep failing until `clear` is called below. The cache
  // is emptied first, so that the contract has to be requested.
  server.world.faults.add({ path: '*/field_contract', drop: true });
  connection.setEditorConfig();
  config = connection.editor_config as EditorConfig;
  await expect(config.initialize()).rejects.toThrow();
  expect([config.initialized, config.field_contract_enabled]).toEqual([false, false]);
  server.world.faults.clear();
  await design(sale_list, []);
  await until(() => config.initialized);
  expect([config.get_filter_operators_for('boolean'), config.get_filter_operators_for('char')]).toEqual([
    ['='],
    null,
  ]);
});

test('design mode of a computed view opens the Computed View Editor', async () => {
  const screen = await open_view(connection, sale_list, [], { data_origin: 'computed' });
  const editor = screen.editor as ScreenEditor;
  // No route leads to the editor yet, so the user gets one message and design mode stays off.
  expect([editor.toogle_design_mode(), editor.design_mode, snack_texts(connection).length]).toEqual([
    false,
    false,
    1,
  ]);
  // Two things are needed to navigate: a route of this type, and a router entry with the same id
  // that supplies the path. The query has the form name, "=", operator, ";", value, so for view 20
  // it reads `id==;20&`.
  connection.routes = [...connection.routes, { id: 308, type: 'computed_view_editor' }];
  const navigate = vi.fn();
  connection.setRouter({ routes: [{ id: 308, path: '/computed' }], navigate } as Json);
  expect([editor.toogle_design_mode(), navigate.mock.calls]).toEqual([
    false,
    [[`/computed?id==;${sale_list}&`]],
  ]);
});

test.each([
  ['standard', ['name', 'db_field']],
  ['computed', ['name']],
  ['custom_table', ['name', 'track_changes', 'default_method']],
])(
  'the form of a field has the inputs that apply to a view with data origin "%s"',
  (data_origin, expected) => {
    const names = ['name', 'db_field', 'track_changes', 'default_method', 'hidden'];
    const form_view = { fields: names.map(name => ({ name })) } as Json;
    // The subtype "email" hides the last input, so "hidden" is missing from all three results. The
    // other differences come from the data origin.
    const type = { key: 'char', form_view, subtypes: [{ key: 'email', hides: ['hidden'] }] };
    const inputs = inputs_for(type, { data_origin, model: 'party' } as Json, 'email', false);
    expect(inputs.map(({ name }) => name)).toEqual(expected);
    expect(inputs[0]!.readonly).toBe(true);
  },
);
