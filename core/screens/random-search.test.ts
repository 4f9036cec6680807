import { afterAll, beforeAll, expect, test } from 'vitest';
import { Dice } from '../../devserver/data/seeding';
import { type DevServer, start_server } from '../../devserver/server';
import { signed_in } from '../session/testing';
import type { SpreadsheetScreen } from './spreadsheet';
import { open_view } from './testing';
import type { Direction } from './types';

type Json = any;

let server: DevServer;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
});
afterAll(() => server.close());

const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time));

/**
 * Acts like a user who pages, sorts, groups and searches faster than the server answers. In the end, the list must
 * match the last choice.
 */
async function browse(seed: number) {
  const dice = new Dice(seed);
  const log: string[] = [];
  server.world.reset();
  const connection = await signed_in(server.url);
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  let open = 0;
  const dispatch = connection.dispatch.bind(connection);
  connection.dispatch = async (...request) => {
    open++;
    try {
      return await dispatch(...request);
    } finally {
      open--;
    }
  };
  const settle = async () => {
    for (let quiet = 0; quiet < 3; ) {
      await pause(2);
      quiet = open || list.data.loading ? 0 : quiet + 1;
    }
  };
  let kind = '';
  let direction: Direction = 'ASC';
  let grouped = false;

  const search = () => {
    const state = {
      current_search: kind ? [['kind', '=', kind]] : [],
      order: [['name', direction]],
      group_by: grouped ? ['country'] : [],
    };
    void list.do_search(state as Json);
  };
  const act = () => {
    const roll = dice.number(1, 8);
    if (roll === 1) kind = dice.pick(['', 'customer', 'supplier']);
    if (roll === 2) direction = direction === 'ASC' ? 'DESC' : 'ASC';
    if (roll === 3) grouped = !grouped;
    log.push(`${roll}: ${kind} ${direction} ${grouped} page ${list.data.current_page}`);
    if (roll <= 3) search();
    if (roll === 4) void list.data.nextPage();
    if (roll === 5) void list.data.prevPage();
    if (roll === 6) void Promise.resolve(list.set_limit(dice.pick([3, 7, 20]))).catch(() => {});
    if (roll === 7)
      void list.do_search(list.search_state, false, { _keep_page: true, _preserve_groups: true });
    if (roll === 8) {
      const groups = list.data.records.filter(row => row.grouped_by);
      if (groups.length) dice.pick(groups).set_groupby_expanded();
    }
  };

  const compare = () => {
    const parties = server.world.db
      .all('party')
      .filter(party => party.company !== 2 && (!kind || party.kind === kind))
      .sort((one, other) => (one.name < other.name ? -1 : 1) * (direction === 'ASC' ? 1 : -1));
    const { data } = list;
    const top = data.records.filter(row => !row.groupby_parent);
    if (!grouped) {
      const from = (data.current_page - 1) * data.limit!;
      const names = parties.slice(from, from + data.limit!).map(party => party.name);
      expect(data.records.map(row => row.get_value('name'))).toEqual(names);
      expect(data.count).toBe(parties.length);
    }
    for (const row of grouped ? top : []) {
      const inside = row.groupby_childs.map(child => child.get_value('name'));
      const country = row.get_value('country');
      const names = parties.filter(party => party.country === country).map(party => party.name);
      expect([country, inside]).toEqual([country, row.groupby_expanded ? names : []]);
    }
  };

  search();
  await settle();
  try {
    for (let rounds = 0; rounds < 12; rounds++) {
      for (let acts = dice.number(1, 4); acts; acts--) {
        if (dice.chance(0.3))
          server.world.faults.add({ path: '/data/get', delay: dice.number(1, 20), times: 1 });
        act();
        await pause(dice.number(0, 6));
      }
      const cut = dice.chance(0.2);
      if (cut) {
        server.world.faults.add({
          path: '/data/get',
          times: dice.number(1, 2),
          ...dice.pick([{ drop: true }, { status: 500 }]),
        });
        act();
      }
      await settle();
      server.world.faults.clear();
      if (cut) {
        log.push('once more');
        search();
        await settle();
      }
      compare();
    }
  } catch (error) {
    console.log(log.join('\n'));
    throw error;
  }
}

const first = Number(process.env.SEED ?? 1);
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 5) }, (_, at) => first + at);
test.each(seeds)(
  'shows the right rows after random paging, sorting, grouping and searching: seed %i',
  browse,
);
