/*
 * Exercises lists of rows inside a form, for the greater part the lines of a sale. A line is
 * edited in a dialog of its own, and saving that dialog changes the open sale; the database
 * follows when the sale is saved. While both are on the page, the last "Save" is the line's and
 * the first is the sale's, which is why the helpers and journeys pick by position. Journeys reach
 * into `server.world` to add rows, change designs or hold requests, and they change designs before
 * signing in, so that the app loads the changed ones.
 */
import type { Page } from 'playwright-core';
import { button, drag_down, expect, journey, open_route, open_sale, sign_in } from './harness.ts';

/**
 * Takes the last match twice: a dialog on top comes after the form below it, and the offered
 * choice comes after the same text elsewhere on the page.
 */
async function choose(page: Page, label: string, text: string) {
  await page.getByRole('combobox', { name: label }).last().click();
  await page.getByText(text, { exact: true }).last().click();
}

/**
 * Returns when the dialog has left the page. Without that wait, the `last()` of a following call
 * could still hit the closing dialog.
 */
async function add_line(page: Page, product: string, quantity: string) {
  await button(page, 'New line').click();
  await choose(page, 'Product', product);
  await page.getByLabel('Quantity').last().fill(quantity);
  await button(page, 'Save').last().click();
  await button(page, 'Close').waitFor({ state: 'detached' });
}

async function new_sale(page: Page, customer: string) {
  await open_route(page, 'Sales', 'Sales and customers');
  await button(page, 'New').click();
  await choose(page, 'Customer', customer);
}

// Enters lines of 2, 3 and 4, changes the middle one, then starts a second sale from the form of
// the first.
journey('two orders are entered one after the other, each with its own lines', async ({ page, server }) => {
  const { db } = server.world;
  const products = db.all('product').map(row => db.rec_name('product', row));
  const [one, other] = db.all('party').filter(row => row.kind === 'customer');
  const sales = db.all('sale').length;
  // Looked up at each call, so `lines` moves on to the second sale by itself once that is stored.
  const newest = () => db.all('sale').at(-1)!;
  const lines = () => db.all('sale.line').flatMap(line => (line.sale === newest().id ? [line.quantity] : []));

  await sign_in(page, server.url);
  await new_sale(page, one.name);
  // `entries` pairs an index with a quantity: the first product gets 2, the second 3, the third 4.
  for (const [at, quantity] of ['2', '3', '4'].entries()) await add_line(page, products[at], quantity);
  await button(page, 'Save').first().click();
  // The new row has to exist before `lines` is polled, because until then `newest` is a sale from
  // before.
  await expect.poll(() => db.all('sale').length).toBe(sales + 1);
  await expect.poll(lines).toEqual([2, 3, 4]);

  await button(page, `Open ${products[1]}`).click();
  await page.getByLabel('Quantity').last().fill('30');
  await button(page, 'Save').last().click();
  await button(page, 'Close').waitFor({ state: 'detached' });
  await button(page, 'Save').first().click();
  // The 3 became 30 in its old place. An edit stored as a new row would give four quantities.
  await expect.poll(lines).toEqual([2, 30, 4]);

  await new_sale(page, other.name);
  // The second form must start empty, without the lines of the sale just saved.
  await page.getByRole('button', { name: 'Lines (0)' }).waitFor();
  await add_line(page, products[5], '7');
  await button(page, 'Save').first().click();
  await expect.poll(() => db.all('sale').length).toBe(sales + 2);
  await expect.poll(lines).toEqual([7]);
});

journey('dragging the lines of a sale scrolls the whole form', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  await page.getByRole('button', { name: /^Lines/ }).click();
  const line = page.getByRole('button', { name: /^Open / }).last();
  // Going to the last line scrolls the form down first, which leaves it room to scroll back when
  // the content is dragged downwards.
  await line.scrollIntoViewIfNeeded();
  const top = () => line.boundingBox().then(box => box!.y);
  const before = await top();
  await drag_down(page, 120, before - 40, 150);
  // The line's own position on the screen is measured. Its top must end more than 50 pixels lower,
  // which happens if the form around the list moves with the drag.
  await expect.poll(top).toBeGreaterThan(before + 50);
});

journey(
  'a long list of lines stays open when a form without a layout offers more steps',
  async ({ page, server }) => {
    const { db, designs } = server.world;
    const { definition, fields } = designs.edit(21);
    definition.use_view_layout = false;
    // Moves `lines` to the end: it counts as 1 and the other fields as 0. The sort is stable, so
    // the others keep their order.
    fields.sort((one, other) => Number(one.name === 'lines') - Number(other.name === 'lines'));
    const [line] = db.all('sale.line').filter(({ sale }) => sale === 1);
    for (let place = 0; place < 60; place++) db.insert('sale.line', { ...line });
    const sale = db.get('sale', 1)!;
    // Changes the stored row itself. The form opens on a sale that is done, and further down the
    // state is set back to draft behind the page's back, so the new steps reach the form with the
    // answer to "Save".
    sale.state = 'done';
    await sign_in(page, server.url);
    await open_sale(page, 'S-0001');
    const lines = page.getByRole('button', { name: /^Lines/ });
    await lines.click();
    await page
      .getByRole('button', { name: /^Open / })
      .first()
      .waitFor();
    sale.state = 'draft';
    await button(page, 'Save').first().click();
    // The confirm button shows that the form has taken in the new state. Looking at the list
    // before that would prove nothing.
    await button(page, 'Confirm').waitFor();
    expect(await lines.getAttribute('aria-expanded')).toBe('true');
  },
);

journey('the lines of a sale are exported from their list', async ({ page, server }) => {
  const { designs } = server.world;
  const of_sales = designs.edit(20).actions.find(({ name }) => name === 'export')!;
  // Puts a copy of the sales' export action on the design of the lines, under a name of its own,
  // so that the button can't be confused with the export of the sales.
  designs.edit(22).actions.push({ ...of_sales, description: 'Export lines', show_button: true });
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  await page.getByRole('button', { name: /^Lines/ }).click();
  // The wait starts before the click, as a quick download could otherwise be over before anyone
  // listens.
  const download = page.waitForEvent('download');
  await button(page, 'Export lines').click();
  expect((await download).suggestedFilename()).toMatch(/^report\./);
  await page
    .getByRole('checkbox', { name: /^Select / })
    .last()
    .click();
  // With one row ticked, the button shows the count after its name, so it is found by the start of
  // that name.
  expect(await page.getByRole('button', { name: /^Export lines/ }).innerText()).toMatch(/lines \( 1 \)$/);
});

journey(
  'leaving a record asks no question while "Save" above its lines is saving it',
  async ({ page, server }) => {
    const { db, designs, faults } = server.world;
    const save_lines = designs.edit(22).actions.find(({ name }) => name === 'save')!;
    // Gives the lines' save action a visible button with its own description, to tell it from the
    // sale's "Save".
    Object.assign(save_lines, { description: 'Save lines', invisible: false, show_button: true });
    const before = db.all('sale.line').length;
    await sign_in(page, server.url);
    await open_sale(page, 'S-0002');
    await add_line(page, 'Rooibos 1 kg', '3');
    // The hold is set before the click, and `ready` tells that the request has arrived. "Back to
    // the list" therefore falls surely within the running save, which goes on after `release`.
    const save = faults.hold('/data/save', 'request');
    await button(page, 'Save lines').click();
    await save.ready;
    await button(page, 'Back to the list').click();
    save.release();
    await page.getByText('S-0003 -').waitFor();
    expect(await page.getByRole('dialog').count()).toBe(0);
    // The line is stored exactly once, though the form was left in the meantime.
    expect(db.all('sale.line')).toHaveLength(before + 1);
  },
);

journey('a discarded line is gone, and kept edits are there later', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  const open = () => page.getByText('S-0002 -').click();
  const lines = page.getByRole('button', { name: /^Lines/ });
  await open();
  await expect.poll(() => lines.getAttribute('aria-label')).toBe('Lines (1)');
  await add_line(page, 'Rooibos 1 kg', '3');
  await button(page, 'Back to the list').click();
  await button(page, 'Discard').click();
  await open();
  // The added line would have made this 2. The count of 1 shows that the discarded line did not
  // stay behind in the form.
  await expect.poll(() => lines.getAttribute('aria-label')).toBe('Lines (1)');

  // Opening the same record again shows the kept edits without a question.
  const comment = page.getByRole('textbox', { name: 'Comment' });
  await comment.fill('Half typed');
  // Leaves through the menu and not through "Back to the list", which asked about edits above.
  // Here the edits are kept silently.
  await open_route(page, 'Sales');
  await open();
  await expect.poll(() => comment.inputValue()).toBe('Half typed');
  expect(await page.getByRole('dialog').count()).toBe(0);
});

journey("the back key closes a line's form, and asks first if it has edits", async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await button(page, 'New line').click();
  const form = page.getByRole('dialog', { name: 'Sale line' });
  await form.getByLabel('Quantity').fill('5');
  await page.keyboard.press('Escape');
  await button(page, 'Cancel').click();
  // "Cancel" only closes the question: the form is still there, with the quantity that was typed.
  expect(await form.getByLabel('Quantity').inputValue()).toBe('5');
  await page.keyboard.press('Escape');
  await button(page, 'Discard').click();
  await form.waitFor({ state: 'detached' });

  // An untouched form must go at the first Escape. A question here would keep it on the page and
  // fail the wait.
  await button(page, 'New line').click();
  await form.waitFor();
  await page.keyboard.press('Escape');
  await form.waitFor({ state: 'detached' });
});

journey(
  '"Delete" in the bar of a sale means its ticked lines, or names the sale and its lines',
  async ({ page, server }) => {
    const { db } = server.world;
    const line = db.all('sale.line').find(({ sale }) => sale === 1)!;
    // Copies of one line share a product, so the ticked row can't be told by its name. The last
    // copy made is the one expected to go.
    const made = Array.from({ length: 12 }, () => db.insert('sale.line', { ...line }));
    const lines = () => db.all('sale.line').filter(({ sale }) => sale === 1);
    const all = lines().length;
    const product = db.rec_name('product', db.get('product', line.product)!);
    await sign_in(page, server.url);
    await open_sale(page, 'S-0001');
    await page.getByRole('button', { name: `Lines (${all})` }).click();
    const remove = button(page, 'Delete').first();
    await remove.click();
    // Found by its "OK" button, and looked up anew at each use, so the same locator serves both
    // questions.
    const question = page.getByRole('dialog').filter({ has: button(page, 'OK') });
    // `[^]*` also crosses line breaks, which a dot would not. The brackets around the count are
    // escaped to be taken literally.
    expect(await question.innerText()).toMatch(new RegExp(`S-0001[^]*Lines \\(${all}\\)`));
    await button(page, '< Back').click();

    const box = page.getByRole('checkbox', { name: `Select ${product}` }).last();
    await box.click();
    await remove.click();
    expect(await question.innerText()).toContain(product);
    await button(page, 'OK').click();
    await expect.poll(() => lines().length).toBe(all - 1);
    // The sale is still there and the last copy is gone. With `?.`, a deleted sale shows up as a
    // failed comparison and not as a crash.
    expect([db.get('sale', 1)?.number, db.get('sale.line', made.at(-1)!.id)]).toEqual(['S-0001', undefined]);
    await page.getByRole('button', { name: `Lines (${all - 1})` }).waitFor();
  },
);

journey(
  'rows can be added to a new record once the view of its list is there, which its defaults name',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await open_route(page, 'Machines', 'Samples', 'Every kind of setting');
    const defaults = server.world.faults.hold('/view/default_values');
    await button(page, 'New').click();
    await defaults.ready;
    await button(page, 'Parts and spare parts').click();
    const add = button(page, 'Add: Spare parts');
    expect(await add.isDisabled()).toBe(true);
    // Set before the defaults are released, since the request for the view follows from them and
    // could slip past a later hold.
    const view = server.world.faults.hold('/view/definition');
    defaults.release();
    await view.ready;
    await page.getByText('Scale', { exact: true }).first().waitFor();
    expect(await add.isDisabled()).toBe(true);
    view.release();
    // Playwright waits for a button to be enabled before it clicks, so this line also checks that
    // the button comes to life.
    await add.click();
    await page.getByRole('dialog').waitFor();
  },
);

journey('"Delete" in the bar of a form never means a row that is out of sight', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Machines', 'Samples', 'Every kind of setting');
  await page.getByText('Bread oven').click();
  const group = button(page, 'Parts and spare parts');
  await group.click();
  await page.getByRole('button', { name: /^Parts \(/ }).click();
  await page.getByRole('checkbox', { name: 'Select Lamp' }).click();
  // Closing and reopening the group puts the ticked "Lamp" out of sight. "Delete" must then ask
  // about the machine, not the part.
  await group.click();
  await group.click();
  await page.getByRole('button', { name: /^Parts \(/ }).waitFor();
  await button(page, 'Delete').first().click();
  const question = page.getByRole('dialog').filter({ has: button(page, 'OK') });
  expect(await question.innerText()).toContain('Bread oven');
});
