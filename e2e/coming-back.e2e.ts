/*
 * Checks that pages left open catch up with the present, after a night or after some quiet
 * minutes, without losing what the user has typed. The tests change records directly in the
 * database, so the page hears nothing of it, and then move the clock and bring the app back to
 * life by a visibility change, a touch or a press in the menu. The records that `db` returns are
 * live objects: assigning to one is a colleague's change, and reading it later shows what was
 * saved.
 */
import type { Page } from 'playwright-core';
import type { DevServer } from '../devserver/server.ts';
import {
  button,
  expect,
  field,
  journey,
  june_journey,
  open_route,
  open_sale,
  pick,
  sign_in,
} from './harness.ts';

const [evening, morning] = ['2026-03-10', '2026-03-11'];
/**
 * The server's day starts at the same evening that `sleep` later ends.
 */
const night = journey.extend({ today: evening });

/** The phone is put away with the app open, and taken up the next morning. */
async function sleep(page: Page, { world }: DevServer) {
  const turn = (state: 'hidden' | 'visible') =>
    page.evaluate(now => {
      // `visibilityState` can't be assigned, so a property on the document itself hides the
      // built-in one. It must be configurable, because the second turn defines it again.
      Object.defineProperty(document, 'visibilityState', { configurable: true, get: () => now });
      document.dispatchEvent(new Event('visibilitychange'));
    }, state);
  // The order matters: the server's day and the browser's clock both change while the page is
  // hidden, so the app finds the new morning as soon as it is told that it is visible.
  await turn('hidden');
  Object.assign(world.db, { today: morning });
  await page.context().clock.setFixedTime(`${morning}T08:00Z`);
  await turn('visible');
}
const add_task = ({ world }: DevServer, title: string, day: string) =>
  world.db.insert('task', {
    company: 1,
    title,
    state: 'open',
    start: `${day} 00:10:00`,
    end: `${day} 00:20:00`,
  });
const call = (page: Page, title: string) => page.getByText(title).filter({ visible: true }).first();

night('in the morning, the start page and the calendar show the new day', async ({ page, server }) => {
  add_task(server, 'Call of the old day', evening);
  add_task(server, 'Call of the new day', morning);
  await sign_in(page, server.url);
  // The calendar is opened first and then left, so that it too has shown the old day. It must
  // catch up although another page is in front during the night.
  await open_route(page, 'Calendar', 'Work');
  await call(page, 'Call of the old day').waitFor();
  await open_route(page, 'Today');
  await call(page, 'Call of the old day').waitFor();
  await sleep(page, server);
  await call(page, 'Call of the new day').waitFor();
  await open_route(page, 'Calendar');
  await call(page, 'Call of the new day').waitFor();
  await button(page, 'New event').click();
  await field(page, 'Title').fill('Stocktaking');
  await button(page, 'Save').click();
  const made = () => server.world.db.all('task').find(({ title }) => title === 'Stocktaking');
  await expect.poll(() => made()?.start).toContain(morning);
});

night('in the morning, an empty new sale gets the new date', async ({ page, server }) => {
  const { db } = server.world;
  const count = db.all('sale').length;
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await button(page, 'New').click();
  // The old date must be in the form before the night, or its renewal couldn't be seen.
  await page.getByRole('combobox', { name: 'Date', exact: true }).getByText('03/10/2026').waitFor();
  await sleep(page, server);
  await pick(page, 'Customer', 'Castro Tools');
  await button(page, 'Save').click();
  await expect.poll(() => db.all('sale').length).toBe(count + 1);
  expect(db.all('sale').at(-1)!.date).toBe(morning);
});

night(
  "in the morning, an open sale shows a colleague's changes beside what was typed",
  async ({ page, server }) => {
    const sale = server.world.db.get('sale', 1)!;
    await sign_in(page, server.url);
    await open_sale(page, 'S-0001');
    await pick(page, 'Priority', 'Urgent');
    sale.comment = 'Gate code 4711';
    await sleep(page, server);
    // The colleague's comment appears although the form holds an unsaved priority.
    await expect.poll(() => field(page, 'Comment').inputValue()).toBe('Gate code 4711');
    await field(page, 'Comment').press('End');
    await field(page, 'Comment').pressSequentially(', ring twice');
    await button(page, 'Save').click();
    await expect.poll(() => sale.comment).toBe('Gate code 4711, ring twice');
    // The choice made the evening before has survived the new reading and was saved together with
    // the comment.
    expect(sale.priority).toBe('urgent');
  },
);

june_journey(
  'a tablet that lay open shows what was changed on the phone meanwhile',
  async ({ page, server }) => {
    const { db } = server.world;
    // Moves only the clock. The page is never hidden here, so the next touch has to bring the new
    // data.
    const lie_open = (until: string) => page.context().clock.setFixedTime(`2026-06-10T${until}Z`);
    await sign_in(page, server.url);
    const greeting = page.frameLocator('iframe[title="Greeting"]');
    await greeting.getByText('8Tasks today').waitFor();
    const [first, second] = db
      .all('task')
      .filter(
        ({ company, start, state }) => company === 1 && state !== 'done' && start?.startsWith(db.today),
      );
    first!.state = 'done';
    await lie_open('12:10');
    // The tap goes to a fixed point instead of a control, since any touch is meant to be enough.
    await page.touchscreen.tap(150, 20);
    await greeting.getByText('7Tasks today').waitFor();
    // The user doubts the number, and presses the menu entry of the open page.
    second!.state = 'done';
    // The clock hasn't moved since the last reading, so the press itself must cause this one.
    await open_route(page, 'Today');
    await greeting.getByText('6Tasks today').waitFor();

    const sale = db.get('sale', 1)!;
    await open_sale(page, 'S-0001');
    await field(page, 'Comment').waitFor();
    sale.comment = 'Gate code 4711';
    await lie_open('12:20');
    // The tap that causes the reading also puts the cursor in the field, and the new text must
    // still appear there.
    await field(page, 'Comment').tap();
    await expect.poll(() => field(page, 'Comment').inputValue()).toBe('Gate code 4711');
    await field(page, 'Comment').press('End');
    await field(page, 'Comment').pressSequentially(', ring twice');
    await button(page, 'Save').tap();
    await expect.poll(() => sale.comment).toBe('Gate code 4711, ring twice');
  },
);

june_journey('a sale can be used while the app reads it again by itself', async ({ page, server }) => {
  const { faults } = server.world;
  await sign_in(page, server.url);
  // The hold is set before `begin`, and `ready` shows that the reading is under way. The trial
  // click performs the checks of a real one without pressing, while the answer is still
  // outstanding.
  const stays_free = async (begin: () => Promise<void>) => {
    const reading = faults.hold({ path: '/data/get', query: 'view_id=21&' });
    await begin();
    await reading.ready;
    // Fails if something covers the field.
    await field(page, 'Comment').click({ trial: true });
    reading.release();
  };
  const open = async (number: string) => {
    await open_sale(page, number);
    // The sale must be fully shown before a hold is set, or the hold would catch the first reading
    // instead of the second.
    await expect.poll(() => field(page, 'Number').inputValue()).toBe(number);
  };
  await open('S-0002');
  await stays_free(() => button(page, 'Mark as urgent').click());
  await open('S-0003');
  // The first touch after quiet minutes reads the sale again.
  await page.context().clock.setFixedTime('2026-06-10T12:10Z');
  await stays_free(() => page.touchscreen.tap(150, 20));
});
