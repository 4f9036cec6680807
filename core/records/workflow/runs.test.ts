import { expect, test } from 'vitest';
import { plain_screen, settled } from '../testing';
import { add_waits, is_locked, set_agent_turn, set_record_waits } from './locks';
import { run_workflow } from './runs';

type Json = any;

/** A list inside a record. `saved` is what the server has after the record was saved. */
function embedded_list(saved: Json[]) {
  const saves: Json[] = [];
  const setting = plain_screen({
    parent: { model: 'sale', active_record: { id: 5 } },
    set_processing() {},
    reload_after_workflow: async () => {},
    save_parent_before_action: async () => true,
    default_save_action: { executeCreateUpdate: async (records: Json) => saves.push(records) },
    field_instance: {
      reload: async () => {
        setting.data.clearRecords();
        setting.data.insertRows(saved, 0);
      },
    },
  });
  setting.data.insertRows([{ id: 11 }], 0);
  const rows = [1, 2].map(at => setting.data.addRecord({ values: { name: `new ${at}` } }));
  return { ...setting, rows, saves };
}

test('a workflow on a new line runs on the row that was created with its parent', async () => {
  const { screen, rows, saves, asked } = embedded_list([{ id: 31 }, { id: 11 }, { id: 30 }]);
  void run_workflow(screen, 4, rows[1], {});
  await settled();
  expect(asked[0]).toMatchObject({ path: '/workflow/4/run', args: { records: [31], run_as_set: false } });
  expect(asked[0].args._parent).toEqual({ model: 'sale', id: 5 });
  expect(saves).toEqual([]);
});

test('no workflow runs on a new line that can not be told from lines of colleagues', async () => {
  const { screen, rows, asked } = embedded_list([{ id: 11 }, { id: 30 }, { id: 31 }, { id: 32 }]);
  expect(await run_workflow(screen, 4, rows[1], {})).toBe(false);
  expect(asked).toEqual([]);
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
  set_agent_turn(screen, 3, agent, true);
  expect(record._readonly).toBe(true);
  set_agent_turn(screen, 3, agent, false);
  expect(record._readonly).toBe(locked);
  set_record_waits(screen, 3, []);
  expect(record._readonly).toBe(false);
});
