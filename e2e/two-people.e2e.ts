/*
 * Checks that sales stay complete and single when two users save the same one, or when a response
 * gets lost. The users work on separate pages against one server, and the results are read from
 * its database. The order of the saves matters: the second user's form was loaded before the first
 * user's change.
 */
import type { Page } from 'playwright-core';
import { button, expect, field, journey, open_route, sign_in } from './harness.ts';

async function open_lines(page: Page, name: string, ...categories: string[]) {
  await open_route(page, 'Sales', ...categories);
  await page.getByText(`${name} -`).click();
  await page.getByRole('button', { name: /^Lines/ }).click();
}

/** Changes one value in the form of a line, and saves the line into the sale. */
async function edit_line(page: Page, at: number, label: string, value: string) {
  // The pattern leaves out the "Open menu" button, so `at` counts from the first line, which is 0.
  await page
    .getByRole('button', { name: /^Open (?!menu)/ })
    .nth(at)
    .click();
  const form = page.getByRole('dialog', { name: 'Sale line' });
  await form.getByLabel(label, { exact: true }).fill(value);
  // The sale behind the dialog has a "Save" of its own, which comes first on the page.
  await button(page, 'Save').last().click();
  await form.waitFor({ state: 'detached' });
}

journey('two users can edit the lines of one sale at once', async ({ page, open, server }) => {
  const lines = () => server.world.db.all('sale.line').filter(line => line.sale === 1);
  const ben = await open();
  await Promise.all([sign_in(page, server.url), sign_in(ben, server.url, 'ben@example.com')]);
  await open_lines(page, 'S-0001', 'Sales and customers');
  await open_lines(ben, 'S-0001');
  await edit_line(page, 0, 'Quantity', '21');
  await edit_line(ben, 0, 'Note', 'Fragile');
  await edit_line(ben, 1, 'Quantity', '32');
  await button(page, 'Save').first().click();
  await expect.poll(() => lines()[0]!.quantity).toBe(21);
  await button(ben, 'Save').first().click();
  await expect.poll(() => lines()[1]!.quantity).toBe(32);
  // Ben's form still held the old quantity of this line. His save may bring in his note, but must
  // not undo the 21.
  expect(lines()[0]).toMatchObject({ quantity: 21, note: 'Fragile' });
});

journey('a new sale is stored once when the response to its save is lost', async ({ page, server }) => {
  const { db, faults } = server.world;
  const count = db.all('sale').length;
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await button(page, 'New').click();
  await page.getByRole('combobox', { name: 'Customer' }).last().click();
  await page
    .getByText(db.all('party').find(row => row.kind === 'customer')!.name, { exact: true })
    .last()
    .click();
  await field(page, 'Comment').fill('Only once');
  // The server stores the sale, but the response is lost.
  faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await button(page, 'Save').click();
  await page
    .getByText(/^Can't reach the server/)
    .first()
    .waitFor();
  // The next "Save" first asks whether the sale has arrived. While that question fails, the app
  // must not send the sale again.
  faults.add({ path: '/data/get', status: 503 });
  const search = page.waitForResponse(/data\/get/);
  await button(page, 'Save').click();
  await search;
  faults.clear();
  await button(page, 'Save').click();
  await button(page, "Yes, that's it").click();
  await expect.poll(() => button(page, "Yes, that's it").count()).toBe(0);
  expect(db.all('sale').length).toBe(count + 1);
});
