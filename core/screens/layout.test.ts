/*
 * Checks how `ScreenLayout` arranges elements, moves the focus and saves. Tests of the arrangement
 * alone use a bare object from `host` as the owner, while those that depend on real fields,
 * sections or notebooks open a view through the shared test connection. Several tests build on the
 * same `stored` layout, which works because the constructor copies what it is given.
 */
import { expect, test } from 'vitest';
import type { Record } from '../records/record/record';
import { active, sale_form } from '../records/record/testing';
import { ScreenLayout } from './layout';
import type { Screen } from './screen/screen';
import { connection, open_view, server, until, with_server } from './testing';
import type { LayoutItem, Layouts } from './types';

type Json = any;

with_server();

const item = (i: string, x: number, y: number, w: number): LayoutItem => ({ i, x, y, w, h: 1 });
/**
 * Both field lists are the same array, so a field pushed to one is also in the other. There is no
 * editor, so the breakpoint comes from the host and changes only set the layout's own flag.
 */
const host = (names: string[], more: Json = {}): Json => {
  const fields = names.map(original_name => ({ original_name, focusable: true, set_focus() {} }));
  return { visible_fields: fields, currently_visible_fields: fields, current_breakpoint: 'default', ...more };
};
/**
 * The list order differs from the grid order on purpose: `b` stands left of `a` in the same row,
 * so reading by position gives b, a, c.
 */
const stored = { layouts: { default: [item('a', 6, 0, 6), item('b', 0, 0, 6), item('c', 0, 1, 12)] } };
const cols = { default: 12, mobile: 2 };

test('a breakpoint without its own layout inherits the default one in a single column', () => {
  const layout = new ScreenLayout(host(['a', 'b', 'c']), { ...stored, cols });
  expect(layout.complete_layout_breakpoints().inherited_breakpoints).toEqual(['mobile']);
  expect(layout.layouts['mobile']).toEqual([item('b', 0, 0, 2), item('a', 0, 1, 2), item('c', 0, 2, 2)]);
  // Completing adds `mobile` to the layout's own copy, not to the shared constant.
  expect(Object.keys(stored.layouts)).toEqual(['default']);
});

test('the grid gets only visible elements, and the focus moves in their order', () => {
  // No layout exists for this breakpoint, so the default one is drawn.
  const screen = host(['a', 'b'], { current_breakpoint: 'mobile_landscape' });
  screen.currently_visible_fields[0].collapsed = true;
  const layout = new ScreenLayout(screen, { ...stored, cols });
  // `c` is missing because the host has no such field. A collapsed element stays in the list.
  // Items are sorted by row only, so `a` and `b`, both in row 0, keep their stored order, while
  // the focus below also goes by column.
  expect(layout.current_layout.layouts['default']!.map(({ i }) => i)).toEqual(['a', 'b']);
  expect(new ScreenLayout(host(['a', 'b', 'c']), { ...stored, cols }).ordered_element_names).toEqual([
    'b',
    'a',
    'c',
  ]);
});

// Each case gives the layouts, the current breakpoint, the expected names and whether the field
// sits in a section. In the first, the empty phone layout is ignored and the default one applies,
// so `b` stays out and `needed` is appended. In the second no list is left, so all fields are
// listed in order.
test.each<[string, Layouts, string, string[], boolean?]>([
  ['an empty layout for phones', { default: [item('a', 0, 0, 12)], mobile: [] }, 'mobile', ['a', 'needed']],
  ['an empty layout', { default: [] }, 'default', ['a', 'b', 'needed']],
  ['a layout without the field', { default: [item('b', 0, 0, 12)] }, 'default', ['b', 'needed']],
  [
    'a layout without the section of the field',
    { default: [item('b', 0, 0, 12)] },
    'default',
    ['b', 'section'],
    true,
  ],
])(
  'draws a required field even if the layout has no place for it: %s',
  (_case, layouts, current_breakpoint, names, in_section) => {
    const needed = { original_name: 'needed', awaits_value: () => true };
    const section = { original_name: 'section', sub_screen: { visible_fields: [needed] } };
    // The record may be empty but must be there, since required fields are added only when there
    // is an active record.
    const screen = host(['a', 'b'], { current_breakpoint, active_record: {} });
    screen.visible_fields.push(in_section ? section : needed);
    const { current_layout } = new ScreenLayout(screen, { layouts, cols });
    const items: LayoutItem[] = (current_layout.layouts[current_breakpoint] ??
      current_layout.layouts['default'])!;
    expect(items.map(({ i }) => i)).toEqual(names);
    // No two items may share a row. With `b` in row 0, the added field goes to row 1.
    expect(new Set(items.map(({ y }) => y)).size).toBe(items.length);
  },
);

test('a layout can leave out a required field that has a value, but the field stays while the user types', async () => {
  const form = await open_view<Screen>(connection, 41, { current_search: [['id', '=', 1]] });
  form.set_view_layout(new ScreenLayout(form, { layouts: { default: [item('due', 0, 0, 12)] }, cols }));
  const names = () => form.view_layout!.current_layout.layouts['default']!.map(({ i }) => i);
  const title = form.get_field_by_name('title')!;
  const record = form.active_record as Record;
  expect(names()).toEqual(['due']);
  // Emptying the title brings the field back. It must still be there after the first letter, or it
  // would vanish under the user's hands.
  for (const text of ['', 'N', 'New']) {
    title.set_value(text, record);
    expect(names()).toEqual(['due', 'title']);
  }
});

test('a layout can leave out a required field with a default, until the server refuses the value', async () => {
  const form = await open_view<Screen>(connection, sale_form, { current_search: [] });
  form.set_view_layout(new ScreenLayout(form, { layouts: { default: [item('comment', 0, 0, 12)] }, cols }));
  // Until the default arrives, the date has no value and would be drawn as well.
  await until(() => active(form).get_value('date'), 'the defaults');
  const names = () => form.view_layout!.current_layout.layouts['default']!.map(({ i }) => i);
  expect(names()).toEqual(['comment', 'party']);
  active(form).set_errors({ date: 'This month is closed' });
  // Added fields follow the order of the form's fields, not the order in which they came to need a
  // place, so `date` comes before `party`.
  expect(names()).toEqual(['comment', 'date', 'party']);
});

test.each([
  ['default', 12],
  ['mobile', 2],
])('a layout without a number of columns uses the default: %s', (current_breakpoint, count) => {
  // `stored` has no `cols` here, so the numbers come from `ui_defaults`.
  const layout = new ScreenLayout(host(['a'], { current_breakpoint }), stored);
  expect(layout.current_cols).toBe(count);
});

test('elements are added, renamed and removed at all breakpoints', () => {
  const layout = new ScreenLayout(host(['a']), {
    layouts: { default: [item('a', 0, 0, 6)], mobile: [] },
    cols,
  });
  // `default` already has `a` and keeps it at width 6. Only the empty `mobile` list gets a new
  // item, with the width of 12 that applies when no size is given, even though there are two
  // columns.
  layout.add_element('a');
  expect(layout.layouts['mobile']).toEqual([
    { i: 'a', x: 0, y: 9999, w: 12, h: 1, moved: false, static: false },
  ]);
  layout.replace_element('a', 'b');
  expect(
    Object.values(layout.layouts)
      .flat()
      .map(({ i }) => i),
  ).toEqual(['b', 'b']);
  // Without a second name the element is removed from both lists.
  layout.replace_element('b');
  expect(Object.values(layout.layouts).flat()).toEqual([]);
});

test('a section arranges its own fields on the columns of the form', async () => {
  const form = await open_view<Screen>(connection, 21, { current_search: [['id', '=', 1]] });
  const part = (form.get_field_by_name('delivery_details') as Json).sub_screen;
  const names = (layout: ScreenLayout) => layout.current_layout.layouts['default']!.map(({ i }) => i);
  expect(names(part.view_layout)).toEqual(['delivery', 'place']);
  expect(names(form.view_layout!)).toContain('delivery_details');
  expect(names(form.view_layout!)).not.toContain('delivery');
  // Set on the form only. The section takes its breakpoint and columns from there.
  form.set_current_breakpoint('mobile');
  expect([part.view_layout.current_cols, part.current_breakpoint]).toEqual([2, 'mobile']);

  // Without a stored layout, the fields are placed below each other.
  part.set_view_layout(undefined);
  // This is the order of the fields, the reverse of the stored one above, which shows that the
  // stored layout is no longer used.
  expect(names(part.view_layout)).toEqual(['place', 'delivery']);
});

test('the focus moves through a section to the next field, and only one field has it', async () => {
  const form = await open_view<Screen>(connection, 21, { current_search: [['id', '=', 1]] });
  // Collapsed sections are skipped by the focus, so they are opened first.
  for (const name of ['delivery_details', 'place'])
    (form.get_field_by_name(name) as Json).set_collapsed(false);
  // Lists every focused field, so a former one that kept the focus would show up as a second name.
  const focused = () => form.fields.filter(field => field.focused).map(({ name }) => name);
  form.get_field_by_name('delivery')!.set_focus(true);
  const steps = [1, 2, 3].map(() => {
    form.view_layout!.focus_next_element();
    return focused();
  });
  expect(steps.slice(0, 2)).toEqual([['contact'], ['address']]);
  expect(steps[2]).toHaveLength(1);
  expect(['contact', 'address', 'delivery']).not.toContain(steps[2]![0]);
});

test('a notebook shows the fields of the active page', async () => {
  const form = await open_view<Screen>(connection, 81, { current_search: [['id', '=', 1]] });
  const pages = form.get_field_by_name('pages') as Json;
  const shown = () => pages.sub_screen.get_visible_fields().map(({ name }: Json) => name);
  expect(shown()).toEqual(['note_one']);
  pages.set_active_page('second');
  expect(shown()).toEqual(['note_two']);
});

// `email` is on no page and is expected on both. `note_two` has a place on the first page at
// `default` only. That still counts as being on a page, so it isn't added at `mobile`. The third
// name list checks the return to the first page.
test.each<[string, (Layouts | undefined)[], string[]]>([
  [
    'pages with layouts',
    [
      {
        default: [item('note_one', 0, 0, 12), item('note_two', 0, 1, 12)],
        mobile: [item('note_one', 0, 0, 2)],
      },
      { default: [item('one', 0, 0, 12)] },
    ],
    ['note_one email', 'one email', 'note_one email'],
  ],
  ['pages without layouts', [undefined, undefined], Array(3).fill('one email note_one note_two')],
])('a field on no page of a notebook shows on all pages: %s', async (_case, layouts, shown) => {
  // The design has to be changed before the view is opened below.
  const { fields } = server.world.designs.edit(81);
  const named = (name: string) => fields.find(field => field.name === name)!;
  named('pages').pages = layouts.map((each, id) => ({ id: `${id}`, layout: each && { layouts: each } }));
  // Sharing the parent of `note_one` moves both fields into the notebook.
  for (const name of ['one', 'email']) named(name).parent_widget = named('note_one').parent_widget;
  const form = await open_view<Screen>(connection, 81, { current_search: [['id', '=', 1]] });
  form.set_current_breakpoint('mobile');
  const notebook = form.get_field_by_name('pages') as Json;
  const names = ['0', '1', '0'].map(page => {
    notebook.set_active_page(page);
    const { layouts } = notebook.sub_screen.view_layout.current_layout;
    // The second page has no `mobile` list, so its default one is read.
    return (layouts.mobile ?? layouts.default).map(({ i }: Json) => i).join(' ');
  });
  expect(names).toEqual(shown);
});

test('a layout that the server refuses still counts as changed', async () => {
  // One answer for each save, in this order: an error, a plain `false` and a success.
  const answers: Json[] = [{ error: 'retry' }, false, { main_layout: stored }];
  const snacks: string[] = [];
  const notifications = { addSnack: ({ message }: Json) => snacks.push(message) };
  const dispatch = async () => answers.shift();
  const layout = new ScreenLayout(host(['a'], { notifications, connection: { dispatch, notifications } }), {
    ...stored,
    cols,
  });
  // Marks the layout as changed, which the two refused saves must not undo.
  layout.set_allow_overlap(true);
  expect([await layout.save_view_layout(), await layout.save_view_layout()]).toEqual([false, false]);
  expect([layout.changed, snacks.includes('Vista Actualizada')]).toEqual([true, false]);
  // The elements are evaluated from left to right, so `changed` is read after the save has ended.
  expect([await layout.save_view_layout(), layout.changed]).toEqual([true, false]);
  expect(snacks).toContain('Vista Actualizada');
});
