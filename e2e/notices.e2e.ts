/*
 * Checks the messages that the app lays over its pages: what they cover, how long they stay and
 * what takes them away. The tests provoke them through the server's faults: `add` spoils matching
 * requests, while `hold` keeps them waiting until `release`, so that a test can act in between.
 * Two tests install Playwright's clock before the notice appears and then move time on by hand.
 * The last tests turn to views opened without a connection and to the buttons of a question.
 */
import {
  button,
  connect,
  enter,
  expect,
  field,
  journey,
  open_route,
  open_sale,
  sign_in,
  still_box,
} from './harness.ts';

journey('an error notice can be seen and dismissed above an open question', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  // Selecting a row brings up the "Delete" button that is needed further down.
  await page.getByRole('checkbox', { name: /^Select S-0001/ }).click();

  server.world.faults.add({ path: '/workflow/*/run', error: 'The warehouse is closed', times: 1 });
  await page.getByRole('button', { name: /^Actions S-0002/ }).click();
  await page.getByRole('dialog').getByText('Check credit').click();
  const message = page.getByRole('alert', { name: /The warehouse is closed/ });
  await message.waitFor();
  // The notice must not cover the controls that the user presses next.
  await page.getByRole('button', { name: 'Filters' }).click({ trial: true });
  await page.getByText('Done', { exact: true }).click({ trial: true });

  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  const question = page.getByRole('dialog');
  await question.getByText('Delete for good?').waitFor();
  // This press works only if the notice lies above the question.
  await message.click();
  await expect.poll(() => message.count()).toBe(0);

  await page.keyboard.press('Escape');
  // Escape must not close the question; it takes an answer to do that.
  expect(await question.count()).toBe(1);
  await question.getByRole('button', { name: '< Back' }).click();
  await expect.poll(() => question.count()).toBe(0);
  expect(server.world.db.all('sale').some(({ number }) => number === 'S-0001')).toBe(true);
});

journey('refused sales can be read, and do not cover the one to be approved', async ({ page, server }) => {
  const { db, workflows } = server.world;
  // The first number goes to `approved`, the other four to `refused`.
  const [approved, ...refused] = ['S-0001', 'S-0002', 'S-0005', 'S-0008', 'S-0009'];
  // The limit of the customer decides the outcome: 1 makes the credit check fail, and 1e9 lets the
  // sale get as far as the form for approval.
  for (const { number, party } of db.all('sale'))
    if (refused.includes(number)) db.get('party', party)!.credit_limit = 1;
    else if (number === approved) db.get('party', party)!.credit_limit = 1e9;
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  for (const number of [approved, ...refused])
    await page.getByRole('checkbox', { name: new RegExp(`^Select ${number}`) }).click();
  await button(page, 'Check credit').click();
  await page.getByText(/steps are running in the background/).waitFor();
  // Lets the background steps finish only after the message about them has been seen.
  workflows.settle();

  const form = page.getByRole('dialog').filter({ has: page.getByLabel('Reason', { exact: true }) });
  // Playwright waits until nothing covers what it would press.
  const see_sale = () => form.getByText(/^S-0001/).click({ trial: true, timeout: 5000 });
  // The pattern spans from S-0002 to S-0009, so the refusals must share one notice, in this order.
  const refusals = page.getByRole('alert', { name: /S-0002: Credit check failed.* S-0009: Credit check/ });
  await refusals.waitFor();
  await see_sale();
  // Another message takes no more room.
  await form.getByRole('button', { name: 'Approve', exact: true }).click();
  const missing = page.getByRole('alert', { name: /complete the required fields/ });
  await missing.waitFor();
  await see_sale();

  // The first press shows all messages, and the next one closes what it hits.
  await missing.click();
  const { height } = await still_box(refusals);
  // The press was on the other notice, yet this one must have grown to show its whole text.
  expect(height).toBeGreaterThan(150);
  await refusals.click();
  await expect.poll(() => refusals.count()).toBe(0);
  await missing.click();
  await expect.poll(() => missing.count()).toBe(0);
});

journey('a refusal can be read while the menu is open, and covers no entry', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  const work = server.world.faults.hold({ path: '/actions/*', error: 'No stock for this sale' });
  await button(page, 'Mark as urgent').click();
  await work.ready;
  // The menu opens while the answer is held back, so the refusal arrives on top of an open menu.
  await button(page, 'Open menu').click();
  const first_entry = page.getByRole('navigation').getByRole('button', { name: 'Today' });
  await first_entry.waitFor();
  work.release();
  const { y, height } = await still_box(page.getByRole('alert', { name: /No stock for this sale/ }));
  // The lower edge of the notice must lie above the upper edge of the first entry.
  expect(y + height).toBeLessThan((await still_box(first_entry)).y);
});

journey('"Saved" covers neither the record nor what the user presses next', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('Now');
  await button(page, 'Save').click();
  const notice = page.getByText('Saved', { exact: true });
  await notice.waitFor();
  const { x, y, height } = (await notice.boundingBox())!;
  expect(y + height).toBeLessThan((await button(page, 'Save').boundingBox())!.y);
  const takes_taps = await notice.evaluate(
    (words, [left, top]) => words.contains(document.elementFromPoint(left!, top!)),
    [x + 1, y + height / 2],
  );
  expect(takes_taps).toBe(false);
});

journey(
  'a corrected value takes its errors away, also if saves show no message',
  async ({ page, server }) => {
    const { designs, faults } = server.world;
    // Without a success message, no new notice can push the errors out, so the accepted save
    // itself has to remove them.
    designs.edit(21).actions.find(({ name }) => name === 'save')!.show_success_message = false;
    await sign_in(page, server.url);
    await open_sale(page, 'S-0002');
    await field(page, 'Comment').fill('Now');
    const errors = ['The name is too short', 'The note is too long'];
    const alerts = errors.map(error => page.getByRole('alert', { name: new RegExp(error) }));
    for (const [place, alert] of alerts.entries()) {
      // Each fault works once: the first two saves fail with different errors, and the third one
      // succeeds.
      faults.add({ path: '/data/save', error: errors[place], times: 1 });
      await button(page, 'Save').click();
      await alert.waitFor();
    }
    await field(page, 'Comment').fill('Later');
    await button(page, 'Save').click();
    // The short limit keeps an error that merely runs out later from passing.
    for (const alert of alerts) await expect.poll(() => alert.count(), { timeout: 3000 }).toBe(0);
  },
);

journey('printing a changed record shows one message', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('On paper');
  await button(page, 'Print').click();
  await page.getByText('S-0002: Printed').waitFor();
  // The changed record must not announce a save of its own beside the printing.
  expect(await page.getByText('Saved', { exact: true }).count()).toBe(0);
});

journey('the same error shows again after its notice was dismissed', async ({ page, server }) => {
  await connect(page, server.url);
  const refusal = page.getByRole('alert');
  for (const password of ['wrong', 'wrong again']) {
    await enter(page, 'ana@example.com', password);
    await refusal.first().waitFor();
    await refusal.first().click();
    // The notice must be gone before the next attempt, so that the alert found then is a new one.
    await expect.poll(() => refusal.count()).toBe(0);
  }
});

journey('a refusal of many words stays until it is read', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('Now');
  // Installed before the save, so that the timer of the notice runs on this clock.
  await page.clock.install();
  // Gives 60 words, for which 15 seconds must not be enough and 30 seconds must be.
  const error = 'The customer has not paid three invoices, so ask the accountant before you go on. '.repeat(
    4,
  );
  server.world.faults.add({ path: '/data/save', error, times: 1 });
  await button(page, 'Save').click();
  const refusal = page.getByRole('alert', { name: /not paid three invoices/ });
  await refusal.waitFor();
  await page.clock.runFor(15_000);
  expect(await refusal.count()).toBe(1);
  await page.clock.runFor(15_000);
  await expect.poll(() => refusal.count()).toBe(0);
});

journey('the notice of a long report lasts as long as the report takes', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await page.clock.install();
  const report = server.world.faults.hold('/actions/report');
  // Starts to listen before the report is asked for, and is awaited only after the release,
  // because the file cannot come earlier.
  const file = page.waitForEvent('download');
  await page.getByRole('button', { name: /^Actions S-0002/ }).click();
  await page.getByRole('dialog').getByText('Print').click();
  const notice = page.getByRole('status', { name: /Report in progress/ });
  await notice.waitFor();
  // Other notices would be gone by now.
  await page.clock.runFor(10_000);
  expect(await notice.count()).toBe(1);
  report.release();
  await file;
  await expect.poll(() => notice.count()).toBe(0);
});

journey('a slow save shows its message, and its error disappears with the form', async ({ page, server }) => {
  const { designs } = server.world;
  const action = (view: number, wanted: string) =>
    designs.edit(view).actions.find(({ name }) => name === wanted)!;
  // Both actions are changed in place before the sign-in, so that the app reads the changed
  // designs.
  Object.assign(action(20, 'create'), { modal: true });
  Object.assign(action(21, 'save'), { loading_message: 'Telling the warehouse' });
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('Now');
  // When released, the held save is answered with this error, so one request yields both the
  // loading message and the refusal.
  const save = server.world.faults.hold({ path: '/data/save', error: 'The warehouse is closed' });
  await button(page, 'Save').click();
  await page.getByRole('progressbar', { name: 'Telling the warehouse' }).waitFor();
  save.release();
  const refusal = page.getByRole('alert', { name: /The warehouse is closed/ });
  await refusal.waitFor();
  // The error stays for a minimum time, so that it can be read.
  await page.waitForTimeout(1600);
  // The typed comment is not saved, so leaving the form raises a question that must be answered
  // first.
  await page.keyboard.press('Escape');
  await button(page, 'Discard').click();
  // By itself, it would disappear later.
  await expect.poll(() => refusal.count(), { timeout: 4000 }).toBe(0);
});

journey('a view that was opened offline appears once there is a connection', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  // The list has to be loaded before the connection goes, or there would be no row to open.
  await page.getByText('S-0002 -').waitFor();
  await page.context().setOffline(true);
  await page.getByText('S-0002 -').click();
  // The list may have read the description of the form already.
  await page.getByText(/Check your connection and try again|not available in offline mode/).waitFor();
  await page.context().setOffline(false);
  // Nothing is pressed or reloaded after the connection returns, so the form has to load by
  // itself.
  await page.getByRole('combobox', { name: 'Customer', exact: true }).waitFor();
});

journey('a sale begun offline gets its defaults later, and keeps its text', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  server.world.faults.add({ path: '/view/default_values', drop: 'before' });
  await page.getByRole('button', { name: 'New', exact: true }).click();
  await page.getByRole('alert', { name: /Can't reach the server/ }).waitFor();
  await page.getByRole('textbox', { name: 'Comment' }).fill('On the way');
  // Going offline and back tells the page that there is a connection again. The fault is cleared
  // in between, so that the next request for the defaults succeeds.
  await page.context().setOffline(true);
  server.world.faults.clear();
  await page.context().setOffline(false);
  await page.getByRole('button', { name: 'Confirm', exact: true }).waitFor();
  // The defaults that arrive late must not overwrite what the user has typed.
  expect(await page.getByRole('textbox', { name: 'Comment' }).inputValue()).toBe('On the way');
});

journey('the text of each button in a question fits on one line', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  // The unsaved text is what makes "Next record" ask a question.
  await page.getByRole('textbox', { name: 'Comment' }).fill('Typed');
  await page.getByRole('button', { name: 'Next record' }).click();
  const answers = page.getByRole('dialog').getByRole('button');
  // Waits for the fourth button, so that the heights of all the answers are measured.
  await answers.nth(3).waitFor();
  const heights = await answers.evaluateAll(each =>
    each.map(button => button.getBoundingClientRect().height),
  );
  // A text broken into two lines would make its button taller than this.
  expect(Math.max(...heights)).toBeLessThan(50);
});
