/*
 * Plays users in a browser against a development server, mostly to check when the form of an
 * approval may open. "Confirm" starts a credit check that keeps running until the test calls
 * `settle` on the server's workflows, so each journey decides what the user is doing when the
 * question arrives. Outcomes are read from the page and straight from the records in `world.db`,
 * which the server changes in the same process. The last two journeys need no approval: one has
 * two users compete for a sale, the other folds groups and turns notebook pages.
 */
import type { Page } from 'playwright-core';
import type { DevServer } from '../devserver/server.ts';
import {
  button,
  expect,
  field,
  journey,
  open_menu,
  open_route,
  sign_in,
  tablet,
  the_bell,
} from './harness.ts';

/**
 * A locator is looked up anew at each use, so one kept in a variable can match the next approval
 * once the first has closed.
 */
const approval = (page: Page) => page.getByRole('dialog', { name: 'Approval' });

/** Presses a key again and again, until a dialog opens. From outside the page, a busy machine would make pauses. */
const type_until_dialog = (page: Page) =>
  page.evaluate(() => {
    // Events made by a script insert no text, so the focused field keeps its value while the app
    // hears a key every 100 ms. The call returns as soon as the interval is set, and the typing
    // goes on beside the test's next steps.
    const typing = setInterval(() => {
      if (document.querySelector('[role="dialog"]')) clearInterval(typing);
      else document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'x', bubbles: true }));
    }, 100);
  });

/** Ends the background steps, and waits until the app knows the questions that follow. */
async function end_steps(page: Page, { world }: DevServer) {
  // Listening starts before `settle`, or a quick answer could pass unnoticed. Answers without
  // "next_action" are skipped, because they carry no question yet. Tests that expect no dialog
  // need this wait: without it they would pass merely because the app had not heard of the
  // approval.
  const known = page.waitForResponse(
    async answer => answer.url().endsWith('/waits/status') && /next_action/.test(await answer.text()),
  );
  world.workflows.settle();
  await known;
}

/**
 * Waits for the field "Number", so that callers start on a loaded form and not on the list.
 */
async function open_first_sale(page: Page, ...categories: string[]) {
  await open_route(page, 'Sales', ...categories);
  await page.getByText('S-0001').first().click();
  await field(page, 'Number').waitFor();
}

journey('a sale goes through credit check, approval and delivery', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_first_sale(page, 'Sales and customers');
  // Reads the record again at each call, so every check sees the state of that moment.
  const sale = () => server.world.db.get('sale', 1)!;
  const editable = () => field(page, 'Comment').isEditable();

  // Nobody presses "Save" after this, so "Confirm" itself must send the typed text. The check on
  // the server's record below would find the old comment otherwise.
  await field(page, 'Comment').fill('Typed before');
  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();
  expect(sale()).toMatchObject({ state: 'checking', comment: 'Typed before' });
  await expect.poll(editable).toBe(false);
  // This count does not retry. It relies on the poll above, which has already waited until the
  // form is locked.
  expect(await button(page, 'Confirm').count()).toBe(0);

  server.world.workflows.settle();
  const form = approval(page);
  // The first press comes with an empty reason and must be turned down in the form. The same
  // dialog then takes the reason and the second press.
  await form.getByRole('button', { name: 'Approve', exact: true }).click();
  await page
    .getByText(/complete the required fields/)
    .first()
    .waitFor();
  await form.getByLabel('Reason', { exact: true }).fill('Good customer');
  await form.getByRole('button', { name: 'Approve', exact: true }).click();
  await form.waitFor({ state: 'detached' });
  expect(sale()).toMatchObject({ state: 'confirmed', reason: 'Good customer' });
  await expect.poll(editable).toBe(true);

  await button(page, 'Deliver').click();
  await page.getByRole('dialog').getByRole('button', { name: 'OK' }).click();
  expect(sale().state).toBe('done');
});

journey('an approval appears after a restart, and keeps its typed reason', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_first_sale(page, 'Sales and customers');
  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();

  // The reload drops what the page knew about the running check. The form must be locked again
  // from the server's data alone, and only then do the steps end.
  await page.reload();
  await the_bell(page).waitFor();
  await open_first_sale(page, 'Sales and customers');
  await expect.poll(() => field(page, 'Comment').isEditable()).toBe(false);
  server.world.workflows.settle();

  const form = approval(page);
  const reason = form.getByLabel('Reason', { exact: true });
  const approve = form.getByRole('button', { name: 'Approve', exact: true });
  await reason.fill('Known for years');
  // The fault stays until `clear`, so the press on "Approve" fails with a message. The dialog must
  // survive that with its text, since the second press sends the reason without typing it again.
  server.world.faults.add({ path: '/workflow/human_input/*', drop: 'before' });
  await approve.click();
  await page
    .getByText(/Can't reach the server/)
    .first()
    .waitFor();
  expect(await reason.inputValue()).toBe('Known for years');
  server.world.faults.clear();
  await approve.click();
  await form.waitFor({ state: 'detached' });
  expect(server.world.db.get('sale', 1)).toMatchObject({ state: 'confirmed', reason: 'Known for years' });
});

journey('an approval over the first page names the customer of its sale', async ({ page, server }) => {
  const { db, workflows } = server.world;
  const customer = String(db.get('party', db.get('sale', 1)!.party)!.name);
  await sign_in(page, server.url);
  await page.getByText(customer, { exact: true }).first().click();
  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();
  await button(page, 'Back to the list').click();
  // The steps may end only when the first page is back. Ended earlier, the approval could open
  // over the sale itself, where the customer's name proves nothing.
  await page.getByText('Sales to confirm').waitFor();
  workflows.settle();
  await approval(page).getByText(customer, { exact: true }).waitFor();
});

journey('several sales ask for their approval one after the other', async ({ page, server }) => {
  const { db, faults, requests, workflows } = server.world;
  const sales = ['S-0001', 'S-0002', 'S-0005'].map(number => db.all('sale').find(s => s.number === number)!);
  // Changes the stored parties before anyone signs in, so the credit check finds a limit of 1e9
  // for each customer of these sales.
  for (const { party } of sales) db.get('party', party)!.credit_limit = 1e9;
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  for (const { number } of sales)
    await page.getByRole('checkbox', { name: new RegExp(`^Select ${number}`) }).click();
  await button(page, 'Check credit').click();
  await page.getByText(/steps are running in the background/).waitFor();
  // From here each request takes at least 400 ms, so the questions of the three sales arrive while
  // the user is already busy with a form.
  faults.add({ path: '*', delay: 400 });
  workflows.settle();

  const answered: string[] = [];
  // The loop only counts the rounds. Which sale is asked about is read from the form, as the order
  // is left open: "S-0002 - Name" splits at the blanks and gives "S-0002".
  for (const _sale of sales) {
    const form = approval(page);
    const reason = form.getByLabel('Reason', { exact: true });
    await reason.waitFor({ timeout: 30_000 });
    const [number = ''] = (await form.getByText(/^S-\d+/).innerText()).split(' ');
    // 40 characters at 120 ms take about 4.8 s, long enough for many delayed answers to come in. A
    // form that was replaced or drawn afresh meanwhile would lose letters, which the next check
    // would show.
    await reason.pressSequentially(`For ${number}, whom we have known for years`, { delay: 120 });
    expect(await reason.inputValue()).toBe(`For ${number}, whom we have known for years`);
    await form.getByRole('button', { name: 'Approve', exact: true }).click();
    // The next approval may open at once under the same dialog name. Filtering by number waits for
    // this one to go, whichever dialog follows.
    await form.filter({ hasText: number }).waitFor({ state: 'detached' });
    answered.push(number);
  }
  // Sorting removes the order of arrival. The expected numbers are already ascending, and a sale
  // asked about twice would leave another one out.
  expect(answered.sort()).toEqual(sales.map(({ number }) => number));
  for (const { number, state, reason } of sales)
    expect([state, reason]).toEqual(['confirmed', `For ${number}, whom we have known for years`]);
  expect(requests.filter(({ path }) => path.endsWith('/cancel'))).toEqual([]);
});

journey('the form of an approval waits until the form of a line is closed', async ({ page, server }) => {
  const { db, workflows } = server.world;
  // Without locks the sale stays editable during the check, so a line can be opened and changed
  // while the steps run.
  workflows.locks = false;
  // The server asks the salesperson for the approval.
  db.get('sale', 1)!.salesperson = 1;
  await sign_in(page, server.url);
  await open_first_sale(page, 'Sales and customers');
  await page.getByRole('button', { name: /^Lines/ }).click();
  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();
  const line = db.all('sale.line').find(({ sale }) => sale === 1)!;
  await button(page, `Open ${db.rec_name('product', db.get('product', line.product)!)}`).click();
  const form = page.getByRole('dialog', { name: 'Sale line' });
  await form.getByLabel('Quantity', { exact: true }).fill('17');
  workflows.settle();
  // "attached" is enough, because the open form may cover the notice. The second after it gives an
  // approval that does not wait the time to show itself.
  await page.getByText('Waits for approval').first().waitFor({ state: 'attached' });
  await page.waitForTimeout(1000);
  // The form of the approval has its "Approve" button at the same place, so it must not appear now.
  await form.getByRole('button', { name: 'Save', exact: true }).click();
  await approval(page).getByLabel('Reason', { exact: true }).fill('Good customer');
  await approval(page).getByRole('button', { name: 'Approve', exact: true }).click();
  await approval(page).waitFor({ state: 'detached' });
  // Searches the notifications at each poll. Answering the approval must also mark the notice
  // about it as read.
  const asks = () =>
    server.world.notifications.find(({ title }) => title === 'S-0001 waits for your approval')!;
  await expect.poll(() => asks().is_read).toBe(true);
  // Saving the dialog of the line only put 17 into the form of the sale. This press sends it, and
  // `line` shows it because it is the stored record itself.
  await button(page, 'Save').click();
  await expect.poll(() => line.quantity).toBe(17);
});

// Both cases hold a list of choices open when the approval could appear. In the first, the steps
// end after the list has opened. In the second they end during typing, so the approval is already
// waiting when the list opens and the typing stops.
journey.for([
  ['picks a value', false],
  ['picks a value just after typing', true],
] as const)('the form of an approval waits while the user %s', async ([, types], { page, server }) => {
  const { workflows } = server.world;
  workflows.locks = false;
  await sign_in(page, server.url);
  await open_first_sale(page, 'Sales and customers');
  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();
  const has_arrived = page.getByText('Waits for approval').first();
  if (types) {
    // The keys go to the active element, so the field needs the focus before they start.
    await field(page, 'Comment').focus();
    await type_until_dialog(page);
    workflows.settle();
    await has_arrived.waitFor({ state: 'attached' });
  }
  await page.getByRole('combobox', { name: 'Salesperson', exact: true }).click();
  const list = page.getByRole('dialog', { name: 'Salesperson' });
  await list.getByLabel('Ben Tanaka', { exact: true }).waitFor();
  workflows.settle();
  await has_arrived.waitFor({ state: 'attached' });
  // The app takes the typing as over after a pause of 2.5 s.
  await page.waitForTimeout(types ? 3000 : 1000);
  // By now the pause has outlasted the limit for typing, 3 s against 2.5 s, so the open list alone
  // must hold the approval back. Picking a value closes it and lets the form through.
  expect(await approval(page).count()).toBe(0);
  await list.getByLabel('Ben Tanaka', { exact: true }).click();
  await approval(page).getByLabel('Reason', { exact: true }).waitFor();
});

journey('the form of an approval waits while the user types in another record', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_first_sale(page, 'Sales and customers');
  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();
  await open_route(page, 'Parties');
  await page.getByText('Bianchi Market').filter({ visible: true }).first().click();
  await field(page, 'Notes').fill('Rings at noon');
  await end_steps(page, server);
  // Goes to whatever has the focus. If a dialog had taken it, the "!" would be missing from the
  // notes.
  await page.keyboard.type('!');
  expect(await field(page, 'Notes').inputValue()).toBe('Rings at noon!');
  expect(await page.getByRole('dialog').count()).toBe(0);
  await open_route(page, 'Sales');
  await approval(page).getByLabel('Reason', { exact: true }).waitFor();
});

journey('an approval waits for its sale or a list, and for the main menu', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_first_sale(page, 'Sales and customers');
  await button(page, 'Confirm').click();
  await page.getByText(/Credit check is running/).waitFor();
  await button(page, 'Back to the list').click();
  await page.getByText('S-0004 -').click();
  // Makes sure that the other sale has replaced S-0001 in the form before the steps end, or the
  // approval would rightly open there.
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0004');
  await end_steps(page, server);
  await open_menu(page);
  await page.waitForTimeout(1000);
  expect(await approval(page).count()).toBe(0);
  await page.getByRole('navigation').getByRole('button', { name: 'Sales', exact: true }).click();
  await approval(page)
    .getByText(/^S-0001/)
    .waitFor();
});

journey(
  'an approval that is ready while the user reads a chat opens over the next list',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await open_first_sale(page, 'Sales and customers');
    // Taken from the form before the check starts, to compare the text of the approval with the
    // amount as the user saw it.
    const total = await field(page, 'Total').inputValue();
    await button(page, 'Confirm').click();
    await page.getByText(/Credit check is running/).waitFor();
    await button(page, 'Chat').first().click();
    await end_steps(page, server);
    await open_route(page, 'Sales');
    const form = approval(page).filter({ visible: true });
    await form.getByLabel('Reason', { exact: true }).waitFor();
    // Like the list, it names the customer and the amount.
    const { db } = server.world;
    const { name } = db.get('party', db.get('sale', 1)!.party)!;
    expect(await form.innerText()).toContain(`S-0001 - ${name}`);
    expect(await form.innerText()).toContain(`Total: ${total}`);
  },
);

journey('an error tells the second user that the state of the sale has changed', async ({ open, server }) => {
  const [ana, ben] = [await open(), await open({ viewport: tablet })];
  await sign_in(ana, server.url);
  await sign_in(ben, server.url, 'ben@example.com');
  await open_first_sale(ana, 'Sales and customers');
  await open_first_sale(ben);
  await button(ana, 'Confirm').click();
  // Ben must press second. His form was loaded before Ana's press and still offers "Confirm", so
  // the server has to refuse an outdated request.
  await expect.poll(() => server.world.db.get('sale', 1)!.state).toBe('checking');
  await button(ben, 'Confirm').click();
  await ben
    .getByText(/is "checking" by now/)
    .first()
    .waitFor();
  expect(server.world.db.get('sale', 1)!.state).toBe('checking');
});

journey('groups fold and pages of a notebook turn, on a phone and on a tablet', async ({ open, server }) => {
  // `undefined` leaves the harness its default size, which stands for the phone. Each round has
  // its own page, on one shared server.
  for (const viewport of [undefined, tablet]) {
    const page = await open(viewport && { viewport });
    await sign_in(page, server.url);
    await open_first_sale(page, 'Sales and customers');
    const group = page.getByRole('button', { name: 'Delivery S-0001' });
    await field(page, 'Contact').waitFor();
    // The upper edge of "Total" shows whether the group takes up room: folded, the field moves up
    // and its y falls below the first value, and unfolding must restore exactly that value.
    const total = () =>
      field(page, 'Total')
        .boundingBox()
        .then(box => box!.y);
    const below = await total();
    await group.click();
    await expect.poll(() => field(page, 'Contact').count()).toBe(0);
    await expect.poll(total).toBeLessThan(below);
    await group.click();
    await expect.poll(total).toBe(below);

    await open_route(page, 'Every kind of field', 'Samples');
    await page.getByText('Specimen 1').first().click();
    await field(page, 'On the first page').fill('First');
    await page.getByRole('tab', { name: 'Second page' }).click();
    await field(page, 'On the second page').fill('Second');
    // The field of the hidden page is gone from the document, so its text has to be kept elsewhere
    // until the user turns back.
    expect(await field(page, 'On the first page').count()).toBe(0);
    await page.getByRole('tab', { name: 'First page' }).click();
    expect(await field(page, 'On the first page').inputValue()).toBe('First');
    await page.context().close();
  }
});
