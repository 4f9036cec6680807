import { expect, test } from 'vitest';
import type { SelectionGesture } from './selection';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';

type Json = any;

with_server();

test('gestures select rows', async () => {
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

test('a row that an action brings back stays selected, and can be taken out', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const [first, second] = list.data.records;
  list.set_selected_record([first!, second!]);
  const mark = list.actions.find(({ name }) => name === 'mark_urgent')!;
  await mark.execute(undefined, false, true);
  expect(list.selected_records.map(record => record.get_value('priority'))).toEqual(['urgent', 'urgent']);
  list.changeSelection({ id: first!.id });
  expect(list.selected_records.map(({ id }) => id)).toEqual([second!.id]);
});

test('a row stays chosen when its page is turned away and back, and can be taken out', async () => {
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

test('rows are dragged to another place, which the server keeps', async () => {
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

test('a list in a field shows what the field holds', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const [one, two] = list.data.records.map(({ id }) => id);
  let domain: Json = { current_search: [['id', 'in', [one, two]]] };
  list.set_field_instance({ type: 'multi_link', get_domain: () => domain } as Json);
  expect([list.tab_domains, list.show_free_text_search, list.can_reload]).toEqual([[], false, false]);
  await list.do_search({ current_search: [['id', '=', 999]] });
  await settled(list);
  expect(list.data.records.map(({ id }) => id)).toEqual([one, two]);

  // The next page has the same filter as the first.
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

test('the phone shows cards, a wider window the grid', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 60);
  list.set_current_breakpoint('mobile');
  expect([list.list_type, list.current_breakpoint]).toEqual(['card_list', 'mobile']);
  expect(list.view_layout!.layouts['mobile']!.map(({ i }) => i)).toEqual(
    list.visible_fields.map(f => f.original_name),
  );
  list.set_current_breakpoint('default');
  expect([list.list_type, list.view_layout]).toEqual([undefined, undefined]);
  // The description that came from the server serves other screens too.
  expect(await connection.ensureRouteDefinition(10)).not.toHaveProperty('use_view_layout');
});

test('the sign-in page of a network is no number of records', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  await until(() => list.data.count, 'the count');
  const { count } = list.data;
  server.world.faults.add({ path: '/data/get', html: '<title>Hotel</title>', times: 1 });
  await list.data.getRecordsCount();
  expect(list.data.count).toBe(count);
});
