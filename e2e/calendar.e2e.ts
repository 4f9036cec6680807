/*
 * Drives the calendars in a browser page and checks both what they show and what the server's
 * records hold afterwards. A test puts records straight into `server.world.db`, signs in, opens a
 * calendar by its menu entry, and acts through accessible names. Where the order of answers
 * matters, `faults` or a page route holds or refuses a request, and the test waits for the list to
 * load before it sets this up. Expected times come from `stored`, which follows the browser's
 * zone, or are literals of June and July 2026, which fit only while the page's clock stands in
 * June 2026.
 */
import type { Page, Route } from 'playwright-core';
import {
  button,
  expect,
  field,
  june_journey as journey,
  open_menu,
  open_route,
  sign_in,
  still_box,
} from './harness.ts';

/** The cell of a day. */
const day = (page: Page, number: number, place: Page | ReturnType<Page['getByRole']> = page) =>
  place.getByRole('gridcell', { name: new RegExp(`\\b${number},`) }).first();

/** A time of this month on the browser's clock, in the form in which the server stores it. */
const stored = (page: Page, number: number, hour: number, minute = 0) =>
  page.evaluate(
    ([date, hours, minutes]) => {
      // This function runs in the browser, so the year, the month and the time zone are those of
      // the page, not of the Node process. It can't see Node's variables, which is why the day and
      // time are passed as an argument.
      const now = new Date();
      // Local parts go in and UTC comes out. For 23:30 on June 15, 2026, Lima gives `2026-06-16
      // 04:30:00`, Madrid `2026-06-15 21:30:00` and Kiritimati `2026-06-15 09:30:00`.
      const time = new Date(now.getFullYear(), now.getMonth(), date, hours, minutes);
      return time.toISOString().slice(0, 19).replace('T', ' ');
    },
    [number, hour, minute] as const,
  );

/** Moves an event to another day, with the button in its row. */
async function move(page: Page, title: RegExp, to: number, time?: string) {
  // Only the source of `title` is used, so its flags are lost, and a `^` in it could never match
  // after "Move ". A title may begin with `.*` to skip the time in the label.
  await page.getByRole('button', { name: new RegExp(`^Move ${title.source}`) }).click();
  const picker = page.getByRole('dialog');
  // The search is limited to the dialog because the calendar behind it has cells for the same
  // days.
  await day(page, to, picker).click();
  // A picker without a time closes as soon as a day is pressed. One with a time also needs "OK".
  if (time) {
    await picker.getByLabel('Time').fill(time);
    await button(page, 'OK').click();
  }
  // A closed dialog doesn't mean that the server has the move. Callers must poll the record.
  await picker.waitFor({ state: 'detached' });
}

// In each of these zones, the shift lies on a single day in UTC but crosses midnight on the local
// clock. A calendar that sorted events by their stored dates would therefore miss a day
// everywhere, and in Lima would also miss the day on which the shift starts.
journey.for(['Europe/Madrid', 'America/Lima', 'Pacific/Kiritimati'])(
  'events are shown, created and moved on the right day in %s',
  async (timezoneId, { open, server }) => {
    const page = await open({ timezoneId });
    const { db } = server.world;
    const title = 'Late shift';
    const shift = db.insert('task', {
      company: 1,
      title,
      state: 'open',
      start: await stored(page, 15, 23, 30),
      end: await stored(page, 16, 1),
    });
    // Noon in the middle of the month stays in the same month in any zone, so the first seven
    // characters are the month that the page shows, such as `2026-06`.
    const month = (await stored(page, 15, 12)).slice(0, 7);
    // A delivery has dates without a time. They must stay the 15th and the 16th in every zone,
    // with no conversion.
    const delivery = db.insert('delivery', {
      company: 1,
      name: 'Ten pallets',
      first_day: `${month}-15`,
      last_day: `${month}-16`,
      carrier: 'own',
    });

    await sign_in(page, server.url);
    await open_route(page, 'Calendar', 'Work');
    const event = (name: RegExp) => page.getByRole('button', { name }).filter({ visible: true });
    // The empty days on both sides show that the shift doesn't spill over. On its second day, the
    // label also names the date on which it began.
    for (const [date, names] of [
      [14, []],
      [15, ['23:30 Late shift']],
      // At 23:30 of this day, nobody works.
      [16, ['06/15/2026 23:30 Late shift']],
      [17, []],
    ] as const) {
      await day(page, date).click();
      // Without this wait, the poll for an empty day could pass on the list of the day before it.
      await page.getByRole('heading', { name: new RegExp(` ${date},`) }).waitFor();
      // The pattern allows only digits, slashes, colons and spaces before the title, so the row's
      // "Move" button isn't counted. Comparing whole lists also catches duplicates.
      await expect
        .poll(() => event(/^[\d/: ]*Late shift/).evaluateAll(rows => rows.map(row => row.ariaLabel)))
        .toEqual(names);
    }

    await button(page, 'New event').click();
    // The default state shows that the values of the new record have arrived, so typing doesn't
    // race with them.
    await page.getByRole('combobox', { name: 'State' }).getByText('Open').waitFor();
    await field(page, 'Title').fill('Stocktaking');
    await button(page, 'Save').click();
    await event(/^\d\d:\d\d Stocktaking/).waitFor();
    const made = db.all('task').at(-1)!;
    // The server offers this time of the present day.
    const hour = await page.evaluate(() => new Date('2026-06-10T09:00Z').getHours());
    // The day is the last one that the loop pressed, the 17th, and only the hour comes from the
    // server's offer: 11:00 in Madrid, 04:00 in Lima, 23:00 in Kiritimati.
    expect(made).toMatchObject({ title: 'Stocktaking', start: await stored(page, 17, hour) });

    await day(page, 15).click();
    // The shift lasts 90 minutes, from 23:30 to 01:00. Moved to 22:15, it must end at 23:45, which
    // is now on the same day.
    await move(page, /23:30 Late shift/, 20, '22:15');
    await event(/Late shift/).waitFor({ state: 'detached' });
    await day(page, 20).click();
    await event(/^22:15 Late shift/).waitFor();
    // The calendar shows a move before the server has it.
    await expect
      .poll(() => db.get('task', shift.id))
      .toMatchObject({
        start: await stored(page, 20, 22, 15),
        end: await stored(page, 20, 23, 45),
      });

    await open_route(page, 'Deliveries', 'Warehouse');
    // The move starts from the second day of the delivery. The chosen day still becomes its first
    // day: the result is the 21st to the 22nd, not the 20th to the 21st, as a shift by the
    // distance from the 16th would give.
    await day(page, 16).filter({ visible: true }).click();
    await move(page, /Ten pallets/, 21);
    await event(/^Ten pallets/).waitFor({ state: 'detached' });
    await expect
      .poll(() => db.get('delivery', delivery.id))
      .toMatchObject({
        first_day: `${month}-21`,
        last_day: `${month}-22`,
      });
    await button(page, 'New event').filter({ visible: true }).click();
    await page.getByRole('combobox', { name: 'Carrier' }).getByText('Own van').waitFor();
    await field(page, 'Name').fill('One box');
    await button(page, 'Save').click();
    await event(/^One box/).waitFor();
    // The move left the 16th chosen, so the new delivery begins there. It also ends there, since
    // nobody entered a last day.
    expect(db.all('delivery').at(-1)).toMatchObject({ first_day: `${month}-16`, last_day: `${month}-16` });
  },
);

// The bookings go into the database without any word to the page, so only a new search can bring
// them to light. The test covers two occasions for one: a press on the day that is already chosen,
// and the return from a saved event.
journey(
  'a calendar that stays in sight shows what colleagues have booked since',
  async ({ page, server }) => {
    // `time` already has its minutes: `11:00` becomes a start of `11:00:00` and an end of
    // `11:00:30`. The page is expected to show the same 11:00, so the browser must be on UTC here.
    const book = (time: string, title: string) => {
      const times = { start: `2026-06-17 ${time}:00`, end: `2026-06-17 ${time}:30` };
      server.world.db.insert('task', { company: 1, title, state: 'open', ...times });
    };
    await sign_in(page, server.url);
    await open_route(page, 'Calendar', 'Work');
    await day(page, 17).click();
    book('11:00', 'Visit by Ben');
    // The clock moves on only after the booking, so that the list in the page is some minutes old
    // when the day is pressed again.
    await page.context().clock.setFixedTime('2026-06-10T12:10Z');
    await day(page, 17).click();
    await page.getByText('11:00 Visit by Ben').waitFor();

    book('15:00', 'Call by Ben');
    await page.context().clock.setFixedTime('2026-06-10T12:20Z');
    await button(page, 'New event').click();
    await page.getByRole('combobox', { name: 'State' }).getByText('Open').waitFor();
    await field(page, 'Title').fill('Mine');
    await button(page, 'Save').click();
    await page.getByText('15:00 Call by Ben').waitFor();
  },
);

journey('a moved event keeps the length that a colleague has given it', async ({ page, server }) => {
  const { db, faults } = server.world;
  const times = { start: '2026-06-10 09:00:00', end: '2026-06-10 10:00:00' };
  const task = db.insert('task', { company: 1, title: 'Fitting', state: 'open', ...times });
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  // The page must have read the event while it still lasted one hour. Otherwise it would know the
  // new end from the start, and the test would prove nothing.
  await page.getByRole('button', { name: /^Move .*Fitting/ }).waitFor();
  task.end = '2026-06-10 12:00:00';
  // The user is quicker than the server.
  const event = faults.hold({ path: '/data/get', query: 'view_id=42&' });
  // The move is confirmed while the answer with the event's present times is still held back, so
  // the page can't yet know the new length.
  await move(page, /.*Fitting/, 11, '14:00');
  event.release();
  // `task` is the live record, so it shows the save without another lookup. Three hours from 14:00
  // end at 17:00; the length that the page first saw would give 15:00.
  await expect.poll(() => [task.start, task.end]).toEqual(['2026-06-11 14:00:00', '2026-06-11 17:00:00']);
});

journey(
  'an event stays where the user has moved it last, however slow the first move was',
  async ({ page, server }) => {
    const { db, faults } = server.world;
    const times = { start: '2026-06-10 09:00:00', end: '2026-06-10 10:00:00' };
    const task = db.insert('task', { company: 1, title: 'Fitting', state: 'open', ...times });
    await sign_in(page, server.url);
    await open_route(page, 'Calendar', 'Work');
    await page.getByRole('button', { name: /^Move .*Fitting/ }).waitFor();
    // The `&` at the end of the query keeps the fault from matching a longer number that begins
    // with 42.
    const event = faults.hold({ path: '/data/get', query: 'view_id=42&' });
    // Both moves stay on the 10th and change only the time, so the row remains in the list for the
    // second one.
    await move(page, /.*Fitting/, 10, '14:00');
    await move(page, /.*Fitting/, 10, '16:00');
    // The second move must arrive while the first answer is still held. Only then can the release
    // show whether the first move comes after it.
    await expect.poll(() => task.start).toBe('2026-06-10 16:00:00');
    event.release();
    // The app would send the first move as soon as it has the answer, before the list appears.
    await open_route(page, 'Tasks');
    await page
      .getByRole('checkbox', { name: /^Select / })
      .first()
      .waitFor();
    // The value was right before the release as well. The wait for the other list gives a late
    // 14:00 the time to overwrite it.
    expect(task.start).toBe('2026-06-10 16:00:00');
  },
);

journey('one press too many on "OK" empties no date', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await button(page, 'New event').click();
  const due = page.getByRole('combobox', { name: 'Due' });
  // The due date must have its default first, or the last check couldn't tell an emptied field
  // from one that was never filled.
  await expect.poll(() => due.getAttribute('aria-valuetext')).toBeTruthy();
  await page.getByRole('combobox', { name: 'Start' }).click();
  // The place is measured once, after the button has come to rest. Later presses go to these
  // coordinates, whatever lies there by then, like those of a finger that doesn't move.
  const { x, y, width, height } = await still_box(button(page, 'OK'));
  const press_there = () => page.mouse.click(x + width / 2, y + height / 2);
  // The picker of each date opens after the one before.
  for (const next of ['End', 'Due']) {
    await press_there();
    await still_box(page.getByRole('dialog', { name: next }));
  }
  // This press falls on the same spot while the picker of "Due" is open. Whatever it hits, the
  // field must keep a value.
  await press_there();
  expect(await due.getAttribute('aria-valuetext')).toBeTruthy();
});

journey('after a visit is saved for another day, the calendar shows that day', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await button(page, 'New event').click();
  await page.getByRole('combobox', { name: 'State' }).getByText('Open').waitFor();
  await field(page, 'Title').fill('Visit to Rossi');
  await field(page, 'Start').click();
  await day(page, 24, page.getByRole('dialog', { name: 'Start' })).click();
  await button(page, 'OK').click();
  // "OK" in the start's picker opens the one for the end, which would otherwise lie over "Save".
  await page.getByRole('dialog', { name: 'End' }).getByRole('button', { name: 'Close' }).click();
  await button(page, 'Save').click();
  // Nobody pressed the 24th in the calendar itself, so this heading can only come from the saved
  // event.
  await page.getByRole('heading', { name: / 24,/ }).waitFor();
  await page
    .getByRole('button', { name: /Visit to Rossi/ })
    .first()
    .waitFor();
});

journey("a picker that is already open shows the server's late value", async ({ page, server }) => {
  // As if the server fills in the end from the start.
  await page.route(/view\/fields\?.*view_id=41\b/, async route => {
    // The real answer is fetched and only the `start` field is altered, so the form asks the
    // server whenever the start changes.
    const fields: { name: string; on_change_method?: boolean }[] = await (await route.fetch()).json();
    await route.fulfill({
      json: fields.map(each => (each.name === 'start' ? { ...each, on_change_method: true } : each)),
    });
  });
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await day(page, 15).click();
  // The new event first asks what follows from its own default start.
  await Promise.all([page.waitForResponse(/data\/on_change/), button(page, 'New event').click()]);
  await field(page, 'Title').fill('Bicycle');
  // The end is on the day after the start, so the picker must take over the date as well as the
  // time.
  const end = await stored(page, 16, 10, 45);
  // This is set only after the form's first question was answered. Earlier, it would have caught
  // that one instead.
  const answer = server.world.faults.hold({ path: '/data/on_change', body: { end } });
  await field(page, 'Start').click();
  const picker = (name: string) => page.getByRole('dialog', { name });
  await picker('Start').getByLabel('Time').fill('10:15');
  await button(page, 'OK').click();
  await answer.ready;
  // The picker must be open before the release. Otherwise it would simply open with the new value,
  // and the late case wouldn't be tested.
  await picker('End').waitFor();
  answer.release();
  await expect.poll(() => picker('End').getByLabel('Time').inputValue()).toBe('10:45');
  await button(page, 'OK').click();
  await picker('Due').getByRole('button', { name: 'Close' }).click();
  await button(page, 'Save').click();
  await expect.poll(() => server.world.db.all('task').at(-1)).toMatchObject({ title: 'Bicycle', end });
});

journey('an event stays when the server refuses to move it', async ({ page, server }) => {
  const { db, faults } = server.world;
  const start = await stored(page, 12, 9);
  const values = { company: 1, title: 'Meeting', state: 'open', start, end: await stored(page, 12, 10) };
  const { id } = db.insert('task', values);
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await day(page, 12).click();
  // Only one save is refused, so the later one with the new title goes through.
  faults.add({ path: '/data/save', status: 400, error: 'The month is closed', times: 1 });
  await move(page, /09:00 Meeting/, 13, '09:00');
  await page.getByText('The month is closed').waitFor();
  await page.getByText('The move was undone.').waitFor();
  // The row is back on the 12th without another press on that day.
  await page.getByRole('button', { name: /^09:00 Meeting/ }).click();
  await field(page, 'Title').fill('Long meeting');
  await button(page, 'Save').click();
  await page.getByRole('button', { name: /^09:00 Long meeting/ }).waitFor();
  // The unchanged start shows that the later save didn't carry along the refused 13th.
  expect(db.get('task', id)).toMatchObject({ title: 'Long meeting', start });
});

journey('a locked event has no button to move it, and “+” covers no event', async ({ page, server }) => {
  // At noon, the UTC date and the local date are the same in zones less than twelve hours from
  // UTC.
  const date = (await stored(page, 12, 12)).slice(0, 10);
  // Eleven deliveries on one day make a long list. Only the first, with the carrier `sea`, is
  // expected to be locked.
  for (let number = 1; number < 12; number++) {
    const values = { company: 1, name: `Load ${number}`, carrier: number === 1 ? 'sea' : 'own' };
    server.world.db.insert('delivery', { ...values, first_day: date, last_day: date });
  }
  await sign_in(page, server.url);
  await open_route(page, 'Deliveries', 'Warehouse');
  await day(page, 12).click();
  await button(page, 'Load 1').waitFor();
  // Once another row has its button, a count of zero for the first row can't merely mean that the
  // buttons aren't there yet.
  await button(page, 'Move Load 2').waitFor();
  expect(await button(page, 'Move Load 1').count()).toBe(0);
  const add = (await button(page, 'New event').boundingBox())!;
  // Climbs from a row to the nearest ancestor that scrolls, and takes the lower edge of that box.
  // The rows themselves may reach further down, out of sight.
  const end_of_list = await button(page, 'Load 1').evaluate(row => {
    let list = row.parentElement!;
    while (getComputedStyle(list).overflowY !== 'auto') list = list.parentElement!;
    return list.getBoundingClientRect().bottom;
  });
  // Both numbers are measured from the top of the window. If the list ends where the button begins
  // or above it, no scroll position can put a row under the button.
  expect(end_of_list).toBeLessThanOrEqual(add.y);
});

journey('a read-only calendar lists the events of the chosen month', async ({ page, server }) => {
  const [now, next] = ['June 2026', 'July 2026'];
  for (const [name, day] of [
    [now, '2026-06-01'],
    [next, '2026-07-01'],
  ]) {
    const days = { first_day: day, last_day: day };
    server.world.db.insert('delivery', { company: 1, name: `Goods of ${name}`, carrier: 'own', ...days });
  }
  await sign_in(page, server.url);
  await open_route(page, 'Delivery plan', 'Warehouse');
  await page.getByRole('heading', { name: now }).waitFor();
  await page.getByText(`Goods of ${now}`).waitFor();
  expect(await page.getByText(`Goods of ${next}`).count()).toBe(0);
  // The fault is set after June has loaded, so it hits the search for July, and it is used up
  // before "Try again".
  server.world.faults.add({ path: '/data/get', query: 'view_id=48&', error: 'Closed for lunch', times: 1 });
  await button(page, 'Next month').click();
  await page.getByRole('heading', { name: next }).waitFor();
  // The next month failed to load. The events of the month before must not appear in their place.
  await button(page, 'Try again').click();
  await page.getByText(`Goods of ${next}`).waitFor();
  expect(await page.getByText(`Goods of ${now}`).count()).toBe(0);
});

journey('no control lies in another, so that screen readers find each of them', async ({ page, server }) => {
  const start = await stored(page, 15, 9);
  server.world.db.insert('task', { company: 1, title: 'Call', state: 'open', start, end: null });
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await day(page, 15).click();
  await page.getByRole('checkbox', { name: /Call$/ }).waitFor();
  // This finds elements with an explicit `role` inside a button. It means something only now that
  // the row with its checkbox is there.
  expect(await page.locator('button [role]').count()).toBe(0);
  await open_menu(page);
  // In a "navigation", unlike a "menu", screen readers know buttons and the current entry.
  const menu = page.getByRole('navigation');
  await menu.getByRole('button', { name: 'Work', expanded: true }).waitFor();
  expect(await menu.locator('[aria-current=page]').allTextContents()).toEqual(['Calendar']);
});

journey('a phone in landscape can scroll to the last days of a month', async ({ page, server }) => {
  await page.setViewportSize({ width: 740, height: 360 });
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  // The wheel acts on what lies under the pointer, so the pointer must be over the calendar first.
  await day(page, 1).hover();
  await page.mouse.wheel(0, 400);
  await expect
    .poll(async () => {
      // Every month has a 28th. Its lower edge must come above the window's height of 360, and the
      // poll allows for scrolling that takes a moment.
      const { y, height } = (await day(page, 28).boundingBox())!;
      return y + height;
    })
    .toBeLessThan(360);
});

journey(
  'marks the days of the next month that stand in the last week, with one search',
  async ({ page, server }) => {
    // June 30, 2026 is a Tuesday, so its week runs on to Saturday, July 4, whether weeks begin on
    // Sunday or on Monday.
    const start = '2026-07-04 10:00:00';
    server.world.db.insert('task', { company: 1, title: 'A wedding', state: 'open', start, end: start });
    await sign_in(page, server.url);
    await open_route(page, 'Calendar', 'Work');
    const dots = page.getByRole('gridcell', { name: /July 4,/ }).locator('> :last-child > *');
    await expect.poll(() => dots.count()).toBe(1);
    const searches = server.world.requests.filter(
      ({ path, query }) => path === '/data/get' && query.includes('view_id=42&'),
    );
    // The dot is there by now, so the one search must have covered the days of July too.
    expect(searches).toHaveLength(1);
  },
);

journey('the chosen day stays while the user looks at other months', async ({ page, server }) => {
  const start = await stored(page, 15, 9);
  server.world.db.insert('task', { company: 1, title: 'In the middle', state: 'open', start, end: start });
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await day(page, 15).click();
  const event = page.getByRole('checkbox').first();
  await event.waitFor();
  // The label of the first row is kept as text, to be compared after the month has changed.
  const [name, heading] = [
    await event.getAttribute('aria-label'),
    page.getByRole('heading', { name: /\b15,/ }),
  ];
  await heading.waitFor();
  await button(page, 'Next month').click();
  await expect
    .poll(() => server.world.requests.filter(({ path }) => path === '/data/get').length)
    .toBeGreaterThan(2);
  // Nothing on the page announces that the list stays as it is, so the test gives a wrong change
  // half a second to appear.
  await page.waitForTimeout(500);
  expect([await heading.count(), await event.getAttribute('aria-label')]).toEqual([1, name]);
  // "Today" chooses today, also when another day of the same month was chosen.
  await heading.locator('..').getByText('Today').click();
  await heading.waitFor({ state: 'detached' });
});

journey('a month that failed to load shows an error, not an empty list', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  // June must be loaded before the fault is set, or the fault would hit that search instead of the
  // one for July.
  await page.getByRole('checkbox').first().waitFor();
  // A refusal: after other failures, the app tries again by itself, perhaps before the press.
  server.world.faults.add({ path: '/data/get', query: 'view_id=42&', error: 'Closed for lunch', times: 1 });
  await button(page, 'Next month').click();
  await page.getByText("The records couldn't be loaded").waitFor();
  expect(await page.getByText('No records to show').count()).toBe(0);
  await button(page, 'Try again').click();
  await page.getByText("The records couldn't be loaded").waitFor({ state: 'detached' });
});

journey('"Select all" and "Delete" affect only the day that is shown', async ({ page, server }) => {
  const { db } = server.world;
  const insert = async (title: string, number: number) =>
    db.insert('task', {
      company: 1,
      title,
      state: 'open',
      start: await stored(page, number, 9),
      end: null,
    });
  const [first, second, other] = [
    await insert('First call', 15),
    await insert('Second call', 15),
    await insert('Another day', 16),
  ];
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  // A selection on the 16th comes first, to show that a change of day drops it. If it survived,
  // "Delete" could reach an event that is out of sight.
  await day(page, 16).click();
  await page.getByRole('checkbox', { name: /Another day/ }).click();
  await page.getByText('1 selected').waitFor();
  await day(page, 15).click();
  await page.getByText('1 selected').waitFor({ state: 'detached' });

  const before = db.all('task').length;
  await page.getByRole('checkbox', { name: /First call/ }).click();
  await button(page, 'Select all').click();
  // The day may hold other events than the two inserted here, so the number is read from the page:
  // `3 selected` gives 3.
  const chosen = Number((await page.getByText(/^\d+ selected$/).innerText()).split(' ')[0]);
  await button(page, 'Delete').click();
  const question = page.getByRole('dialog');
  await question.getByText(`${chosen} records`).waitFor();
  await question.getByRole('button', { name: 'OK' }).click();
  await page.getByRole('checkbox', { name: /First call/ }).waitFor({ state: 'detached' });
  expect([first.id, second.id].map(id => db.get('task', id))).toEqual([undefined, undefined]);
  // Exactly as many records are gone as the question announced, and the event of the other day
  // isn't among them.
  expect([db.get('task', other.id)?.title, db.all('task').length]).toEqual(['Another day', before - chosen]);
});

journey('an event that is created while its month loads appears once', async ({ page, server }) => {
  const start = '2026-07-15 10:00:00';
  server.world.db.insert('task', { company: 1, title: 'Of the month', state: 'open', start, end: start });
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await page.getByRole('checkbox').first().waitFor();
  // The server reads the month before the event is created, but the response arrives afterwards.
  let arrive = () => {};
  // The promise runs its function at once, so `arrive` is already the real `resolve` when the
  // route needs it.
  const made = new Promise<void>(resolve => {
    arrive = resolve;
  });
  const hold = async (route: Route) => {
    // Fetching before the wait fixes the content of the answer: it can't contain the event that is
    // created in the meantime.
    const response = await route.fetch();
    await made;
    await route.fulfill({ response });
  };
  // Only the first search after this line is held. Those that follow, such as one after the save,
  // pass freely.
  await page.route(/data\/get/, hold, { times: 1 });
  await button(page, 'Next month').tap();
  await day(page, 15).tap();
  await button(page, 'New event').tap();
  await page.getByRole('combobox', { name: 'State' }).getByText('Open').waitFor();
  await field(page, 'Title').fill('Stocktaking');
  await button(page, 'Save').tap();
  const event = (title: string) => page.getByRole('button', { name: new RegExp(`^\\d\\d:\\d\\d ${title}`) });
  // The new event must show while the month's answer is still on hold.
  await event('Stocktaking').waitFor();
  arrive();
  // This event exists only in the server's data, so its row shows that the late answer was taken
  // in. Only then is the count below worth checking.
  await event('Of the month').waitFor();
  expect(await event('Stocktaking').count()).toBe(1);
});
