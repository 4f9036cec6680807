import { reaction } from 'mobx';
import { expect, test, vi } from 'vitest';
import { views } from '../../../devserver/views/index';
import { pyson } from '../../expr/pyson';
import type { Json } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { MultiSelectionField, SelectionField } from '../../fields/selection';
import { sketch } from '../../fields/testing';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { snack_texts } from '../../session/testing';
import type { Condition } from './condition';
import { type ConditionGroup, ConditionSet } from './conditions';
import { DefaultValueEditorModel, isFormulaDefault, parseDefault, serializeDefault } from './default-value';
import { FormulaEditorModel } from './formula';
import { scanTokens } from './formula-text';
import { JsonEditor, resolveCredentialId } from './json-value';
import { ModelBrowser } from './model-browser';
import { buildModelScreen } from './model-screen';
import { ViewOrderHandler } from './view-order';

with_server();

const fields = [
  {
    name: 'state',
    type: 'selection',
    description: 'State',
    selection_options: 'draft:Draft\ndone:Done',
    readonly_if: true,
    invisible_if: true,
    mobile_settings: { visible: false },
    on_change: 'record.set_value("total", 1)',
  },
  { name: 'total', type: 'float', description: 'Total' },
  { name: 'day', type: 'date', description: 'Day' },
  {
    name: 'party',
    type: 'many2one',
    description: 'Customer',
    target_model: 'party',
    domain: '[["id", "=", {total}]]',
  },
];
const { screen } = sketch(fields);
const eval_of = (v: string, d: Json = '') => ({ __class__: 'Eval', v, d });
const equal = (v: string, s2: Json, d: Json = '') => ({ __class__: 'Equal', s1: eval_of(v, d), s2 });
const text = JSON.stringify;
const root = (set: ConditionSet) => set.root_component.root_component as any;
const fld = (name: string) => screen.get_field_by_name(name)!;

// Conditions

const described = JSON.stringify([...views.values()]);
const found = [...described.matchAll(/"(\{(?:[^"\\]|\\.)*\})"/g)].map(([written]) => JSON.parse(written));
const own_conditions = [...new Set<string>(found.filter(each => each.includes('__class__')))];
const samples = [
  {},
  { state: 'draft', kind: 'customer', total: 0, active: true, whole: 5, customer: 1 },
  { state: 'done', kind: 'supplier', total: 99.5, active: false, whole: 0, choice: 'b' },
];

test('conditions of the development views keep their meaning when they are opened and edited', () => {
  expect(own_conditions.length).toBeGreaterThan(5);
  for (const written of own_conditions) {
    const set = new ConditionSet(screen, written);
    expect(set.decode_failed, written).toBe(false);
    const edited = new ConditionSet(screen, written);
    edited.root_component.add_condition();
    const blank = root(edited).conditions?.at(-1);
    const beside_blank = edited.updated_expression;
    blank?.remove();
    for (const sample of samples)
      for (const after of [set.updated_expression, beside_blank, edited.updated_expression])
        expect(pyson.decode(after, sample), `${written} as ${after}`).toEqual(pyson.decode(written, sample));
  }
});

test.each([
  ['[["state", "=", "done"]]', '[["state", "=", "done"]]'],
  [
    '[["OR", ["state", "=", "done"], ["total", ">", 5]]]',
    '["OR", ["state", "=", "done"], ["total", ">", 5]]',
  ],
  ['["OR", [["a", "=", 1], ["b", "in", [1, 2]]], ["c", "=", {name}]]', undefined],
  ['[]', undefined],
])('a search domain keeps its meaning when it is opened: %s', (written, expected = written) => {
  expect(new ConditionSet(screen, written, 'domain').updated_expression).toBe(expected);
});

test('a condition can be extended, changed and cut down; incomplete comparisons are left out of its text', () => {
  const set = new ConditionSet(screen, text(equal('state', 'done')));
  const first = root(set) as Condition;
  set.root_component.add_condition();
  const group = root(set) as ConditionGroup;
  const second = group.conditions[1];
  expect(JSON.parse(set.updated_expression)).toEqual(equal('state', 'done'));
  group.add_condition();
  expect(second._errors.error).toMatch(/complete or remove/);

  second.on_field_change(fld('total'));
  second.record.set_value('total', 7.5);
  first.on_operator_change('NotEqual');
  group.replace_expression('Or');
  expect(JSON.parse(set.updated_expression)).toEqual({
    __class__: 'Or',
    s: [{ __class__: 'Not', v: equal('state', 'done') }, equal('total', 7.5, 0)],
  });

  second.on_value_type_change('field');
  second.on_value_change(fld('total'));
  expect(JSON.parse(set.updated_expression).s[1].s2).toEqual(eval_of('total', 0));

  second.remove();
  expect(root(set)).toBe(first);
  first.remove();
  expect([set.updated_expression, set.decode_failed, set.allow_add]).toEqual(['{}', false, true]);
});

test('an inner group keeps at least two parts, and a cleared value becomes the default of its type', () => {
  const set = new ConditionSet(screen, text(equal('state', 'done')));
  set.root_component.add_group();
  const inner = (root(set) as ConditionGroup).groups[0];
  inner.conditions[0].on_field_change(fld('party'));
  inner.conditions[1].on_field_change(fld('day'));
  inner.conditions[0].record.set_value('party', 3);
  inner.conditions[0].record.set_value('party', null);
  inner.conditions[1].record.set_value('day', '2026-03-29');
  inner.conditions[0].remove();
  expect(inner._errors.error).toMatch(/at least two/);
  const again = new ConditionSet(screen, set.updated_expression);
  expect([again.decode_failed, again.updated_expression]).toEqual([false, set.updated_expression]);
  const [party, day] = JSON.parse(set.updated_expression).s[1].s;
  expect(party).toEqual(equal('party', -1, -1));
  expect(day.s2).toMatchObject({ y: 2026, M: 3, d: 29 });
});

test('the value of a condition is entered with the widget of its field, even if the form hides or locks that field', () => {
  const condition = root(new ConditionSet(screen, text(equal('state', 'done')))) as Condition;
  const chooser = condition.s1_field_copy as SelectionField;
  expect(chooser.get_value(condition.record)).toEqual({ value: 'done', label: 'Done' });
  expect(chooser.get_state_attrs(condition.record)).toMatchObject({ invisible: false, readonly: false });
  expect([chooser.description, chooser.on_change]).toEqual(['Compare to', false]);
  condition.on_operator_change('In');
  const choosers = condition.s1_field_copy as MultiSelectionField;
  choosers.set_value(choosers.selection_options, condition.record);
  expect(condition.s2_value).toEqual(['draft', 'done']);
  const of_party = root(new ConditionSet(screen, text(equal('party', 3, -1)))) as Condition;
  expect(of_party.s1_field_copy).toMatchObject({ target_model: 'party', domain: '' });
});

const of_each_type = sketch([
  ...['char', 'text', 'integer', 'float', 'boolean', 'date', 'datetime', 'time'].map(type => ({
    name: `a_${type}`,
    type,
  })),
  { name: 'a_selection', type: 'selection', selection_options: [{ value: 1, label: 'One' }] },
  { name: 'tags', type: 'multi_selection', selection_options: 'a:A\nb:B' },
  { name: 'party', type: 'many2one', target_model: 'party' },
  { name: 'parties', type: 'multi_link', target_model: 'party' },
]);
const picked: { [name: string]: Json } = {
  a_char: 'say "{x}" {y',
  a_text: 'a {b} c',
  a_integer: 5,
  a_float: 2.5,
  a_boolean: true,
  a_date: '2026-03-29',
  a_datetime: '2026-03-29 10:00:00',
  a_time: '08:30:00',
  a_selection: 1,
  tags: ['a'],
  party: 3,
  parties: [3, 4],
};

test.each(['pyson', 'domain'] as const)(
  'after any two choices of field and operator a condition is valid and can be opened again: %s',
  language => {
    const { screen: all } = of_each_type;
    const set = new ConditionSet(all, '', language);
    set.root_component.add_condition();
    const condition = root(set) as Condition;
    const options = () => condition.s1_operator_options;
    const check = (...steps: Json[]) => {
      const written = set.updated_expression;
      const again = new ConditionSet(all, written, language);
      const { operator_option, _errors } = condition;
      const is_offered = !options().length || options().some(({ label }) => label === operator_option.label);
      const is_list = !/ in", /.test(written) || / in", \[.*\]\]\]$/.test(written);
      const seen = [again.decode_failed, again.updated_expression, is_offered, is_list, _errors.error];
      expect(seen, `${steps.join(', ')}: ${written}`).toEqual([false, written, true, true, undefined]);
    };
    for (const field of all.fields) {
      condition.on_field_change(field);
      const operators = options().map(({ value }) => value);
      for (const before of operators) {
        for (const next of all.fields) {
          condition.on_field_change(field);
          condition.on_operator_change(before);
          condition.on_field_change(next);
          check(field.name, before, next.name);
        }
        condition.on_field_change(field);
        for (const after of operators) {
          condition.on_operator_change(before);
          condition.on_operator_change(after);
          check(field.name, before, after);
          condition.record.set_value(field.name, picked[field.name]);
          check(field.name, before, after, 'a value');
        }
        condition.on_value_type_change('value');
        check(field.name, before, 'no value');
      }
    }
  },
);

test.each(['America/Bogota', 'UTC', 'Asia/Kolkata'])(
  'a condition with a picked date or time holds for a record with that value: %s',
  zone => {
    const before = process.env.TZ;
    process.env.TZ = zone;
    const { screen: all, record } = sketch(
      ['date', 'datetime', 'time'].map(type => ({ name: `a_${type}`, type })),
      picked,
    );
    for (const field of all.fields) {
      const set = new ConditionSet(all);
      set.root_component.add_condition();
      const condition = root(set) as Condition;
      condition.on_field_change(field);
      condition.record.set_value(field.name, picked[field.name]);
      const holds = (name: string) => {
        condition.on_operator_change(name);
        return record.eval_pyson_expr(set.updated_expression);
      };
      expect(['Equal', 'GreaterEqual', 'Greater', 'Less'].map(holds), field.name).toEqual([
        true,
        true,
        false,
        false,
      ]);
      const again = root(new ConditionSet(all, set.updated_expression)) as Condition;
      expect(field.get_string_value(again.record)).toBe(field.get_string_value(record));
    }
    process.env.TZ = before;
  },
);

test('"is one of" holds for a field with several values if it has one of those asked for', () => {
  const { screen: all, record } = of_each_type;
  for (const name of ['tags', 'parties']) {
    const set = new ConditionSet(all);
    set.root_component.add_condition();
    const condition = root(set) as Condition;
    condition.on_field_change(all.get_field_by_name(name)!);
    condition.on_operator_change('In');
    condition.record.set_value(name, picked[name]);
    const holds = (value: Json) => {
      record.store({ [name]: value });
      return record.eval_pyson_expr(set.updated_expression);
    };
    const [one] = picked[name] as Json[];
    expect([holds([one, 'b']), holds(JSON.stringify([one])), holds(['b']), holds(null)]).toEqual([
      true,
      true,
      false,
      false,
    ]);
  }
});

test('two fields can be compared if their types allow it', () => {
  const { screen: all } = of_each_type;
  const set = new ConditionSet(all);
  set.root_component.add_condition();
  const condition = root(set) as Condition;
  const compare = (name: string, operator: string, other: string) => {
    condition.on_field_change(all.get_field_by_name(name)!);
    condition.on_operator_change(operator);
    condition.on_value_type_change('field');
    condition.on_value_change(all.get_field_by_name(other)!);
    const again = root(new ConditionSet(all, set.updated_expression)) as Condition;
    return [again.s2_type, again.s2_field_name, condition._errors.error ?? ''];
  };
  expect(compare('a_char', 'In', 'tags')).toEqual(['field', 'tags', '']);
  expect(compare('a_integer', 'Equal', 'a_char')).toEqual(['field', 'a_char', '']);
  expect(compare('a_integer', 'Greater', 'a_char')).toEqual([
    'value',
    '',
    expect.stringContaining('compared'),
  ]);
});

test('picking a field replaces a plain value on the field side of a comparison', () => {
  const set = new ConditionSet(screen, text({ __class__: 'Equal', s1: 'done', s2: eval_of('state') }));
  (root(set) as Condition).on_field_change(fld('total'));
  expect(JSON.parse(set.updated_expression)).toEqual(equal('total', 0, 0));
});

test('a plain "false" stays in a condition when the comparison beside it is removed', () => {
  const set = new ConditionSet(screen, text({ __class__: 'And', s: [false, equal('state', 'done')] }));
  const group = root(set) as ConditionGroup;
  group.conditions[0].remove();
  expect([set.updated_expression, group.live_expression]).toEqual(['false', {}]);
});

test('an unreadable text is returned unchanged, and does not replace the conditions before it', () => {
  const unread = new ConditionSet(screen, '[[', 'domain');
  expect([unread.decode_failed, unread.updated_expression]).toEqual([true, '[[']);
  const set = new ConditionSet(screen, text(equal('state', 'done')));
  set.decode_conditions('{"__class__"');
  expect([set.decode_failed, JSON.parse(set.updated_expression)]).toEqual([true, equal('state', 'done')]);
  expect(new ConditionSet(screen, 'None').decode_failed).toBe(false);
});

test('a search domain holds the picked day in the format of the server', () => {
  const set = new ConditionSet(screen, '[["day", ">=", "2026-01-01"]]', 'domain');
  const condition = root(set) as Condition;
  condition.record.set_value('day', '2026-03-29');
  expect(set.updated_expression).toBe('[["day", ">=", "2026-03-29"]]');
  expect([condition.field_name, condition.value]).toEqual(['day', '2026-03-29']);
});

// Values, orders, defaults

test('a JSON text with placeholders is edited as rows of keys and values', () => {
  const editor = new JsonEditor('{"b": {{record.name}}, "1": 2}');
  expect(editor.values.map(({ key, value }) => [key, value])).toEqual([
    ['1', 2],
    ['b', '{{record.name}}'],
  ]);
  editor.add_value('quoted', 'say "{{x}}"');
  editor.add_value('__proto__', { '{{y["z"]}}': 1 });
  expect(editor.json_value).toBe(
    '{\n  "1": 2,\n  "b": {{record.name}},\n  "quoted": "say \\"{{x}}\\"",\n  "__proto__": {\n    {{y["z"]}}: 1\n  }\n}',
  );
  editor.syncFromProp('{"a": "{{x}}"}');
  editor.add_value('c', 1);
  expect([editor.error, editor.json_value]).toEqual([true, '{"a": "{{x}}"}']);
  editor.syncFromProp('  ');
  expect([editor.error, editor.json_value]).toEqual([false, '']);
});

test.each<[string, string]>([
  ["[['name', 'desc'], ['date']]", '[["name","DESC"]]'],
  ['["name", " desc "]', '[["name","DESC"]]'],
  ['["name"]', ''],
  ['nonsense', ''],
])('reads the stored order of a list: %s', (written, expected) => {
  expect(new ViewOrderHandler(written).serializedValue).toBe(expected);
});

test('the rows of an order can be moved and changed', () => {
  const order = new ViewOrderHandler('[["a","ASC"],["b","ASC"],["c","ASC"]]');
  order.reorderRows(0, 2);
  order.moveRow(2, 1);
  order.setRowField(0, ' a ');
  order.setRowDirection(1, 'up');
  expect(order.serializedValue).toBe('[["a","ASC"],["c","ASC"],["a","ASC"]]');
  expect(order.duplicateFieldPaths).toEqual(['a']);
});

test.each<[type: string, stored: Json, value: Json, written: string]>([
  ['integer', '12abc', 12, '12'],
  ['float', '1e3', 1000, '1000'],
  ['integer', 'abc', null, ''],
  ['boolean', '1', true, 'true'],
  ['boolean', 'yes', false, 'false'],
  ['many2one', '42', 42, '42'],
  ['date', '2026-03-29', '2026-03-29', '2026-03-29'],
])('converts a default of type %s stored as %s', (type, stored, value, written) => {
  expect(parseDefault(type, stored)).toBe(value);
  expect(serializeDefault(type, value)).toBe(written);
});

test('a default is entered with the widget of its field, and handed on as text after an edit', () => {
  const model = new DefaultValueEditorModel({ screen, fieldName: 'total', ftype: 'float', value: '3.5' });
  const told: string[] = [];
  model.setNotify(written => told.push(written));
  const record = model.valueRecord!;
  expect([model.valueField, record.get_value('total'), told]).toEqual([fld('total'), 3.5, []]);
  record.set_value('total', 0);
  expect(told).toEqual(['0']);
  expect([isFormulaDefault('  =TODAY()'), isFormulaDefault('a=b')]).toEqual([true, false]);
  expect(
    [{ id: 7 }, { id: 0 }, '12', -3, null].map(value => resolveCredentialId({ get_value: () => value }, 'x')),
  ).toEqual([7, null, 12, null, null]);
});

test.each([
  ['a,b', ['a', 'b'], 'a,b,3'],
  ['["b"]', ['b'], 'b,3'],
  ['3', [3], '3'],
  ['', [], '3'],
])('a multi-selection opens with its stored default: %j', (value, chosen, written) => {
  const selectionOptions = ['a', 'b', 3].map(option => ({ value: option, label: `Option ${option}` }));
  const model = new DefaultValueEditorModel({ screen, ftype: 'multi_selection', value, selectionOptions });
  const told: string[] = [];
  model.setNotify(text => told.push(text));
  const field = model.valueField as MultiSelectionField;
  const shown = (field.get_value(model.valueRecord!) || []).map(option => option!.value);
  expect(shown).toEqual(chosen);
  field.set_value([...new Set([...shown, 3])], model.valueRecord!);
  expect(told).toEqual([written]);
});

test('scratch records ignore the conditions and scripts of the view', () => {
  const own = new DefaultValueEditorModel({ screen, fieldName: 'state', ftype: 'selection', value: 'done' });
  const { valueField: field, valueRecord: record } = own as { valueField: Field; valueRecord: Record };
  expect(field.get_state_attrs(record)).toEqual({ invisible: false, readonly: false, required: false });
  const script = vi.spyOn(field, 'on_change' as any);
  field.set_value('draft', record);
  expect(script).not.toHaveBeenCalled();
  const formula = new FormulaEditorModel({ screen });
  expect(formula.getResultField().is_readonly(formula.getTestRecord()!)).toBe(true);
  formula.dispose();
});

// Models without a view

test('a stored path through related models opens again, and is written for search domains and PYSON', async () => {
  const origin = { name: 'sale', description: 'Sale', type: 'many2one' };
  const browser = new ModelBrowser('sale', origin, connection, '_parent_sale._parent_party.name');
  await until(() => browser.active_fields.length === 3, 'both levels');
  expect(browser.active_fields_expression).toBe('sale.party.name');
  expect(browser.pyson_active_fields).toBe('_parent_sale._parent_party.name');
  expect([browser.last_field_type, browser.crosses_multi_valued]).toEqual(['char', false]);

  // The fields of "party" arrive after the user has picked "date" instead.
  server.world.faults.add({ path: '/data/party/fields', delay: 50, times: 1 });
  const slow = browser.levels[0].set_active_field('party');
  await browser.levels[0].set_active_field('date');
  await slow;
  expect(browser.levels).toHaveLength(1);
  const model = buildModelScreen(connection, 'sale', browser.levels[0].fields);
  expect(model.get_field_by_name('party')).toMatchObject({
    target_model: 'party',
    related_model_string: server.world.db.model('party')!.label,
  });
});

// Formulas

test('finds the names in a formula, and which of them are functions', () => {
  const names = (formula: string) =>
    scanTokens(formula).map(({ text, isFunction }) => text + (isFunction ? '()' : ''));
  expect(names('sum (a.b, "x(y" , 2x + 1e5')).toEqual(['sum()', 'a.b', 'x', 'e5']);
  expect(names("'open quote, name")).toEqual([]);
});

test('the formula editor reports errors, offers completions and shows a test result', async () => {
  const specimen: Screen = await open_view(connection, 81);
  const model = new FormulaEditorModel({ screen: specimen });
  await until(() => model.functions_loaded);
  const lints = () => model.diagnostics.map(({ message }) => message);

  model.setExpression('SUMM(decimal, party.nme, nothing');
  expect(lints()).toEqual([
    'Unbalanced parentheses — a "(" is not closed.',
    'Unknown function "SUMM".',
    'Field "nothing" does not exist on this model.',
  ]);
  await until(() => lints().includes('Field "party.nme" does not exist.'), 'the fields of the party');
  expect((await model.getRelatedCompletions(['party'], 'na'))[0].label).toBe('name');
  expect(model.getCompletions('su').map(({ label }) => label)).toContain('SUM');
  expect(model.enclosingFunctionCall()).toEqual({ name: 'SUMM', argIndex: 2 });

  // The server's check fails, so the client's own findings stay.
  server.world.faults.add({ path: '/view_handler/validate_formula', drop: 'before', times: 1 });
  await model.validate();
  expect(lints()).toContain('Unknown function "SUMM".');

  model.setExpression('double + whole');
  model.flushValidation();
  await until(() => model._backendFresh && model.isValid, 'the check');
  expect(model.dependencies).toEqual(['double', 'whole']);
  expect(
    [model.chainFields, model.leafDependencyFields].map(list => list.map(({ name }: Field) => name)),
  ).toEqual([['double'], ['decimal', 'whole']]);
  const record = model.getTestRecord()!;
  record.set_values({ decimal: 2, whole: 3 });
  await until(() => model.test_value === 7, 'the result');
  expect(record.get_value('__chain__double')).toBe(4);
  model.dispose();
});

test('a failed load of related fields reports no missing fields, and is tried again', async () => {
  const specimen: Screen = await open_view(connection, 81);
  const path = '/data/party/fields';
  server.world.faults.add({ path, status: 500, times: 1 });
  const model = new FormulaEditorModel({ screen: specimen, value: 'party.name' });
  expect(await model.ensureRelatedFields(['party'])).toBeNull();
  expect(model.clientDiagnostics).toEqual([]);
  expect(await model.ensureRelatedFields(['party'])).toHaveProperty('name');
  model.dispose();

  server.world.faults.add({ path, status: 500, times: 1 });
  const origin = { name: 'party', description: 'Party', type: 'many2one' };
  const browser = new ModelBrowser('party', origin, connection);
  await until(() => snack_texts(connection).length, 'the failure');
  expect(browser.levels).toEqual([]);
});

test('late answers to checks and tests of a formula do not replace newer ones', async () => {
  const answers: ((answer: Json) => void)[] = [];
  const dispatch = vi.fn((type: string) =>
    type === 'GET' ? Promise.resolve([]) : new Promise(answer => answers.push(answer)),
  );
  const model = new FormulaEditorModel({ screen, connection: { dispatch } as any, value: 'total' });
  const seen: Json[] = [];
  const stop = reaction(
    () => model.backend_result,
    result => seen.push(result?.error),
  );
  model.getTestRecord();
  void model.validate();
  void model.validate();
  answers[1]({ valid: false, error: 'newer' });
  answers[0]({ valid: false, error: 'older' });
  void model.evaluateTest();
  void model.evaluateTest();
  answers[3]({ value: 2 });
  answers[2]({ value: 1 });
  await until(() => model.test_value === 2);
  expect(seen).toEqual(['newer']);
  answers.length = 0;
  void model.validate();
  answers[0]({ valid: false });
  await until(() => model.backend_result?.error === undefined && model._backendFresh);
  expect(model.diagnostics).toHaveLength(1);
  stop();
  model.dispose();
});
