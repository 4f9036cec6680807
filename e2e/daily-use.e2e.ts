/*
 * Walks through the app in a browser and compares the screen with the test server's data, which
 * `server.world` exposes directly. The first journey works out its expected counts from that data
 * before it signs in. The second reads a saved number back from it, then shrinks the window to
 * imitate a keyboard.
 */
import { button, expect, field, journey, open_route, open_sale, phone, results, sign_in } from './harness.ts';

journey("the form of a customer opens the customer's sales", async ({ page, server }) => {
  const { db } = server.world;
  const sales = db.all('sale').filter(({ company }) => company === 1);
  const customer = db.all('party').find(({ name }) => name === 'Bianchi Market')!;
  const own = sales.filter(({ party }) => party === customer.id);
  await sign_in(page, server.url);
  // The app remembers that the list of sales was left with a record open. It must not restore that later on.
  await open_sale(page, 'S-0001');
  await field(page, 'Number').waitFor();

  await open_route(page, 'Parties');
  await button(page, `Actions ${customer.name}`).click();
  await page.getByRole('dialog', { name: 'Actions' }).getByText('Party', { exact: true }).click();
  await expect.poll(() => field(page, 'Name').inputValue()).toBe(customer.name);
  await button(page, 'Actions').filter({ visible: true }).click();
  await page.getByRole('dialog', { name: 'Actions' }).getByText('Sales', { exact: true }).click();
  await results(page, own.length).waitFor();
  // Without the filter the count has to grow from the customer's own sales to those of company 1.
  // A restored record would put a form in place of this list.
  await button(page, `Remove filter Sales of ${customer.name}`).click();
  await results(page, sales.length).waitFor();
});

journey('typing replaces a number, and the keyboard hides workflow buttons', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Parties', 'Sales and customers');
  await page.getByText('Almeida Bakery').click();
  await field(page, 'Credit limit').click();
  // Nothing clears the field first. If the click didn't select the old number, the digits would
  // join it and the saved limit wouldn't be 12.
  await page.keyboard.type('12');
  await button(page, 'Save').click();
  await expect.poll(() => server.world.db.get('party', 1)!.credit_limit).toBe(12);

  await open_route(page, 'Sales');
  await page.getByText('S-0001 - ').click();
  const confirm = button(page, 'Confirm');
  await confirm.waitFor();
  await page.getByRole('textbox', { name: 'Comment' }).click();
  await page.setViewportSize({ ...phone, height: 440 });
  await confirm.waitFor({ state: 'detached' });
  await page.setViewportSize(phone);
  await confirm.waitFor();
});
