/*
 * Checks two rules of workflow runs without a server. A run on an unsaved embedded row saves the
 * parent first and then has to find the row that was created for it, and a record stays read-only
 * while a locking step or an agent's turn remains. `embedded_list` builds the unsaved rows, and
 * the tests that use it answer the recorded requests by hand once `settled` has let the run reach
 * them.
 */
import { expect, test } from 'vitest';
import { note_sent_rows } from '../record/sent-lists';
import { plain_screen, settled } from '../testing';
import { add_waits, is_locked, set_agent_turn, set_record_waits } from './locks';
import { run_workflow } from './runs';

type Json = any;

/** A list with two new rows inside a record. Saving the record creates them. */
function embedded_list() {
  const record = { id: 5, screen: {}, get_value() {} };
  const field: Json = { type: 'one2many', current_record: record, get_domain: () => ({}) };
  const setting = plain_screen({
    parent: { model: 'sale', active_record: record },
    set_processing() {},
    reload_after_workflow: async () => {},
    save_parent_before_action: async () => {
      // Notes which new rows went out with the parent, and reports success without a request. That
      // leaves the lookup of the created rows as `asked[0]`.
      const lines = setting.data.records.map(row => row.get_o2m_save_values());
      note_sent_rows(setting.screen, { lines })(true);
      return true;
    },
    field_instance: field,
  });
  const { screen, data } = setting;
  Object.assign(field, { list_screen: screen, open_screens: [screen], getRecords: () => data.records });
  setting.data.insertRows([{ id: 11 }], 0);
  const rows = [1, 2].map(at => setting.data.addRecord({ values: { name: `new ${at}` } }));
  return { ...setting, rows };
}

test('a workflow on a new line runs on the row that was created with its parent', async () => {
  const { screen, rows, asked } = embedded_list();
  // Not awaited, because the request in `asked[1]` is never answered here and the run would not
  // end.
  void run_workflow(screen, 4, rows[1], {});
  await settled();
  // Taken by position, the second new id would be 30. The name 'new 2' leads to 31 instead.
  await asked[0].answer([{ id: 31, name: 'new 2' }, { id: 11 }, { id: 30, name: 'new 1' }]);
  expect(asked[1]).toMatchObject({ path: '/workflow/4/run', args: { records: [31], run_as_set: false } });
  expect(asked[1].args._parent).toEqual({ model: 'sale', id: 5 });
});

test('no workflow runs on a new line that can not be told from lines of colleagues', async () => {
  const { screen, rows, asked } = embedded_list();
  const run = run_workflow(screen, 4, rows[1], {});
  await settled();
  // Id 11 was there before, which leaves three ids for two new rows and no names to tell them
  // apart. The run gives false after the lookup, without a second request.
  await asked[0].answer([{ id: 11 }, { id: 30 }, { id: 31 }, { id: 32 }]);
  expect([await run, asked.length]).toEqual([false, 1]);
});

test.each<[string, Json, boolean]>([
  ['a step', { record: { model: 'sale', id: 3 } }, true],
  ['a step that does not lock it', { record: { model: 'sale', id: 3 }, lock: false }, false],
  ['a run over a set that happens to have its id', { record: { model: 'run', id: 3 } }, false],
])('whether a record is locked by %s', (_case, wait, locked) => {
  const { screen, data } = plain_screen({ workflow_waits: {}, agent_turns: {} });
  const record = data.addRecord({ values: { id: 3 } });
  screen.get_record_by_id = id => data.get_record_by_id(id);
  screen.is_record_locked = id => is_locked(screen, id);
  add_waits(screen, [{ id: 1, ...wait }]);
  expect(record._readonly).toBe(locked);
  // Reading the record's status must not unlock it.
  record.set_record_status();
  expect(record._readonly).toBe(locked);

  // The end of an agent's turn must not unlock a record whose step is still running.
  const agent: Json = {};
  // In the two cases without a step lock, the turn alone makes the record read-only, and its end
  // has to bring back `locked`, not simply false.
  set_agent_turn(screen, 3, agent, true);
  expect(record._readonly).toBe(true);
  set_agent_turn(screen, 3, agent, false);
  expect(record._readonly).toBe(locked);
  set_record_waits(screen, 3, []);
  expect(record._readonly).toBe(false);
});
