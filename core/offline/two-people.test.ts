import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { users } from '../../devserver/data/users';
import { type DevServer, start_server } from '../../devserver/server';
import '..';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { ViewDefinition } from '../screens/types';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { snack_texts } from '../session/testing';
import { Phone } from './testing';

const patience = 60_000;

let server: DevServer;
let phone: Phone;
let former_tasks = 0;
/** The screens of the current session. */
let screens: ScreenGroup | undefined;
beforeEach(async () => {
  server = await start_server({ today: '2026-03-10' });
  const { db } = server.world;
  for (const { id } of db.all('movement')) if (id > 40) db.remove('movement', id);
  former_tasks = db.all('task').length;
  phone = new Phone(server.url);
  screens = undefined;
});
afterEach(async () => {
  await phone.close_app();
  await server.close();
});

/** A random number generator that gives the same shift for the same seed. */
function dice(seed: number) {
  let state = seed;
  return (sides: number) => {
    state = (state * 48271) % 2147483647;
    return state % sides;
  };
}

/** The server tells less about the work that it has carried out for Rita. She works for two companies. */
const people = ['eva@example.com', 'rita@example.com'];
// This role has the same menu in both companies.
users.find(({ email }) => email === people[1])!.role = 2;

async function sign_in(person: number) {
  await phone.get_ready(people[person]!);
}
async function sign_out() {
  phone.connection.logout();
  screens = undefined;
  await vi.waitFor(() => expect(phone.connection.status).toBe(false));
}

const context = () => phone.connection.user_context || undefined;
const company = () => Number(context()!.company);
async function work_for(wanted: number) {
  await vi.waitFor(() => expect(context()!.initialized).toBe(true), patience);
  const form = context()!.screen as Screen;
  (form.active_record as Record).set_value('portal_company', wanted);
  await vi.waitFor(() => expect([company(), phone.connection.loading]).toEqual([wanted, false]), patience);
  screens = undefined;
}

const forms = { movement: 51, task: 41 };
async function open_form(model: keyof typeof forms, id?: number): Promise<Screen> {
  const { connection } = phone;
  const group = screens ?? new ScreenGroup(connection);
  screens = group;
  const view = (await connection.ensureRouteDefinition(forms[model])) as ViewDefinition;
  const screen = group.addScreen(view, false, { current_search: id ? [['id', '=', id]] : [] }) as Screen;
  await vi.waitFor(() => expect(screen.initialized && !screen.data.loading).toBe(true), patience);
  await vi.waitFor(() => expect(screen.default_save_action).toBeTruthy(), patience);
  // A user who sees that the record could not be read tries again.
  for (let press = 0; press < 3 && !screen.active_record; press++) await screen.do_search().catch(() => {});
  return screen;
}
async function save(
  id: number | undefined,
  values: { [name: string]: unknown },
  model: keyof typeof forms = 'movement',
) {
  const form = await open_form(model, id);
  const record = () => form.active_record as Record;
  record().set_values(values);
  for (let press = 0; press < 5; press++) {
    await form.default_save_action!.execute([record()]);
    await answer_questions();
    if (!Object.keys(record()._changed).length) return record().id;
  }
  throw new Error(`${JSON.stringify(values)} was not saved: ${snack_texts(phone.connection)}`);
}

/** Confirms that a record whose answer got lost has arrived, and keeps refused work to correct it later. */
async function answer_questions() {
  const { dialog_queue } = phone.connection.notifications;
  for (const dialog of [...dialog_queue]) {
    const action = ["Yes, that's it", 'Keep'].flatMap(
      name => dialog.actions.find(each => each.name === name) ?? [],
    )[0];
    if (!action) throw new Error(`Unknown question: ${dialog.message}`);
    await dialog.callbackWrapper(action.callback);
  }
}

/** `SEEDS=4,5,6` runs other shifts than these. */
test.each<number>((process.env.SEEDS ?? '2,3').split(',').map(Number))(
  'two users of a phone, two companies, restarts, refusals and cuts: everything is stored once (shift %i)',
  async seed => {
    const roll = dice(seed * 7919);
    const made = new Map<string, { [name: string]: unknown }>();
    const tasks = new Map<string, string>();
    const edited = new Map<number, { [name: string]: unknown }>();
    const refused = [new Set<number>(), new Set<number>()];
    const own: { [reference: string]: number }[] = [{}, {}];
    const log: string[] = [];
    let person = 0;
    await sign_in(0);
    try {
      for (let step = 0; step < 35; step++) {
        const edit = 2 * (1 + roll(6)) + person;
        const value = `${seed}-${step}`;
        const act = roll(13);
        log.push(`${person} in ${company()} ${phone.connected ? 'on ' : 'off'} ${act} ${edit} ${value}`);
        if (act < 2) {
          const values = { reference: `NEW-${value}`, quantity: 1 + roll(9) };
          own[person]![values.reference] = await save(undefined, values);
          made.set(values.reference, { ...values, company: company() });
        } else if (act < 4 && company() === 1) {
          // A refused record can only be saved with the value that it lacks.
          const more = refused[person]!.delete(edit) && { reference: `FIXED-${value}` };
          const values = { remark: value, ...more };
          await save(edit, values);
          edited.set(edit, { ...edited.get(edit), ...values });
        } else if (act === 4 && company() === 1 && !phone.connected) {
          await phone.connection.dispatch('POST', '/data/save', {
            values: { [edit]: { id: edit, reference: '' } },
            model: 'movement',
          });
          refused[person]!.add(edit);
        } else if (act === 5) {
          const is_here = ([name]: [string, number]) => made.get(name)!.company === company();
          const [reference, id] = Object.entries(own[person]!).find(is_here) ?? [];
          if (!reference) continue;
          const at = phone.store.pending.created.get(id!) ?? id!;
          await save(at, { remark: value });
          made.set(reference, { ...made.get(reference)!, remark: value });
        } else if (act === 6) {
          phone.network(!phone.connected);
        } else if (act === 7) {
          await phone.close_app();
          await phone.open_app();
          screens = undefined;
          await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
        } else if (act === 8) {
          const path = ['*/_bulk_docs', '*/_bulk_get', '/data/get', '/data/save'][roll(4)]!;
          server.world.faults.add({ path, drop: roll(2) ? 'after' : 'before', times: 1 });
        } else if (act === 9 && phone.connected) {
          await answer_questions();
          await sign_out();
          person = 1 - person;
          await sign_in(person);
        } else if (act === 10 && person === 1 && phone.connected) {
          await work_for(3 - company());
        } else if (act === 11) {
          const title = `TASK-${value}`;
          const id = await save(undefined, { title, state: 'open', start: '2026-03-10 08:00:00' }, 'task');
          const description = roll(2) ? value : '';
          if (description) await save(phone.store.pending.created.get(id) ?? id, { description }, 'task');
          tasks.set(title, description);
        } else if (act === 12) {
          const path = ['/sync/*', '/data/*', '*/_bulk_get'][roll(3)]!;
          server.world.faults.add({ path, delay: 300 + roll(900), times: 1 + roll(3) });
        }
        await answer_questions();
      }
      server.world.faults.clear();
      for (const each of [person, 1 - person]) {
        phone.network(true);
        if (each !== person) {
          await sign_out();
          await sign_in(each);
        }
        // Work that waits for the other company is sent once the user works there.
        for (const there of each === 1 ? [2, 1] : []) {
          if (company() !== there) await work_for(there);
          if (there === 2) await vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
        }
        // Everything has been sent except the refused work, which is corrected now.
        for (const id of refused[each]!) {
          await save(id, { reference: `FIXED-${id}` });
          edited.set(id, { ...edited.get(id), reference: `FIXED-${id}` });
        }
        await vi.waitFor(async () => {
          await answer_questions();
          expect([phone.store.pending_transaction_qty, phone.store.pending.own]).toEqual([0, []]);
        }, patience);
      }
      const all = server.world.db.all('movement');
      for (const [reference, values] of made)
        expect(all.filter(row => row.reference === reference)).toMatchObject([values]);
      for (const [id, values] of edited) expect(server.world.db.get('movement', id)).toMatchObject(values);
      expect(all).toHaveLength(40 + made.size);
      const new_tasks = server.world.db.all('task').slice(former_tasks);
      const stored = new_tasks.map(({ title, description }) => [title, description || '']);
      expect(stored.sort()).toEqual([...tasks].sort());
    } catch (error) {
      console.log(log.join('\n'));
      throw error;
    }
  },
);
