/*
 * Steps a `ViewNavigationSession` through a made-up list of 45 records and then restores that
 * list. The ids run from 100 to 144, so a record's position is its id minus 100. `dispatch`
 * answers with the slice that was asked for, which lets the tests check both the record reached
 * and the offset and limit of the request behind it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ViewNavigationSession } from './navigation-session';

const total = 45;
/** A field of a record may be called "error". That is no refusal. */
const page = (offset: number, limit: number) =>
  Array.from({ length: Math.min(limit, total - offset) }, (_, place) => ({
    id: 100 + offset + place,
    error: 'Sent back',
  }));
const dispatch = vi.fn(
  async (_get: string, _path: string, args: any): Promise<any> => page(args.offset, args.limit),
);
const told = vi.fn();
let session: ViewNavigationSession;

/**
 * Page 2 begins at position 20 and holds ids 120 to 139; page 3 has only the five records 140 to
 * 144.
 */
function list(current_page: number, more = {}): any {
  const data: any = {
    pagination_enabled: true,
    limit: 20,
    current_page,
    page_start: (current_page - 1) * 20,
    count: total,
    is_counted: true,
    records: page((current_page - 1) * 20, 20),
    setCurrentPage(next: number) {
      data.current_page = next;
    },
    // Uses the page and limit set at the time of the call, so a restore must set both before it
    // loads.
    async loadData() {
      data.records = page((data.current_page - 1) * data.limit, data.limit);
    },
    get_record_by_id: (id: number) => data.records.find((record: any) => record.id === id),
    ...more,
  };
  return {
    id: 1,
    get_search_args: () => ({ view_id: 1, model: 'sale', search_text: 'ana' }),
    current_search: [['state', '=', 'open']],
    order: [['date', 'ASC']],
    group_by: [],
    action_params: [],
    active_record: data.records[3],
    scroll_state: { top: 50 },
    editable_search_state: { current_search: [['state', '=', 'open']], order: [['date', 'ASC']] },
    data,
    set_active_record: vi.fn(),
    set_title: vi.fn(),
    title: 'Sales of Ana',
    set_pending_scroll_restore: vi.fn(),
  };
}
beforeEach(() => {
  dispatch.mockClear();
  session = new ViewNavigationSession({ dispatch, notifications: { addSnack: told } } as any, 7);
});

test('steps through the records of a list across pages', async () => {
  expect([session.has_result_set, session.has_next(), session.has_prev()]).toEqual([false, false, false]);
  session.capture(list(2));
  expect(session).toMatchObject({ limit: 20, window_offset: 20, count: 45, has_result_set: true });
  expect(session.locate(124)).toBe(24);
  // Id 999 is not among the loaded ids, so the last known position, 24, is kept.
  expect(session.locate(999)).toBe(24);

  session.locate(139);
  expect(await session.next()).toBe(140);
  // Position 40 is wanted, but reading starts at 39: the last known record is read again to see
  // whether the list has shifted. That makes the limit 21.
  expect(dispatch.mock.lastCall![2]).toMatchObject({ offset: 39, limit: 21, search_text: 'ana' });
  session.locate(120);
  expect(await session.prev()).toBe(119);
  // Going back from position 20 needs no such check, so exactly one page before the window is
  // read.
  expect(dispatch.mock.lastCall![2]).toMatchObject({ offset: 0, limit: 20 });

  // Capturing again drops the rows read so far, so the next step needs a request once more.
  session.capture(list(2));
  session.locate(139);
  dispatch.mockResolvedValueOnce(false);
  // A refused request gives null and puts the index back to 39, the record still shown, so the
  // next press can try again.
  expect([await session.next(), session.index]).toEqual([null, 39]);
  expect(told).toHaveBeenCalledTimes(1);
  expect(await session.next()).toBe(140);
  session.locate(144);
  dispatch.mockClear();
  // Id 144 is at position 44, the last of 45, so `next` ends before any request.
  expect(await session.next()).toBeNull();
  expect(dispatch).not.toHaveBeenCalled();
});

test('sends no request to step through a list without pages', async () => {
  session.capture(list(1, { pagination_enabled: false, count: 0, records: page(0, 7) }));
  // With pages off and a count of 0, the count comes from the seven loaded rows.
  expect(session).toMatchObject({ limit: null, window_offset: 0, count: 7 });
  session.locate(105);
  expect([await session.next(), await session.next()]).toEqual([106, null]);
  expect(dispatch).not.toHaveBeenCalled();
});

test('restores the list as it was left', async () => {
  // Nothing has been captured yet, so there is no snapshot to restore.
  expect(await session.restore_into(list(1))).toBe(false);
  session.capture(list(3));
  session.arm_restore(1);
  // The view id matches as a number or as a string.
  expect([session.should_restore(2), session.should_restore('1' as any)]).toEqual([false, true]);

  const screen = list(1);
  screen.current_search = [];
  screen.data.limit = 10;
  // Fails the test if the restore calls `setLimit` instead of assigning `limit`.
  screen.data.setLimit = () => expect.unreachable('it would load the first page');
  expect(await session.restore_into(screen)).toBe(true);
  expect(screen.data).toMatchObject({ current_page: 3, limit: 20, records: page(40, 20) });
  expect(screen.current_search).toEqual([['state', '=', 'open']]);
  // The active record was the fourth on page 3: position 40 + 3, id 143. It can only be found once
  // that page is loaded.
  expect(screen.set_active_record).toHaveBeenCalledWith(expect.objectContaining({ id: 143 }));
  expect(screen.set_pending_scroll_restore).toHaveBeenCalledWith({ top: 50 });
  expect(screen.set_title).toHaveBeenCalledWith('Sales of Ana');
  // A restore uses up the armed state, so it does not run a second time.
  expect(session.should_restore(1)).toBe(false);
});
