import { expect, test } from 'vitest';
import type { SelectionGesture } from './selection';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';

type Json = any;

with_server();

test('clicks and keys select rows', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const { records } = list.data;
  const selected = () => list.selected_records.map(record => records.indexOf(record));
  const steps: [SelectionGesture, number[]][] = [
    [{ index: 5, range: true }, [5]],
    [{ index: 2 }, [5, 2]],
    [{ index: 4, range: true }, [5, 2, 3, 4]],
    [{ id: records[3]!.id }, [5, 2, 4]],
    [{ index: 4, toogle: true }, [4]],
    [{ index: 4, toogle: true }, []],
    [{ index: 1, toogle: true }, [1]],
    [{ index: 900 }, [1]],
  ];
  for (const [gesture, expected] of steps) {
    list.changeSelection(gesture);
    expect(selected()).toEqual(expected);
  }
  expect(list.active_record).toBe(records[1]);
  list.toogleSelectAll(true);
  expect([list.all_records_selected, list.metadata_record_ids.length]).toEqual([true, 20]);
  await list.do_search(list.search_state);
  expect([list.selected_records, list.active_record]).toEqual([[], false]);
});

test('rows that an action reloads stay selected, and can be deselected', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const [first, second] = list.data.records;
  list.set_selected_record([first!, second!]);
  const mark = list.actions.find(({ name }) => name === 'mark_urgent')!;
  await mark.execute(undefined, false, true);
  expect(list.selected_records.map(record => record.get_value('priority'))).toEqual(['urgent', 'urgent']);
  list.changeSelection({ id: first!.id });
  expect(list.selected_records.map(({ id }) => id)).toEqual([second!.id]);
});

test('a selected row stays selected after paging forth and back, and can be deselected', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const [first] = list.data.records;
  list.changeSelection({ id: first!.id });
  await list.data.nextPage();
  await list.data.prevPage();
  expect(list.data.records[0]).not.toBe(first);
  expect(list.selected_records).toEqual([list.data.records[0]]);
  list.changeSelection({ id: first!.id });
  expect(list.selected_records).toEqual([]);
});

test('a dragged row keeps its new position on the server', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 40);
  const titles = () => list.data.records.map(record => record.get_value('title'));
  const before = titles();
  expect(list.can_reorder_records).toBe(true);
  list.onRowMoveStart(3, Object.fromEntries(before.map((_, row) => [row, { top: row * 40 }])));
  list.onRowMove(3, { lastY: -90 });
  list.onRowMoveEnd({ rowIndex: 3 });
  const [first, second, third, dragged] = before;
  expect(titles().slice(0, 4)).toEqual([first, dragged, second, third]);
  await until(() => server.world.requests.some(({ path }) => path === '/data/reorder'));

  await list.do_search(list.search_state);
  await settled(list);
  await until(() => titles()[1] === dragged);
  list.set_ordered_column('title', 'ASC');
  expect(list.can_reorder_records).toBe(false);
});

test('an embedded list shows the records that its field names', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const [one, two] = list.data.records.map(({ id }) => id);
  let domain: Json = { current_search: [['id', 'in', [one, two]]] };
  list.set_field_instance({ type: 'multi_link', get_domain: () => domain } as Json);
  expect([list.tab_domains, list.show_free_text_search, list.can_reload]).toEqual([[], false, false]);
  await list.do_search({ current_search: [['id', '=', 999]] });
  await settled(list);
  expect(list.data.records.map(({ id }) => id)).toEqual([one, two]);

  // All pages must have the filter of the field.
  domain = { custom_filter: [['id', '=', two]] };
  await list.do_search();
  await settled(list);
  await list.data.loadData();
  expect(list.data.records.map(({ id }) => id)).toEqual([two]);

  domain = { empty: true };
  const asked = server.world.requests.length;
  await list.do_search();
  expect([list.data.records, server.world.requests.length]).toEqual([[], asked]);
});

test('shows cards on phones and a grid on wider screens', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 60);
  list.set_current_breakpoint('mobile');
  expect([list.list_type, list.current_breakpoint]).toEqual(['card_list', 'mobile']);
  expect(list.view_layout!.layouts['mobile']!.map(({ i }) => i)).toEqual(
    list.visible_fields.map(f => f.original_name),
  );
  list.set_current_breakpoint('default');
  expect([list.list_type, list.view_layout]).toEqual([undefined, undefined]);
  // The definition is shared with other screens, so it must not be changed.
  expect(await connection.ensureRouteDefinition(10)).not.toHaveProperty('use_view_layout');
});

test('ignores the sign-in page of a network when it counts records', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  await until(() => list.data.count, 'the count');
  const { count } = list.data;
  server.world.faults.add({ path: '/data/get', html: '<title>Hotel</title>', times: 1 });
  await list.data.getRecordsCount();
  expect(list.data.count).toBe(count);
});
