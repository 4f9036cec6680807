/*
 * Checks transitions from three sides: which buttons a record gets, which action a press runs, and
 * how a step that asks for a form turns into buttons and default values. The screens are plain
 * ones without a server, and the form test catches the callback given to `addScreen` to decide
 * itself when the form counts as initialized. That lets it type into a field before the defaults
 * arrive.
 */
import { autorun } from 'mobx';
import { expect, test, vi } from 'vitest';
import { is } from '../../../devserver/views/build';
import type { Button } from '../../fields/button';
import { createField } from '../../fields/create-field';
import { plain_screen } from '../testing';
import { open_human_input_modal } from './human-input';
import { build_workflow_definition } from './question';
import { Workflow } from './transitions';

type Json = any;

test('shows the transitions whose conditions allow it, and hides one whose condition can not be read', () => {
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const button = (name: string, more: Json = {}) => ({ name, visible: true, conditions: '', ...more });
  // A condition that holds hides its button: `not_for_ana` is missing for Ana and present for Eva.
  // The cut-off JSON can't be read, so that button stays hidden and a warning names it.
  const buttons = [
    button('always'),
    button('not_for_ana', { conditions: is('name', 'Ana') }),
    button('not_for_eva', { conditions: is('name', 'Eva') }),
    button('unreadable', { conditions: '{"__class__": ' }),
    button('without_button', { hide_button: true }),
    button('invisible', { visible: false }),
  ];
  const { screen, data } = plain_screen();
  const workflow = new Workflow({ id: 1, name: 'sales', buttons } as Json, screen, createField);
  // Without an active record there is nothing to judge conditions by, so even `always` is left
  // out.
  expect(workflow.visible_buttons).toEqual([]);
  screen.active_record = data.addRecord({ values: { id: 3, name: 'Ana' } });
  expect(workflow.visible_buttons.map(({ name }) => name)).toEqual(['always', 'not_for_eva']);
  // In a list, each record has its own transitions.
  const eva = data.addRecord({ values: { id: 4, name: 'Eva' } });
  const steps = workflow.buttons.filter(each => each.is_visible(eva));
  expect(steps.map(({ name }) => name)).toEqual(['always', 'not_for_ana']);
  expect(warnings).toHaveBeenCalledWith(expect.stringContaining('unreadable'), expect.anything());
});

test('a button that is shown already runs a `custom_action` that was set later', () => {
  const { screen, data } = plain_screen();
  const button = createField({ id: 1, name: 'approve', type: 'button' }, screen) as Button;
  const record = data.addRecord({ values: { id: 3 } });
  // Observes the button as a drawn one would be. Without an observer, MobX keeps no computed
  // values between reads, and an outdated action could go unnoticed.
  const drawn = autorun(() => button.is_running(record));
  const submit = vi.fn();
  button.custom_action = { execute: submit };
  // Not awaited, so `submit` has to be reached before `execute` first gives up control.
  void button.execute(record);
  drawn();
  expect(submit).toHaveBeenCalledOnce();
});

const step = {
  type: 'open_form_modal',
  view_id: 5,
  pending_token: 'abc',
  transitions: [{ transition_id: 4 }, { transition_id: 7, label: 'Refuse', hide_button: true }],
  defaults: { name: 'Suggested', price: null, note: 'Suggested' },
} as Json;

test('a step shows its choices as transitions', () => {
  // The transition id becomes the name as text, and a choice without a label is described by its
  // id.
  expect(build_workflow_definition(step).buttons).toMatchObject([
    { name: '4', description: 'Transition 4', button_variant: 'primary', hide_button: false },
    { name: '7', description: 'Refuse', hide_button: true },
  ]);
});

test('the defaults of a step do not replace what the user has typed', async () => {
  const form = plain_screen({
    fields: [{ name: 'name' }, { name: 'price', type: 'float' }, { name: 'note' }],
  });
  const record = form.data.addRecord({ values: { id: -1, price: 3 } });
  form.screen.active_record = record;
  Object.assign(form.screen, { workflow: false, set_modal_attrs() {} });

  // `addScreen` returns the finished form and never calls its callback, so the test can run it
  // after the user has typed.
  const modals = { screens: new Map([[form.screen.id, form.screen]]), addScreen: vi.fn(() => form.screen) };
  const { screen, asked } = plain_screen({ modal_childs: modals });
  const opened = open_human_input_modal(screen, step);
  await asked[0]!.answer({ id: 5, type: 'form' });
  expect(await opened).toBe(form.screen);

  record.set_value('note', 'Typed');
  // Index 10 is the position of the callback among the arguments of `addScreen`. Changing their
  // order breaks this test.
  const on_initialized = (modals.addScreen.mock.calls as Json)[0][10];
  on_initialized(form.screen);
  // The empty name takes its default, the null default leaves the price at 3, and the typed note
  // wins over 'Suggested'.
  expect(record.get_all_values()).toMatchObject({ name: 'Suggested', price: 3, note: 'Typed' });
});
