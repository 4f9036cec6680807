/*
 * Checks the lists of the app as a user meets them: filters, sorting, groups, pages, selections,
 * actions on rows, and recovery from failed loads. Expected results are worked out from the
 * server's own records, with `sales` for the data and `cards` for what the page shows. Where a
 * test needs special records or view designs from the start, it changes them before it signs in,
 * so that the app reads them. The page catches up with a delay, so checks wait or poll unless an
 * earlier wait has settled the state.
 */
import type { Page } from 'playwright-core';
import type { DevServer } from '../devserver/server.ts';
import { is } from '../devserver/views/build.ts';
import {
  button,
  drag_down,
  expect,
  field,
  journey,
  newest_first,
  open_route,
  pick,
  results,
  sign_in,
  still_box,
  tablet,
  the_bell,
} from './harness.ts';

/**
 * The pattern is anchored at the start, so other buttons of a row, such as "Open S-0001", are not
 * counted.
 */
const cards = (page: Page) => page.getByRole('button', { name: /^S-\d{4} - / });
/**
 * Worked out anew from the server's records at each call. A test that changes or deletes sales
 * must keep an earlier result if it still needs the old order. The records are the server's own,
 * so changing one here changes what the app will read.
 */
const sales = ({ world }: DevServer) =>
  newest_first(world.db.all('sale').filter(({ company }) => company === 1));

async function open_sales(page: Page, server: DevServer) {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  // Waits for a row, so that the caller's next step does not meet a list that is still empty.
  await page.getByText('S-0001', { exact: false }).first().waitFor();
}

/** Picks a day of an earlier month. Returns it in the form that the server stores. */
async function pick_day(page: Page, label: string, months_ago: number, place: number) {
  const box = page.getByRole('combobox', { name: label, exact: true });
  await box.click();
  const calendar = page.getByRole('dialog', { name: label });
  for (let month = 0; month < months_ago; month++)
    await calendar.getByRole('button', { name: 'Previous month' }).click();
  // `place` counts the cells of the calendar from 0 and is not the day of the month, so the caller
  // must use the returned date.
  await calendar.getByRole('gridcell').nth(place).click();
  await calendar.waitFor({ state: 'detached' });
  // The box gives month, day and year, so "03/14/2025" becomes "2025-03-14". With the year first,
  // plain string comparison puts dates in order.
  const [month, day, year] = (await box.getAttribute('aria-valuetext'))!.split('/');
  return `${year}-${month}-${day}`;
}

/** Pulls the list down, which refreshes it. */
const pull_down = (page: Page) => drag_down(page, 180, 300, 160);

journey('the user finds sales by date and customer, and sorts them', async ({ page, server }) => {
  await open_sales(page, server);
  await button(page, 'Filters').click();
  const from = await pick_day(page, 'From', 6, 10);
  const to = await pick_day(page, 'To', 1, 20);
  // Takes two customers who have at least one sale in the period, so that the search is sure to
  // find something for both.
  const [first, second] = server.world.db
    .all('party')
    .filter(({ id }) =>
      sales(server).some(sale => sale.party === id && sale.date >= from && sale.date <= to),
    );
  await pick(page, 'Customer', first!.name, second!.name);
  await pick(page, 'Sort by', 'Largest first');
  await button(page, 'Search').click();

  const total = (id: number) =>
    Number(server.world.db.value('sale', server.world.db.get('sale', id)!, 'total'));
  // Sorting is stable, so sales with equal totals stay newest first, and the list is expected to
  // do the same.
  const found = sales(server)
    .filter(({ party, date }) => [first!.id, second!.id].includes(party) && date >= from && date <= to)
    .sort((one, other) => total(other.id) - total(one.id))
    .map(({ number }) => number);
  await results(page, found.length).waitFor();
  // The number fills the first six characters of a card, as in "S-0001".
  const shown = async () => (await cards(page).allTextContents()).map(text => text.slice(0, 6));
  // A page holds 20 cards, so only the start of the expected list can be compared.
  await expect.poll(shown).toEqual(found.slice(0, 20));

  // A tab narrows the results further. The "x" of a filter removes only that filter.
  await page.getByRole('tab', { name: 'Done' }).click();
  const done = found.filter(number => sales(server).find(sale => sale.number === number)!.state === 'done');
  await results(page, done.length).waitFor();
  // A second press on the tab switches it off, so the count after the next step includes sales in
  // every state.
  await page.getByRole('tab', { name: 'Done' }).click();
  await button(page, 'Remove filter Customer').click();
  // The dates must still apply after the customer is gone.
  const of_all = sales(server).filter(({ date }) => date >= from && date <= to);
  await results(page, of_all.length).waitFor();
});

journey('a filter for a day finds all that begins on that day', async ({ page, server }) => {
  const { db } = server.world;
  const start = `${db.today} 00:00:00`;
  // One task at each end of the day. A filter that compared with midnight alone would find the
  // first and miss the second.
  for (const time of [start, `${db.today} 23:59:00`])
    db.insert('task', { company: 1, title: 'Call', state: 'open', start: time });
  // Counts the tasks that were there before as well as the two new ones. Done tasks are left out,
  // since the list is expected not to show them.
  const of_today = db
    .all('task')
    .filter(task => task.company === 1 && task.state !== 'done' && task.start?.startsWith(db.today));
  await sign_in(page, server.url);
  await open_route(page, 'Tasks', 'Work');
  const tasks = page.getByRole('checkbox', { name: /^Select / });
  await tasks.first().waitFor();
  await button(page, 'Filters').click();
  await button(page, '+ Add filter').click();
  await page.getByRole('option', { name: 'Start', exact: true }).click();
  // OK is pressed without choosing a day, so the dialog has to propose today for the count to be
  // right.
  await page.getByRole('dialog', { name: 'Start' }).getByRole('button', { name: 'OK' }).click();
  await button(page, 'Search').click();
  await expect.poll(() => tasks.count()).toBe(of_today.length);
});

journey('a card shows that it is pressed until the finger moves', async ({ page, server }) => {
  await open_sales(page, server);
  const card = cards(page).first();
  const look = () =>
    card.evaluate(part => {
      let opacity = 1;
      // Opacity is not inherited in CSS: a card inside a parent at 0.6 still reports 1 for itself.
      // Multiplying over all ancestors gives what the user sees, here 1 × 0.6 = 0.6.
      for (let at: Element | null = part; at; at = at.parentElement) opacity *= +getComputedStyle(at).opacity;
      return opacity;
    });
  const { x, y } = await still_box(card);
  // Playwright's own tap presses and releases in one go. The browser's debugging protocol allows a
  // finger to stay down, which this test needs.
  const session = await page.context().newCDPSession(page);
  const touch = (
    type: 'touchStart' | 'touchMove' | 'touchCancel',
    ...touchPoints: { x: number; y: number }[]
  ) => session.send('Input.dispatchTouchEvent', { type, touchPoints });
  await touch('touchStart', { x: x + 20, y: y + 20 });
  await expect.poll(look).toBe(0.6);
  // Too short a way for the browser to scroll.
  await touch('touchMove', { x: x + 20, y: y + 12 });
  await expect.poll(look).toBe(1);
  // Ends the touch without a tap, so the card is not opened.
  await touch('touchCancel');
});

journey('a list that was scrolled down shows a new search from its top', async ({ page, server }) => {
  await open_sales(page, server);
  const top = cards(page).first();
  // A card that has no box counts as -1, and so as not at the top.
  const is_at_top = async () => ((await top.boundingBox())?.y ?? -1) > 100;
  const read_on = async () => {
    await button(page, 'Next page').scrollIntoViewIfNeeded();
    // Makes sure that the list really was scrolled. Otherwise the later checks for the top would
    // pass without proving anything.
    expect(await is_at_top()).toBe(false);
  };
  await read_on();
  await page.getByRole('tab', { name: 'Done' }).click();
  await expect.poll(is_at_top).toBe(true);
  await read_on();
  await button(page, 'Filters').click();
  // A pick list goes back to its top with each typed letter, too.
  await page.getByRole('combobox', { name: 'Customer', exact: true }).click();
  const customers = page.getByRole('dialog', { name: 'Customer' });
  const first = customers.getByRole('checkbox').first();
  const search = customers.getByRole('searchbox');
  // The first row has to lie below the search box. Locators are looked up at each use, so after
  // typing this measures the first row of the new results.
  const is_in_sight = async () => (await first.boundingBox())!.y > (await search.boundingBox())!.y;
  await customers.getByRole('checkbox').last().scrollIntoViewIfNeeded();
  expect(await is_in_sight()).toBe(false);
  await search.fill('r');
  await expect.poll(is_in_sight).toBe(true);
  await button(page, 'OK').click();
  await pick(page, 'Sort by', 'Largest first');
  await button(page, 'Search').click();
  await expect.poll(is_at_top).toBe(true);
});

journey('the user groups sales by two fields and opens the groups', async ({ page, server }) => {
  // Changes two sales before the page opens. The first becomes a done sale without a salesperson,
  // for the inner group "–"; the second gets a state that must show up as a group "State:
  // archived".
  const alone = sales(server).find(({ state }) => state === 'done')!;
  alone.salesperson = null;
  sales(server).find(({ state }) => state === 'draft')!.state = 'archived';
  await open_sales(page, server);
  await button(page, 'Filters').click();
  await pick(page, 'Group By', 'State', 'Salesperson');
  // The grouping must take effect on closing the filters, without a press on "Search".
  await button(page, 'Close').click();
  await button(page, 'State: archived').waitFor();
  await button(page, 'Done').click();
  await page.getByRole('button', { name: 'Salesperson: –', expanded: false }).click();
  await cards(page).filter({ hasText: alone.number }).waitFor();
  // Skips the sale changed above, whose salesperson is null, and so leads to a second inner group
  // within "Done".
  const sale = sales(server).find(({ state, salesperson }) => state === 'done' && salesperson);
  const seller = server.world.db.get('employee', sale!.salesperson)!.name;
  await page.getByRole('button', { name: seller, expanded: false }).click();
  await cards(page).filter({ hasText: sale!.number }).waitFor();

  // Refreshing leaves the groups open.
  await pull_down(page);
  // Without this wait, the next check could see the rows from before the refresh.
  await page.getByRole('progressbar').waitFor({ state: 'detached' });
  await cards(page).filter({ hasText: sale!.number }).waitFor();
  // Closing the outer group must hide the cards of both inner groups, which were open.
  await button(page, 'Done').click();
  await expect.poll(() => cards(page).count()).toBe(0);
});

journey('actions apply to the selected sales, and a refresh shows new data', async ({ page, server }) => {
  // "Delete" has its own place in the bar, so this option must not add a second button.
  const remove = server.world.designs.edit(20).actions.find(({ name }) => name === 'delete')!;
  Object.assign(remove, { show_button: true });
  await open_sales(page, server);
  // Sales that are urgent already would not show whether the action worked. The result is kept,
  // because after the action this filter would no longer find the same sales.
  const chosen = sales(server)
    .filter(({ state, priority }) => state === 'draft' && priority !== 'urgent')
    .slice(0, 3);
  const card = (number: string) => page.getByRole('checkbox', { name: new RegExp(`^Select ${number}`) });
  for (const { number } of chosen) await card(number).click();
  await page.getByText('3 selected').waitFor();
  // They stay selected while the user looks at the notifications.
  await the_bell(page).click();
  await page.getByRole('heading', { name: 'Notifications' }).filter({ visible: true }).first().waitFor();
  const reads = () => server.world.requests.filter(({ path }) => path === '/data/get').length;
  const before = reads();
  await page.goBack();
  // A new read proves that the list was loaded again after the return. Only then does the check of
  // the selection show that it survives loading.
  await expect.poll(reads).toBeGreaterThan(before);
  await page.getByText('3 selected').waitFor();
  await button(page, 'Mark as urgent').click();
  await page.getByRole('dialog').getByRole('button', { name: 'OK' }).click();
  await expect
    .poll(() => chosen.map(({ id }) => server.world.db.get('sale', id)!.priority))
    .toEqual(['urgent', 'urgent', 'urgent']);

  // The next action is meant for other rows.
  await page.getByText('3 selected').waitFor({ state: 'detached' });
  await card(chosen[0]!.number).click();
  await page.getByText('1 selected').waitFor();
  // Playwright presses only if exactly one element matches, so a second "Delete" button would make
  // this step fail.
  await button(page, 'Delete').click();
  await page.getByRole('dialog').getByRole('button', { name: 'OK' }).click();
  await card(chosen[0]!.number).waitFor({ state: 'detached' });
  expect(server.world.db.get('sale', chosen[0]!.id)).toBeUndefined();

  // Changed on the server alone, so the new number can reach the page only by a fresh read.
  server.world.db.get('sale', chosen[1]!.id)!.number = 'S-9999';
  // The wheel acts on what lies under the pointer, so the mouse is moved over the list first. The
  // list has to be back at its top before it is pulled, which the poll below waits for.
  await page.mouse.move(180, 400);
  await page.mouse.wheel(0, -9999);
  const top = async () => (await cards(page).first().boundingBox())!.y;
  await expect.poll(top).toBeGreaterThan(150);
  await pull_down(page);
  await card('S-9999').waitFor();
});

journey(
  'a filter and selected rows stay when the user opens a row, returns, and looks something up elsewhere',
  async ({ page, server }) => {
    await open_sales(page, server);
    const { party } = sales(server).find(({ number }) => number === 'S-0001')!;
    const of_customer = sales(server).filter(sale => sale.party === party);
    await button(page, 'Filters').click();
    await pick(page, 'Customer', server.world.db.get('party', party)!.name);
    await button(page, 'Search').click();
    await results(page, of_customer.length).waitFor();
    const card = (name: RegExp) => page.getByRole('checkbox', { name });
    await card(/^Select S-0001/).click();
    await page.getByRole('button', { name: /^Open S-0001/ }).click();
    await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0001');
    await button(page, 'Back to the list').click();
    await page.getByText('1 selected').waitFor();
    await open_route(page, 'Today');
    await page.getByText('Sales to confirm').waitFor();
    // Not awaited here, as the request comes only with the next line. Waiting for it after that
    // line could miss a fast answer.
    const reading = page.waitForResponse(/data\/get.*view_id=20/);
    await open_route(page, 'Sales');
    await reading;
    await page.getByText('1 selected').waitFor();
    // Shows that the customer filter still applies after the list was read again, not just that a
    // row is still selected.
    expect(await cards(page).count()).toBe(of_customer.length);
  },
);

journey(
  'after a look at the sales of one customer, the menu leads back to the open sales',
  async ({ page, server }) => {
    await open_sales(page, server);
    await page.getByRole('tab', { name: 'Open' }).click();
    // The "Open" tab stands for two excluded states, not for one state of that name.
    const open = sales(server).filter(({ state }) => state !== 'done' && state !== 'cancelled').length;
    await results(page, open).waitFor();
    await open_route(page, 'Parties');
    await button(page, 'Actions Castro Tools').click();
    await page.getByRole('dialog', { name: 'Actions' }).getByText('Sales', { exact: true }).click();
    const party = server.world.db.all('party').find(({ name }) => name === 'Castro Tools')!.id;
    // Counts this customer's sales in every state, so the "Open" tab chosen before must not narrow
    // them.
    await results(page, sales(server).filter(sale => sale.party === party).length).waitFor();
    // The menu's entry is the current one, but the list shows only some of its records.
    await open_route(page, 'Sales');
    await results(page, open).waitFor();
    expect(await page.getByRole('tab', { name: 'Open' }).getAttribute('aria-selected')).toBe('true');
  },
);

journey('"Next record" leads past a sale that a colleague has deleted', async ({ page, server }) => {
  await open_sales(page, server);
  // Taken before the removal, since a later call would no longer contain the deleted sale.
  const [first, deleted, next] = sales(server);
  await page.getByText(`${first!.number} - `).click();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe(first!.number);
  // The list is already loaded, so the app still takes this sale for the next one. The first press
  // must land on a notice, and the second must go on from there.
  server.world.db.remove('sale', deleted!.id);
  await button(page, 'Next record').click();
  await page.getByText("This record can't be found").waitFor();
  await button(page, 'Next record').click();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe(next!.number);
});

journey('a list that fails to load keeps its rows and can be loaded again', async ({ open, server }) => {
  const page = await open({ viewport: tablet });
  // Here the server gives no answer at all, and the list must recover without help. The second
  // fault below is an answer with an error, after which the user has to press "Try again".
  server.world.faults.add({ path: '/data/get', drop: true });
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText("The server can't be reached").filter({ visible: true }).waitFor();
  // The list loads by itself once the server answers again.
  server.world.faults.clear();
  await cards(page).first().waitFor();

  server.world.faults.add({ path: '/data/get', error: 'Closed for lunch' });
  await page.getByRole('tab', { name: 'Done' }).click();
  await page.getByText("The records couldn't be loaded").waitFor();
  // The rows loaded earlier must stay, although the tab has changed.
  expect(await cards(page).count()).toBeGreaterThan(0);
  server.world.faults.clear();
  await button(page, 'Try again').filter({ visible: true }).click();
  await expect.poll(() => page.getByText("The records couldn't be loaded").count()).toBe(0);
});

journey('an action on many records shows its progress', async ({ page, server }) => {
  const { db, faults } = server.world;
  // Leaves 60 movements, which is the total that the progress text must show.
  for (const { id } of db.all('movement')) if (id > 60) db.remove('movement', id);
  await sign_in(page, server.url);
  await open_route(page, 'Stock movements', 'Warehouse');
  await page.getByRole('checkbox').first().click();
  await button(page, 'Select all').click();
  // The server stops twice on the way, each time for as many requests as a browser sends at once.
  const stops = [1, 2].map(() => {
    // The first fault lets 20 saves through and the second holds 6. So the first stop comes after
    // about 20 saves, which fits "[1-3]\d". Once released, 6 and 20 more make about 46, which fits
    // "[45]\d".
    faults.add({ path: '/data/save', times: 20 });
    return faults.hold({ path: '/data/save', times: 6 });
  });
  await button(page, 'Mark as checked').click();
  for (const far of [/Saving: [1-3]\d of 60/, /Saving: [45]\d of 60/]) {
    await page.getByText(far).waitFor();
    // Released only when its text was seen, so the progress cannot run past the pattern unnoticed.
    stops.shift()!.release();
  }
  await page.getByText(/^Saving/).waitFor({ state: 'detached' });
  await expect.poll(() => db.all('movement').every(({ checked }) => checked)).toBe(true);
});

journey('the user turns the pages of a long list', async ({ page, server }) => {
  await open_sales(page, server);
  // Until the last card of the page is there, the button below it moves.
  await page.getByText(`${sales(server)[19]!.number} - `).waitFor();
  await button(page, 'Next page').click();
  // With 20 sales to a page, index 19 is the last card of the first page and index 20 the first
  // card of the second.
  await page.getByText('21 – 40 / 120').waitFor();
  // The new page is shown from its top.
  const first = page.getByText(`${sales(server)[20]!.number} - `);
  // While the card is missing, the value is undefined, which fails the comparison, and the poll
  // tries again.
  await expect.poll(async () => (await first.boundingBox())?.y).toBeLessThan(300);
  await button(page, 'Previous page').click();
  await page.getByText('S-0001 - ').waitFor();

  // A grouped list has pages of groups. Here these are customers, of which there are fewer than sales.
  const customers = new Set(sales(server).map(({ party }) => party)).size;
  await button(page, 'Filters').click();
  await pick(page, 'Group By', 'Customer');
  await button(page, 'Search').click();
  // The exact match also shows that no total follows, unlike in "21 – 40 / 120" above.
  await page.getByText('1 – 20', { exact: true }).waitFor();
  await button(page, 'Next page').click();
  await page.getByText(`21 – ${customers}`, { exact: true }).waitFor();
  // The second page is the last one, so this needs between 21 and 40 customers in the data.
  expect(await button(page, 'Next page').isDisabled()).toBe(true);
});

journey("a card follows the conditions of its record, and can't change files", async ({ page, server }) => {
  const view = server.world.designs.edit(80);
  for (const field of view.fields) {
    // Both conditions tell when to hide, not when to show. The record whose `yes` is false must
    // lose the number here and the "Approve" button below.
    if (field.name === 'whole') field.invisible_if = is('yes', false);
    if (field.name === 'file') field.visible = true;
  }
  const step = { name: 'approve', description: 'Approve', visible: true, conditions: is('yes', false) };
  view.definition.workflow = { id: 1, name: 'checks', buttons: [step] };
  await sign_in(page, server.url);
  await open_route(page, 'Every kind of field', 'Samples');
  // The third download button means that all three records are drawn. The counts below do not wait
  // by themselves.
  await button(page, 'Download: File').nth(2).waitFor();
  // The conditions hide both in the second of the three records.
  expect(await page.getByText('Whole number: ').count()).toBe(2);
  expect(await button(page, 'Approve').count()).toBe(2);
  expect(await button(page, 'Remove file: File').count()).toBe(0);
});

journey("the field and the operator of a predefined filter can't be changed", async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Machines', 'Samples', 'Every kind of setting');
  await button(page, 'Filters').click();
  // Finds only boxes that are disabled, so one that could be changed would be missing from the
  // texts compared below.
  const fixed = page.getByRole('combobox', { name: /^Choose (field|operator)/, disabled: true });
  await fixed.first().waitFor();
  // Two filters, each with its field and its operator: "Name" with "Contain", and "Running" with
  // "=".
  expect(await fixed.allInnerTexts()).toEqual(['Name', 'Contain', 'Running', '=']);
});

journey('a list that waits for a search says so, and can show all records', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Find a machine', 'Samples', 'Every kind of setting');
  // This view opens with its filters already showing.
  await button(page, 'Close').click();
  await page.getByText('Nothing searched for yet').waitFor();
  // Answers a single read with an empty list, so "Show all" finds nothing. The read after "Clear
  // filters" gets the real records.
  server.world.faults.add({ path: '/data/get', query: 'view_id=504&', body: [], times: 1 });
  await button(page, 'Show all').click();
  await page.getByText('No results match your filters').waitFor();
  await button(page, 'Clear filters').click();
  await page.getByText('Old truck').waitFor();
});

journey('"Clear filters" also shows the sales that a tab has hidden', async ({ page, server }) => {
  // Leaves no done sale, so the "Done" tab comes up empty and offers "Clear filters".
  for (const sale of sales(server)) if (sale.state === 'done') sale.state = 'cancelled';
  await open_sales(page, server);
  await page.getByRole('tab', { name: 'Done' }).click();
  await button(page, 'Clear filters').click();
  await results(page, sales(server).length).waitFor();
});

journey('the parts that a button lists can be opened and edited', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Machines', 'Samples', 'Every kind of setting');
  await page.getByText('Bread oven').click();
  await button(page, 'Spare parts').click();
  await button(page, 'Open Belt').click();
  await field(page, 'Price').fill('15,75');
  await button(page, 'Save').last().click();
  await page.getByText('15,75').waitFor();
  // Typed with a decimal comma, the price must be stored as the number 15.75.
  expect(server.world.db.get('machine.part', 10)!.price).toBe(15.75);
});

journey(
  'several presses on "Next record" during a save lead to the next record only',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await page.getByText('S-0001 -').waitFor();
    const rows = page.getByRole('button', { name: /^Open S-/ });
    // Takes the order from the page itself. A label such as "Open S-0001" yields "S-0001".
    const [first, second] = await rows.evaluateAll(all =>
      all.map(row => row.getAttribute('aria-label')!.match(/S-\d+/)![0]),
    );
    await page.getByText(`${first} -`).click();
    await field(page, 'Comment').fill('Ring twice');
    const save = server.world.faults.hold('/data/save');
    await button(page, 'Save').click();
    // The save has to be under way before the presses begin, or they would not fall into it.
    await save.ready;
    for (let press = 0; press < 3; press++) await button(page, 'Next record').click();
    save.release();
    // Were each of the three presses counted, the form would move on to the fourth record.
    await expect.poll(() => field(page, 'Number').inputValue()).toBe(second);
  },
);
