/*
 * Drives the app in a browser with taps, clicks and keys, and checks which of them take effect
 * when they come in quick succession, while a text field has the focus, or while a request is
 * still running. The journeys act through the page, but set up and check their results mostly on
 * the records in `server.world`. Double presses go through `press_twice`, which sets the gap
 * between the touches by their time stamps and throws if the second target is more than 35 points
 * away. Where nothing may happen, a journey first waits a fixed time, because an absence can't be
 * polled for.
 */
import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { add_days } from '../devserver/db/domain.ts';
import {
  button,
  choose_file,
  choose_in_menu,
  expect,
  field,
  journey,
  open_route,
  open_sale,
  open_specimen,
  pick,
  press_as_on_a_phone,
  press_twice,
  results,
  sign_in,
} from './harness.ts';

async function open_task(page: Page, title: string) {
  // By a click, as a quick touch on a row that has just moved up doesn't count.
  await page.getByRole('button', { name: title, exact: true }).filter({ visible: true }).click();
  // The form may still show another record or none, so the callers may type only after the title
  // has arrived.
  await expect.poll(() => field(page, 'Title').inputValue()).toBe(title);
}

journey('"Save" stores a number that is still being typed', async ({ page, server }) => {
  // The journey keeps these record objects and reads them again after the save, so it relies on
  // the server changing them in place.
  const [task, other] = server.world.db.all('task').filter(({ state }) => state === 'open');
  await sign_in(page, server.url);
  await press_as_on_a_phone(page);
  await open_route(page, 'Tasks', 'Work');
  await open_task(page, task!.title);
  await field(page, 'Progress %').tap();
  await page.keyboard.type('100');
  await button(page, 'Save').tap();
  // Storing 100 also moves the task from "open" to "done", so the poll waits until both values are
  // there.
  await expect.poll(() => [task!.progress, task!.state]).toEqual([100, 'done']);
  // The field still has the focus. Leaving it must not count as a new edit.
  await page.getByText('Task', { exact: true }).first().waitFor();
  await button(page, 'Back to the list').tap();
  await open_task(page, other!.title);
  // Neither the progress field of the first task nor an input of the second one may have the focus
  // now.
  expect(await page.evaluate(() => document.activeElement?.tagName)).not.toBe('INPUT');
});

journey('a date picker stays closed over the next record', async ({ page, server }) => {
  const { db } = server.world;
  const [task, other] = db.all('task').filter(({ state }) => state === 'open');
  // The date is set before the user signs in, so the app can only load this value. The picker then
  // opens in March 2026, whose 31st is a Tuesday, so its last row also holds Thursday, April 2.
  task!.due = '2026-03-10';
  await sign_in(page, server.url);
  await press_as_on_a_phone(page);
  await open_route(page, 'Tasks', 'Work');
  await open_task(page, task!.title);
  // After a choice in "End", the app opens the picker of the next field, which is "Due".
  await field(page, 'End').tap();
  await page.getByRole('dialog', { name: 'End' }).getByText('OK').tap();
  const picker = page.getByRole('dialog', { name: 'Due' });
  // The last week of March ends in April, and its days can be picked, too.
  await picker.getByRole('gridcell', { name: /April 2,/ }).tap();
  await picker.waitFor({ state: 'detached' });
  await button(page, 'Save').tap();
  await expect.poll(() => task!.due).toBe('2026-04-02');
  await button(page, 'Back to the list').tap();
  await open_task(page, other!.title);
  // The wait gives a picker that opens late the time to appear. Without it, the count could be 0
  // too early.
  await page.waitForTimeout(300);
  expect(await page.getByRole('dialog').count()).toBe(0);
});

journey('the return key starts a search, and its filter shows the operator', async ({ page, server }) => {
  await sign_in(page, server.url);
  await press_as_on_a_phone(page);
  await open_route(page, 'Sales', 'Sales and customers');
  const chips = page.getByRole('button', { name: /^Remove filter/ }).filter({ visible: true });
  await button(page, 'Filters').filter({ visible: true }).tap();
  await button(page, '+ Add filter').tap();
  await page.getByRole('dialog').last().getByText('Total', { exact: true }).tap();
  const sheet = page.getByRole('dialog', { name: 'Search' });
  await sheet.getByRole('combobox', { name: 'Choose operator' }).last().tap();
  await page.getByRole('dialog').last().getByText('>', { exact: true }).tap();
  await sheet.getByLabel('Total', { exact: true }).last().tap();
  await page.keyboard.type('4000');
  // The number is still being typed here, and no other control has taken the focus. The key alone
  // has to take the value over, start the search and close the sheet.
  await page.keyboard.press('Enter');
  await sheet.waitFor({ state: 'detached' });
  // The pattern is open at the end, so decimals may follow the amount.
  await expect.poll(() => chips.allTextContents()).toEqual([expect.stringMatching(/^Total > € 4000/)]);
  const { db } = server.world;
  // The expected count comes from the database, with the same strict comparison as the filter: a
  // sale of exactly 4000 doesn't count. Sales of other companies are left out, as the list must
  // not show them.
  const found = db
    .all('sale')
    .filter(sale => sale.company === 1 && Number(db.value('sale', sale, 'total')) > 4000);
  await results(page, found.length).waitFor();
});

/** On a screen of this size, buttons of a dialog lie above those of the list behind, as on many phones. */
const tall_phone = { width: 412, height: 915 };

// Steps that only lead to a double press use `click`, which the app never takes for a double press.

/** Waits long enough for an unwanted second press to have an effect. */
const nothing_follows = (page: Page) => page.waitForTimeout(500);

// Each gap runs the whole chain of double presses below. The sale has to stay a draft until the
// last of them, since "Confirm" is the button that the second touches aim at.
journey.for([400, 600])(
  'a second press within %i ms neither confirms a deletion nor starts a workflow step that just appeared',
  async (after, { open, server }) => {
    const page = await open({ viewport: tall_phone });
    const { db } = server.world;
    const sale = db.get('sale', 1)!;
    const lines = () => db.all('sale.line').filter(line => line.sale === 1).length;
    const before = lines();
    // A locator is looked up anew at each use, so this one serves the question about the sale, the
    // one about its line and the one that "Deliver" opens.
    const question = page.getByRole('dialog').getByRole('button', { name: 'OK' });
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');

    await page.getByRole('button', { name: /^Actions S-0001/ }).tap();
    // The first touch lands low and to the right in the option, so that "OK" appears within the
    // reach that `press_twice` allows. Had the second touch counted, the sale would be gone.
    await press_twice(page, page.getByRole('option', { name: 'Delete' }), question, {
      x: 0.7,
      y: 0.95,
      after,
    });
    await nothing_follows(page);
    expect(db.get('sale', 1)).toBeTruthy();
    await button(page, '< Back').tap();

    await page.getByText('S-0001 -').tap();
    await button(page, 'More: Total').click();
    await page.getByRole('menuitem', { name: 'New comment' }).click();
    // "Cancel" closes the dialog and uncovers the "Confirm" of the form behind it, which the
    // second touch then hits.
    await press_twice(page, button(page, 'Cancel'), button(page, 'Confirm'), { x: 0.8, y: 0.5, after });
    await nothing_follows(page);
    expect(sale.state).toBe('draft');

    await button(page, 'More: Total').click();
    await page.getByRole('menuitem', { name: 'New Attachment' }).click();
    const photo = readFileSync('src/assets/favicon.png');
    // The ending of the file name decides the type that `choose_file` hands over, so it has to fit
    // the content, which is a real PNG image.
    await choose_file(page, page.getByRole('option', { name: 'Choose from gallery' }), 'pallet.png', photo);
    await press_twice(page, button(page, 'Use photo'), button(page, 'Confirm'), { after });
    await nothing_follows(page);
    expect(sale.state).toBe('draft');

    await page.getByRole('button', { name: /^Lines/ }).tap();
    await page
      .getByRole('checkbox', { name: /^Select / })
      .filter({ visible: true })
      .first()
      .tap();
    const removal = button(page, 'Delete').last();
    const { y } = (await removal.boundingBox())!;
    await page.mouse.move(200, 600);
    // This scrolls the button to a height of about 415, near the place where the question shows
    // its "OK". With y = 700, the wheel turns by 285, and 700 - 285 = 415. The mouse was moved
    // first because the wheel scrolls what lies under it, and `press_twice` waits until the button
    // stands still.
    await page.mouse.wheel(0, y - 415);
    await press_twice(page, removal, question, { after });
    await nothing_follows(page);
    await button(page, '< Back').tap();
    expect(lines()).toBe(before);

    // Another user has confirmed the sale meanwhile. After the refusal, "Deliver" replaces "Confirm".
    sale.state = 'confirmed';
    await press_twice(page, button(page, 'Confirm'), button(page, 'Deliver'), { after });
    await nothing_follows(page);
    // "Deliver" asks a question before it acts, as the last step shows, so the state alone
    // wouldn't reveal a press that got through.
    expect(await page.getByRole('dialog').count()).toBe(0);
    expect(sale.state).toBe('confirmed');
    // A later press on the same button works.
    await button(page, 'Deliver').tap();
    await question.waitFor();
  },
);

journey('an arrow over a row of buttons scrolls the row, and presses no button', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await page
    .getByRole('checkbox', { name: /^Select S-/ })
    .first()
    .tap();
  const last = button(page, 'Delete');
  const place = async () => (await last.boundingBox())!.x;
  const before = await place();
  // The row and its arrow end where "Select all" begins.
  const { x, y, height } = (await button(page, 'Select all').boundingBox())!;
  // The arrow is hit 18 points to the left of "Select all", at half its height. If that button
  // begins at 300, the tap lands at 282.
  await page.touchscreen.tap(x - 18, y + height / 2);
  await expect.poll(place).toBeLessThan(before);
  // At the end of the row, further quick presses must not reach the last button.
  for (let further = 5; further; ) {
    await page.mouse.click(x - 18, y + height / 2);
    // A click counts as a further one only when the left edge of "Delete" has passed the place of
    // the click. With the arrow at 282, clicks while the button begins at 320 leave the counter at
    // 5, and from 281 on each one lowers it. So five clicks are sure to come after the row has
    // scrolled that far.
    if ((await place()) < x - 18) further--;
  }
  await nothing_follows(page);
  expect(await page.getByRole('dialog').count()).toBe(0);
});

journey.for([400, 600])(
  "a second press within %i ms picks no customer and no day, and doesn't stop an agent",
  async (after, { open, server }) => {
    const page = await open({ viewport: tall_phone });
    const { agents, db } = server.world;
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await button(page, 'New').filter({ visible: true }).tap();
    const customer = page.getByRole('combobox', { name: 'Customer', exact: true });
    await press_twice(page, customer, page.getByRole('option').nth(3), { after });
    await nothing_follows(page);
    await button(page, 'Close').tap();
    // The name of a chosen customer would bring at least three word characters in a row, so their
    // absence shows that the field is still empty.
    expect((await customer.textContent())?.trim()).not.toMatch(/\w{3}/);

    const { today } = db;
    const delivery = db.insert('delivery', {
      company: 1,
      name: 'A quick one',
      carrier: 'own',
      first_day: today,
      // The test may run around midnight.
      last_day: add_days(today, 1),
    });
    await open_route(page, 'Deliveries', 'Warehouse');
    // A press on any of these days would close the picker, also on today.
    const days = page.getByRole('dialog').getByRole('gridcell', { disabled: false });
    await press_twice(page, button(page, 'Move A quick one'), days, { after });
    await nothing_follows(page);
    await button(page, 'Close').tap();
    expect(delivery.first_day).toBe(today);

    // The agent must still be at work when the journey looks for "Stop" at the end, so this pace
    // keeps it from finishing earlier.
    agents.pace = 60_000;
    await button(page, 'Agent sessions').filter({ visible: true }).tap();
    await button(page, 'New session').tap();
    await page.getByRole('dialog').getByRole('button', { name: 'Operations' }).tap();
    await field(page, 'Message').fill('Work long');
    await press_twice(page, button(page, 'Send'), button(page, 'Stop'), { after });
    await nothing_follows(page);
    await button(page, 'Stop').waitFor();
    expect(await page.getByText('Stopped by the user').count()).toBe(0);
  },
);

journey.for([400, 600])(
  'a second press within %i ms beside the open menu presses nothing below it',
  async (after, { page, server }) => {
    const sale = server.world.db.get('sale', 1)!;
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await page.getByText('S-0001 -').tap();
    // The button is measured before the menu opens, as the area beside the menu will cover it.
    const confirm = (await button(page, 'Confirm').boundingBox())!;
    await button(page, 'Open menu').filter({ visible: true }).click();
    const beside = page.getByRole('button', { name: 'Close menu' });
    const { height, width } = (await beside.boundingBox())!;
    // `press_twice` wants a share of the target's height, not points. If the middle of "Confirm"
    // is at 666 and the area is 740 high, this gives 0.9. The touch then lands at the height of
    // the button, provided that the area starts at the top of the screen.
    const y = (confirm.y + confirm.height / 2) / height;
    await press_twice(page, beside, button(page, 'Confirm'), { x: (width - 15) / width, y, after });
    await nothing_follows(page);
    expect(sale.state).toBe('draft');
  },
);

/** Chooses the first option, and corrects the choice to the second at once. */
async function correct_at_once(page: Page, options: Locator) {
  // `press_twice` sends touches to bare coordinates and doesn't scroll, so the options have to be
  // in view before.
  await options.first().scrollIntoViewIfNeeded();
  // The touch at the right end keeps the way to a neighbour on the right short. If the options are
  // 80 wide and begin at 0 and 88, the touches land at 78.4 and 100, which is less than 35 points
  // apart.
  await press_twice(page, options.first(), options.nth(1), { x: 0.98, y: 0.5 });
  await expect.poll(() => options.nth(1).getAttribute('aria-checked')).toBe('true');
}

journey('quick presses on "Next record" and on options all count', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  // `evaluateAll` takes the rows that exist at that moment and doesn't wait, so the list has to be
  // loaded first.
  await page.getByText('S-0001 -').waitFor();
  const numbers = await page
    .getByRole('button', { name: /^Open S-/ })
    .evaluateAll(rows => rows.map(row => row.getAttribute('aria-label')!.match(/S-\d+/)![0]));
  await page.getByText(`${numbers[0]} -`).tap();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe(numbers[0]);
  const next = button(page, 'Next record');
  await press_twice(page, next, next);
  // Two steps from the first record lead to the third. If one press got lost, the form would show
  // `numbers[1]`.
  await expect.poll(() => field(page, 'Number').inputValue()).toBe(numbers[2]);

  await choose_in_menu(page, 'Total', 'New comment');
  const labels = page.getByRole('dialog', { name: 'New comment' }).getByRole('radio');
  await correct_at_once(page, labels);
  await button(page, 'Cancel').click();

  await open_specimen(page);
  const contacts = page.getByRole('radiogroup', { name: 'Linked record that depends' }).getByRole('radio');
  await correct_at_once(page, contacts);
});

journey('a second press on the same control takes the first one back', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  const boxes = page.getByRole('checkbox', { name: /^Select S-/ });
  const states = () => Promise.all([0, 1].map(place => boxes.nth(place).getAttribute('aria-checked')));
  await boxes.first().click();
  const wrong = page.getByRole('button', { name: /^S-/ }).nth(1);
  // While a record is selected, a press on another row selects that one instead of opening it. Two
  // presses must cancel each other out, so only the first box stays ticked.
  await press_twice(page, wrong, wrong);
  await expect.poll(states).toEqual(['true', 'false']);
  await boxes.first().click();

  const tab = page.getByRole('tab', { name: 'Done' });
  await press_twice(page, tab, tab);
  await expect.poll(() => tab.getAttribute('aria-selected')).toBe('false');

  await page.getByText('S-0001 -').click();
  const lines = page.getByRole('button', { name: /^Lines/ });
  await press_twice(page, lines, lines);
  await expect.poll(() => lines.getAttribute('aria-expanded')).toBe('false');
});

// Each pair holds the gap and the number of forms expected after it: at 400 ms the press is still
// ignored, at 600 ms it counts.
journey.for([
  [400, 0],
  [600, 1],
] as const)(
  '%i ms after a line was saved, a press on "New line" opens %i forms',
  async ([after, count], { open, server }) => {
    const page = await open({ viewport: { width: 390, height: 844 } });
    await sign_in(page, server.url);
    await open_sale(page, 'S-0002');
    // The buttons at the bottom appear last, and may scroll the form.
    await button(page, 'Confirm').waitFor();
    const add = button(page, 'New line');
    await add.click();
    const form = page.getByRole('dialog', { name: 'Sale line' });
    await pick(page, 'Product', 'Rooibos 1 kg');
    await press_twice(page, form.getByRole('button', { name: 'Save', exact: true }), add, { after });
    // For a count of 0, the poll below would succeed at once, before an unwanted form could open,
    // so this wait comes first.
    await nothing_follows(page);
    await expect.poll(() => form.count()).toBe(count);
  },
);

journey("a slow action shows that it runs, and further presses don't repeat it", async ({ page, server }) => {
  const { db, faults, requests } = server.world;
  const ended = (control: Locator) => expect.poll(() => control.getAttribute('aria-busy')).toBe('false');
  await sign_in(page, server.url);
  await open_route(page, 'Products', 'Warehouse');
  const [one, other] = db.all('product');
  const stocks = () => [one!.stock, other!.stock];
  const before = stocks();
  const select = async () => {
    for (const { name } of [one!, other!])
      await page.getByRole('checkbox', { name: new RegExp(`^Select ${name}`) }).click();
  };
  await select();
  const order = button(page, 'Order 100 more');
  // The server's answer is held back until `release`, so the second click surely falls into the
  // time when the action runs.
  const ordering = faults.hold('/actions/classmethod');
  await order.click();
  await expect.poll(() => order.getAttribute('aria-busy')).toBe('true');
  await order.click();
  ordering.release();
  await page.getByText('2 selected').waitFor({ state: 'detached' });
  // A repeated action would have added 200. A stock of 40 has to be 140 here, and 240 after the
  // next order, which shows that the button works again.
  expect(stocks()).toEqual(before.map(stock => stock + 100));
  // The action has cleared the selection, so the products are chosen again.
  await select();
  await order.click();
  await expect.poll(stocks).toEqual(before.map(stock => stock + 200));

  await open_sale(page, 'S-0001');
  const menu = button(page, 'Actions');
  const sending = faults.hold('/actions/send_mail');
  for (const _press of [1, 2]) {
    // In the second round the first request is still held, so choosing the same entry again must
    // not send another one.
    await menu.click();
    await page.getByRole('option', { name: 'Send by e-mail' }).click();
    await expect.poll(() => menu.getAttribute('aria-busy')).toBe('true');
  }
  sending.release();
  await page.getByText('Sent to the customer').first().waitFor();
  await ended(menu);
  expect(requests.filter(({ path }) => path === '/actions/send_mail').length).toBe(1);
});

journey("a text can't be changed while it is being sent", async ({ page, server }) => {
  const { db, faults, requests, workflows } = server.world;
  await sign_in(page, server.url);
  await press_as_on_a_phone(page);
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText('S-0001 -').tap();
  const write_on = async (sheet: Locator, label: string, send: string, path: string) => {
    const sending = faults.hold({ path, method: 'POST' });
    const text = sheet.getByRole('textbox', { name: label, exact: true });
    await text.tap();
    await page.keyboard.type('Known');
    await sheet.getByRole('button', { name: send, exact: true }).tap();
    // The request has to be on its way before more is typed, or the new words could rightly become
    // part of it.
    await sending.ready;
    // The keys go to whatever has the focus. That is still the text field, since the tap on the
    // button didn't take the focus away.
    await page.keyboard.type(' for years');
    expect(await text.inputValue()).toBe('Known');
    sending.release();
    await sheet.waitFor({ state: 'detached' });
  };
  await choose_in_menu(page, 'Total', 'New comment');
  await write_on(page.getByRole('dialog', { name: 'New comment' }), 'Comment', 'Comment', '/record/comments');
  expect(requests.filter(({ path }) => path === '/record/comments')).toHaveLength(1);

  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();
  // The approval dialog appears only after the credit check, so the workflow is made to go on
  // here.
  workflows.settle();
  await write_on(
    page.getByRole('dialog', { name: 'Approval' }),
    'Reason',
    'Approve',
    '/workflow/human_input/*',
  );
  expect(db.get('sale', 1)).toMatchObject({ state: 'confirmed', reason: 'Known' });
});

journey(
  'neither a tap nor a double click opens the record that has just moved up under it',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await page.getByRole('checkbox', { name: /^Select S-0001/ }).click();
    await button(page, 'Delete').click();
    const deletion = server.world.faults.hold('/data/delete');
    await button(page, 'OK').click();
    await deletion.ready;
    // The place is taken while the row still exists, as the next row will move there once the
    // deletion is answered.
    const place = (await page.getByText('S-0001 -').boundingBox())!;
    const tap = () => page.touchscreen.tap(place.x + 20, place.y + 5);
    // The browser's time stands still, so the tap comes at once, however slow the machine is.
    await page.evaluate(() => {
      // The fixed function becomes a property of the object itself and hides the inherited one.
      // Deleting that property later brings the real clock back.
      const now = performance.now();
      Object.assign(performance, { now: () => now });
    });
    deletion.release();
    await page.getByText('S-0001 -').waitFor({ state: 'detached' });
    await tap();
    await page.mouse.move(place.x + 20, place.y + 5);
    // A click count of 2 makes this the second click of a double click for the browser.
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    await nothing_follows(page);
    await page.getByText('S-0002 -').waitFor();
    await page.evaluate(() => Reflect.deleteProperty(performance, 'now'));
    // The clock runs again, and after this pause the same tap at the same place has to open the
    // record.
    await page.waitForTimeout(500);
    await tap();
    await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0002');
  },
);
