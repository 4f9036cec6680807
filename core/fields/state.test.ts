/*
 * Checks how a field's definition, its rules, its section and the values of the record together
 * decide whether it is hidden, read-only or required, and what follows from that: which empty
 * fields block a save, which style wins, how full a section is and which field has the focus. The
 * tests build a small screen with sketch and no server, then query the field and record objects.
 * In the tables with rules the record's "kind" is "a", so a rule that compares it with "a" holds
 * and one that compares it with "x" fails.
 */
import { computed } from 'mobx';
import { expect, test, vi } from 'vitest';
import { mark_copy } from '../offline/copies/unread';
import type { Divider } from './containers';
import { label_field } from './field/labels';
import { sketch } from './testing';

type Json = any;

/**
 * Builds the JSON text of a PYSON equality: is('kind', 'a') compares the value of "kind", or an
 * empty text if there is none, with "a".
 */
const is = (name: string, value: Json) =>
  JSON.stringify({ __class__: 'Equal', s1: { __class__: 'Eval', v: name, d: '' }, s2: value });
/**
 * The same comparison in the older format: legacy('readonly', 'a') gives
 * {"readonly":[["{kind}","=","a"]]}.
 */
const legacy = (state: string, value: Json) => JSON.stringify({ [state]: [['{kind}', '=', value]] });

// The last column names the one flag that must be on, or is empty when none may be. A rule that
// fails, such as is('kind', 'x'), still matters: it can switch off what the definition or a
// read-only section sets, but not what a formula or look-up implies.
test.each<[case_: string, definition: Json, values: Json, flags: string]>([
  ['no rules', {}, {}, ''],
  ['hidden', { visible: false }, {}, 'invisible'],
  [
    'read-only on a read-only record',
    { readonly_if: is('kind', 'x') },
    { record_status: { _readonly: true } },
    'readonly',
  ],
  ['an expression overrides the definition', { readonly: true, readonly_if: is('kind', 'x') }, {}, ''],
  ['required by an expression', { required_if: is('kind', 'a') }, {}, 'required'],
  [
    'hidden by an expression',
    { invisible_if: is('kind', 'a'), pyson_invisible_expr: is('kind', 'x') },
    {},
    'invisible',
  ],
  ['an invalid expression is ignored', { required: true, required_if: '{"__class__": ' }, {}, 'required'],
  ['hidden by a rule in the older format', { states: legacy('invisible', 'a') }, {}, 'invisible'],
  ['read-only by a rule in the older format', { states: legacy('readonly', 'a') }, {}, 'readonly'],
  ['in a folded section', { parent_widget: 'folded' }, {}, 'invisible'],
  ['in a section without an arrow to unfold it', { parent_widget: 'without an arrow' }, {}, ''],
  [
    'a formula, despite a rule that makes it editable',
    { type: 'formula', readonly_if: is('kind', 'x') },
    {},
    'readonly',
  ],
  [
    'a look-up, despite a rule that makes it editable',
    { type: 'lookup', states: legacy('readonly', 'x') },
    {},
    'readonly',
  ],
  ['in a read-only section', { parent_widget: 'locked' }, {}, 'readonly'],
  [
    'in a read-only section, with a rule of its own',
    { parent_widget: 'locked', readonly_if: is('kind', 'x') },
    {},
    '',
  ],
  [
    'in a read-only section, with an older rule of its own',
    { parent_widget: 'locked', states: legacy('readonly', 'x') },
    {},
    '',
  ],
  ['a field that names itself as its section', { parent_widget: 'it' }, {}, ''],
  [
    'not listed as visible by the record',
    {},
    { record_context: '{"visible_fields": ["kind"]}' },
    'invisible',
  ],
  [
    'in a folded section, though the record lists it as visible',
    { parent_widget: 'folded' },
    { record_context: '{"visible_fields": ["it"]}' },
    'invisible',
  ],
  ['listed as read-only by the record', {}, { record_context: '{"readonly_fields": ["it"]}' }, 'readonly'],
  ['hidden by its settings for phones', { mobile_settings: { visible: false } }, {}, 'invisible'],
])('the state of a field, whose separate label is hidden with it: %s', (_case, definition, values, flags) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { record, field } = sketch(
    [
      { name: 'kind', type: 'char' },
      { id: 'folded', name: 'folded', type: 'divider', collapsible: true, default_collapsed: true },
      { id: 'without an arrow', name: 'without an arrow', type: 'divider', default_collapsed: true },
      { id: 'locked', name: 'locked', type: 'group', readonly: true },
      { id: 'it', name: 'it', type: 'char', ...definition },
    ],
    { kind: 'a', ...values },
    { current_breakpoint: 'mobile' },
  );
  const state = field('it').get_state_attrs(record);
  // The names of the flags that are on are compared as a list, so a second, unexpected flag also
  // fails the test.
  expect(Object.entries(state).flatMap(([flag, on]) => (on ? [flag] : []))).toEqual(flags ? [flags] : []);
  expect(label_field(field('it')).is_visible(record)).toBe(!state.invisible);
});

// The last column is the expected result on a read-only screen. The rule in each row fails for
// kind "a", so on an editable screen the field must stay available.
test.each([
  ['locks a field', { readonly_if: is('kind', 'x') }, true],
  ['locks a field with an older rule', { states: legacy('readonly', 'x') }, true],
  ['leaves a button', { type: 'button', readonly_if: is('kind', 'x') }, false],
])('a read-only screen %s that a rule makes available', (_case, definition, locks) => {
  const definitions = [
    { name: 'kind', type: 'char' },
    { name: 'it', type: 'char', ...definition },
  ];
  const is_locked = (readonly: boolean) => {
    const { record, field } = sketch(definitions, { kind: 'a' }, { readonly });
    return field('it').is_readonly(record);
  };
  expect([is_locked(true), is_locked(false)]).toEqual([locks, false]);
});

test('a required field blocks the save even if it was never drawn', () => {
  const { record, field, snacks } = sketch([
    { name: 'kind', type: 'char' },
    { name: 'it', type: 'char', required_if: is('kind', 'a') },
    { name: 'not in the view', type: 'char', required_if: is('kind', 'a'), visible: false },
  ]);
  // "kind" is still empty, so the rule does not require "it" yet.
  expect(record.validate()).toBe(true);
  field('kind').set_value('a', record);
  expect(record.validate()).toBe(false);
  // "not in the view" is required and empty as well, but it is hidden, so the message names only
  // "it".
  expect(snacks).toEqual(['Please complete the required fields. it']);
  field('it').set_value('x', record);
  expect(record.validate()).toBe(true);
});

// Each row makes "it" required and leaves it empty. A folded section still counts, since users can
// unfold it, whereas a hidden or read-only field must not stop a save that users have no way to
// complete.
test.each<[case_: string, definition: Json, is_asked_for: boolean, values?: Json]>([
  ['a plain field', {}, true],
  ['in a folded section', { parent_widget: 'folded' }, true],
  ['hidden', { visible: false }, false],
  ['hidden, though a rule would show it', { visible: false, invisible_if: is('kind', 'x') }, false],
  ['hidden on phones', { mobile_settings: { visible: false } }, false],
  ['hidden by a rule', { invisible_if: is('kind', 'a') }, false],
  ['hidden by an older rule', { states: legacy('invisible', 'a') }, false],
  ['in a hidden section', { parent_widget: 'hidden' }, false],
  ['not listed as visible by the record', {}, false, { record_context: '{"visible_fields": ["kind"]}' }],
  ['read-only', { readonly: true }, false],
  ['read-only by a rule', { readonly_if: is('kind', 'a') }, false],
  ['computed by the server', { type: 'formula' }, false],
  ['a section', { type: 'group' }, false],
  ['a list that takes no new rows', { type: 'one2many' }, false],
  ['a list', { type: 'one2many', display_view: { id: 8 }, display_form_view: { id: 9 } }, true],
  ['a type that the app can only display', { type: 'time' }, false],
])(
  'an empty required field blocks the save only if users can fill it in: %s',
  (_, definition, is_asked_for, values) => {
    // can_edit refuses only the type "time", which makes it the type without an editor in these
    // cases.
    const { record } = sketch(
      [
        { name: 'kind', type: 'char' },
        { id: 'folded', name: 'folded', type: 'group', collapsible: true, default_collapsed: true },
        { id: 'hidden', name: 'hidden', type: 'group', visible: false },
        { name: 'it', type: 'char', required: true, ...definition },
      ],
      { kind: 'a', ...values },
      {
        current_breakpoint: 'mobile',
        group: { widgets_registry: { can_edit: (type: string) => type !== 'time' } },
      },
    );
    expect(record.validate()).toBe(!is_asked_for);
  },
);

test('while offline, a new record can be saved without defaults that only the server can compute', () => {
  const { record, screen } = sketch(
    [
      { name: 'code', type: 'char', required: true, default_value: '{next_code}' },
      { name: 'name', type: 'char', required: true },
      { name: 'trip', type: 'many2one', required: true, default_value: '{_parent_record.id}' },
    ],
    { id: -1 },
  );
  // A function, so that the list is computed again after the connection changes.
  const missing = () => record.required_fields.map(({ name }) => name);
  expect(missing()).toEqual(['code', 'name', 'trip']);
  // Turns on offline mode with a local model named "thing", the model of the sketched screen. Only
  // "code" is excused then: the default of "trip" refers to the parent record, and "name" has no
  // default at all.
  Object.assign(screen.connection, { offline_mode: true, db_handler: { pool: { models: { thing: {} } } } });
  expect(missing()).toEqual(['name', 'trip']);
});

test('a condition on a file checks whether there is one, before and after the field is drawn', () => {
  const { record, field } = sketch(
    [
      { name: 'file', type: 'binary' },
      { name: 'it', type: 'char', readonly_if: is('file', null) },
      { name: 'old', type: 'char', states: '{"readonly": [["{file}", "=", null]]}' },
    ],
    { file: null },
  );
  // Both rules ask whether the file is null, one in PYSON and one in the older format.
  const states = () => ['it', 'old'].map(name => field(name).get_state_attrs(record).readonly);
  expect(states()).toEqual([true, true]);
  // Reading the text does what drawing the field would do; the conditions must give the same
  // result afterwards.
  field('file').get_string_value(record);
  expect(states()).toEqual([true, true]);
});

test("a field's own style and the record's style for it override the predefined one", () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const predefined_style = { color: 'red', fontWeight: 'bold' };
  // Styles merge property by property: "plain" takes blue from its own style but keeps the bold
  // weight. "bad" has unreadable JSON, which is ignored, so its predefined style stays.
  const { record, field } = sketch(
    [
      { name: 'plain', type: 'char', predefined_style, style: '{"color": "blue"}' },
      { name: 'bad', type: 'char', predefined_style, style: '{color' },
      { name: 'row', type: 'char', predefined_style },
    ],
    { _styles: { row: { color: 'green' } } },
  );
  expect(field('plain').get_style(record)).toEqual({ color: 'blue', fontWeight: 'bold' });
  expect(field('bad').get_style(record)).toEqual(predefined_style);
  expect(field('row').get_style(record)).toEqual({ color: 'green', fontWeight: 'bold' });
});

test('a section shows which share of its fields is filled in, also in inner sections but not of hidden fields', () => {
  const { record, screen, field } = sketch(
    [
      { id: 'outer', name: 'outer', type: 'divider', description: 'Of {a} {b}', completion_percentage: true },
      { id: 'inner', name: 'inner', type: 'divider', parent_widget: 'outer', collapsible: true },
      { name: 'a', type: 'char', parent_widget: 'outer' },
      { name: 'b', type: 'char', parent_widget: 'inner' },
      { name: 'c', type: 'integer', parent_widget: 'inner' },
      {
        name: 'd',
        type: 'char',
        parent_widget: 'inner',
        invisible_if: '{"__class__":"Eval","v":"a","d":""}',
      },
    ],
    { a: 'Ana' },
  );
  // These members refer to the fields and the record, so they can be set only once sketch has
  // created both.
  Object.assign(screen, { visible_fields: screen.fields, active_record: record });
  const outer = field<Divider>('outer');
  // "a", "b" and "c" count and only "a" is filled in: 1 of 3 is 33 %. "d" is left out because its
  // rule hides it as long as "a" has a value.
  expect(computed(() => outer.completion_percentage).get()).toBe('  ( 33 % )');
  // Without a network, the device may not know the value of "c".
  record.note_source(mark_copy({}, new Set(['a', 'b'])));
  expect(outer.completion_percentage).toBe('');
  expect(outer.get_content(record)).toBe('Of Ana ');
  // "outer" is not collapsible, so it stays open, while the collapsible "inner" inside it ends up
  // folded.
  outer.set_collapsed(true);
  outer.collapse(record);
  expect([outer.collapsed, field<Divider>('inner').collapsed]).toEqual([false, true]);
});

// The second layout offers just an empty set_focused_element, so the focus must leave "a" without
// help from the layout.
test.each([
  ['without a layout', undefined],
  ['in a filter bar, whose fields the layout lacks', { set_focused_element() {} }],
])('only one field of a screen has the focus: %s', (_case, view_layout) => {
  const definitions = [
    { name: 'a', type: 'char' },
    { name: 'b', type: 'char' },
  ];
  const { field, screen } = sketch(definitions, {}, { view_layout });
  field('a').set_focus(true);
  field('b').set_focus(true);
  expect(screen.fields.map(({ focused }) => focused)).toEqual([false, true]);
});
