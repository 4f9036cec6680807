import { computed } from 'mobx';
import { expect, test, vi } from 'vitest';
import type { Divider } from './containers';
import { sketch } from './testing';

type Json = any;

const is = (name: string, value: Json) =>
  JSON.stringify({ __class__: 'Equal', s1: { __class__: 'Eval', v: name, d: '' }, s2: value });
const legacy = (state: string, value: Json) => JSON.stringify({ [state]: [['{kind}', '=', value]] });

test.each<[case_: string, definition: Json, values: Json, flags: string]>([
  ['nothing said', {}, {}, ''],
  ['hidden', { visible: false }, {}, 'invisible'],
  [
    'read-only on a read-only record',
    { readonly_if: is('kind', 'x') },
    { record_status: { _readonly: true } },
    'readonly',
  ],
  ['an expression wins over the definition', { readonly: true, readonly_if: is('kind', 'x') }, {}, ''],
  ['required by an expression', { required_if: is('kind', 'a') }, {}, 'required'],
  [
    'hidden by an expression',
    { invisible_if: is('kind', 'a'), pyson_invisible_expr: is('kind', 'x') },
    {},
    'invisible',
  ],
  ['an expression that can not be read', { required: true, required_if: '{"__class__": ' }, {}, 'required'],
  ['older rules', { states: legacy('readonly', 'a') }, {}, 'readonly'],
  ['in a folded section', { parent_widget: 'folded' }, {}, 'invisible'],
  ['in a section that nobody could unfold', { parent_widget: 'without an arrow' }, {}, ''],
  ['a formula, whatever a rule says', { type: 'formula', readonly_if: is('kind', 'x') }, {}, 'readonly'],
  ['a look-up, whatever a rule says', { type: 'lookup', states: legacy('readonly', 'x') }, {}, 'readonly'],
  ['in a read-only section', { parent_widget: 'locked' }, {}, 'readonly'],
  ['with rules of its own there', { parent_widget: 'locked', readonly_if: is('kind', 'x') }, {}, ''],
  ['with older rules of its own there', { parent_widget: 'locked', states: legacy('readonly', 'x') }, {}, ''],
  ['inside itself', { parent_widget: 'it' }, {}, ''],
  ["not in the record's list", {}, { record_context: '{"visible_fields": ["kind"]}' }, 'invisible'],
  [
    'in a folded section, though listed',
    { parent_widget: 'folded' },
    { record_context: '{"visible_fields": ["it"]}' },
    'invisible',
  ],
  ["in the record's read-only list", {}, { record_context: '{"readonly_fields": ["it"]}' }, 'readonly'],
  ['hidden on a phone only', { mobile_settings: { visible: false } }, {}, 'invisible'],
])('state of a field: %s', (_case, definition, values, flags) => {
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
  expect(Object.entries(state).flatMap(([flag, on]) => (on ? [flag] : []))).toEqual(flags ? [flags] : []);
});

test('a field that an expression requires is asked for, though it was never drawn', () => {
  const { record, field, snacks } = sketch([
    { name: 'kind', type: 'char' },
    { name: 'it', type: 'char', required_if: is('kind', 'a') },
    { name: 'not in the view', type: 'char', required_if: is('kind', 'a'), visible: false },
  ]);
  expect(record.validate()).toBe(true);
  field('kind').set_value('a', record);
  expect(record.validate()).toBe(false);
  expect(snacks).toEqual(['Please complete the required fields. it']);
  field('it').set_value('x', record);
  expect(record.validate()).toBe(true);
});

test.each<[case_: string, definition: Json, is_asked_for: boolean, values?: Json]>([
  ['a plain field', {}, true],
  ['in a folded section', { parent_widget: 'folded' }, true],
  ['hidden', { visible: false }, false],
  ['hidden, though a rule would show it', { visible: false, invisible_if: is('kind', 'x') }, false],
  ['hidden on phones', { mobile_settings: { visible: false } }, false],
  ['hidden by a rule', { invisible_if: is('kind', 'a') }, false],
  ['hidden by an older rule', { states: legacy('invisible', 'a') }, false],
  ['in a hidden section', { parent_widget: 'hidden' }, false],
  ["not in the record's list", {}, false, { record_context: '{"visible_fields": ["kind"]}' }],
  ['read-only', { readonly: true }, false],
  ['read-only by a rule', { readonly_if: is('kind', 'a') }, false],
  ['worked out by the server', { type: 'formula' }, false],
  ['without a value', { type: 'group' }, false],
  ['a list that takes no new rows', { type: 'one2many' }, false],
  ['a list', { type: 'one2many', display_view: { id: 8 }, display_form_view: { id: 9 } }, true],
  ['that the app can only show', { type: 'time' }, false],
])(
  'a required field keeps a record from being saved if people can fill it in: %s',
  (_, definition, is_asked_for, values) => {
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

test('a new record can be saved offline without the defaults that only the server knows', () => {
  const { record, screen } = sketch(
    [
      { name: 'code', type: 'char', required: true, default_value: '{next_code}' },
      { name: 'name', type: 'char', required: true },
    ],
    { id: -1 },
  );
  const missing = () => record.required_fields.map(({ name }) => name);
  expect(missing()).toEqual(['code', 'name']);
  Object.assign(screen.connection, { offline_mode: true, db_handler: { pool: { models: { thing: {} } } } });
  expect(missing()).toEqual(['name']);
});

test('a condition on a file asks whether there is one, drawn or not', () => {
  const { record, field } = sketch(
    [
      { name: 'file', type: 'binary' },
      { name: 'it', type: 'char', readonly_if: is('file', null) },
      { name: 'old', type: 'char', states: '{"readonly": [["{file}", "=", null]]}' },
    ],
    { file: null },
  );
  const states = () => ['it', 'old'].map(name => field(name).get_state_attrs(record).readonly);
  expect(states()).toEqual([true, true]);
  field('file').get_string_value(record);
  expect(states()).toEqual([true, true]);
});

test('later layers of a style win', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const predefined_style = { color: 'red', fontWeight: 'bold' };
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

test('a section tells how much of it is filled in, those inside it included', () => {
  const { record, screen, field } = sketch(
    [
      { id: 'outer', name: 'outer', type: 'divider', description: 'Of {a} {b}', completion_percentage: true },
      { id: 'inner', name: 'inner', type: 'divider', parent_widget: 'outer', collapsible: true },
      { name: 'a', type: 'char', parent_widget: 'outer' },
      { name: 'b', type: 'char', parent_widget: 'inner' },
      { name: 'c', type: 'integer', parent_widget: 'inner' },
    ],
    { a: 'Ana' },
  );
  Object.assign(screen, { visible_fields: screen.fields, active_record: record });
  const outer = field<Divider>('outer');
  expect(computed(() => outer.completion_percentage).get()).toBe('  ( 33 % )');
  expect(outer.get_content(record)).toBe('Of Ana ');
  outer.set_collapsed(true);
  outer.collapse(record);
  expect([outer.collapsed, field<Divider>('inner').collapsed]).toEqual([false, true]);
});

test.each([
  ['without a layout', undefined],
  ['in a filter bar, whose fields the layout lacks', { set_focused_element() {} }],
])('one field of a screen has the focus: %s', (_case, view_layout) => {
  const definitions = [
    { name: 'a', type: 'char' },
    { name: 'b', type: 'char' },
  ];
  const { field, screen } = sketch(definitions, {}, { view_layout });
  field('a').set_focus(true);
  field('b').set_focus(true);
  expect(screen.fields.map(({ focused }) => focused)).toEqual([false, true]);
});
