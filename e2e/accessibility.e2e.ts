/*
 * Drives the app in a browser against a development server and checks what keyboard users, small
 * or zoomed screens and very long texts need. The journeys sign in, or only connect where the
 * password field itself is tested, and then measure focus, ARIA attributes or bounding boxes.
 * Those that depend on the size of the screen get `open` and create their own page with a
 * viewport. Where the page may need time to react, `expect.poll` repeats a measurement; a plain
 * `expect` looks once and so has to follow a wait.
 */
import {
  button,
  connect,
  expect,
  field,
  journey,
  open_route,
  open_sale,
  open_specimen,
  phone,
  sign_in,
  the_bell,
} from './harness.ts';

journey('Space works like Enter, and an opened menu gets the focus', async ({ page, server }) => {
  await sign_in(page, server.url);
  const menu = button(page, 'Open menu').first();
  // `press` focuses the button before it sends the key, so it is clear where the focus has to
  // return after Escape.
  await menu.press('Enter');
  // `closest` also tests the element itself, so the focus may be on the navigation or on something
  // inside it.
  const in_menu = () => page.evaluate(() => !!document.activeElement?.closest('[role="navigation"]'));
  await expect.poll(in_menu).toBe(true);
  await page.keyboard.press('Escape');
  await expect.poll(() => menu.evaluate(element => element === document.activeElement)).toBe(true);

  await open_route(page, 'Parties', 'Sales and customers');
  const box = page.getByRole('checkbox', { name: 'Select Almeida Bakery' });
  await box.press('Space');
  await expect.poll(() => box.getAttribute('aria-checked')).toBe('true');
  // The second press shows that Space toggles the box and doesn't just set it.
  await box.press('Space');
  await expect.poll(() => box.getAttribute('aria-checked')).toBe('false');

  await open_specimen(page);
  const second_page = page.getByRole('tab', { name: 'Second page' });
  await second_page.press('Space');
  await expect.poll(() => second_page.getAttribute('aria-selected')).toBe('true');
  const choice = page.getByRole('radio', { name: 'Stefan Ivanova' });
  await choice.press('Space');
  await expect.poll(() => choice.getAttribute('aria-checked')).toBe('true');
  await button(page, 'More: Text line').press('Enter');
  // Here the focus has to be on an item itself. Being somewhere inside the menu isn't enough.
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('role'))).toBe('menuitem');
});

journey('the page declares the user’s language, also for the button "Back"', async ({ page, server }) => {
  await sign_in(page, server.url, 'luis@example.com');
  await expect.poll(() => page.evaluate(() => document.documentElement.lang)).toBe('es');
  await open_route(
    page,
    'Pedidos de venta y seguimiento de entregas pendientes',
    'Ventas, clientes y relaciones comerciales',
  );
  await page.getByRole('checkbox', { name: /S-0001/ }).click();
  // The bar scrolls to this button, and then shows an arrow, which could catch the release of a click.
  await button(page, 'Marcar como urgente').press('Enter');
  await button(page, '< Atrás').click();
  await button(page, '< Atrás').waitFor({ state: 'detached' });
});

// Runs once for each pair: the first part fills the `%s` of the title, the second is the viewport.
journey.for([
  ['upright', phone],
  ['in landscape', { width: 740, height: 360 }],
] as const)(
  'errors leave a question free that opens %s, and can still be read',
  async ([, viewport], { open, server }) => {
    const page = await open({ viewport });
    await sign_in(page, server.url);
    await open_sale(page, 'S-0002');
    await field(page, 'Comment').fill('Half typed');
    const notice = page.getByRole('alert').filter({ hasText: 'bank' });
    for (const bank of ['first', 'second', 'third']) {
      // With "first", the sentence has 63 characters including the final space, so four of them
      // make a notice of 252. Three such notices take much room on a small screen.
      const error = `The ${bank} bank doesn't answer, so the credit is still unknown. `.repeat(4);
      // Each fault hits one save only, so each round shows its own text. As no save succeeds, the
      // comment stays unsaved, and leaving the form raises the question below.
      server.world.faults.add({ path: '/data/save', error, times: 1 });
      await button(page, 'Save').click();
      await notice.filter({ hasText: bank }).waitFor();
      // Errors that follow each other quickly share one notice, so this waits a moment.
      await page.waitForTimeout(350);
    }
    await button(page, 'Back to the list').click();
    // A trial click does all the checks of a click without clicking. It fails if a notice covers
    // the question.
    const question = page.getByRole('dialog').getByText(/unsaved changes/);
    // The time limit matters: without it, this would wait until the notices disappear.
    await question.click({ trial: true, timeout: 5000 });
    // A click on a notice mustn't remove it, or the user couldn't read it to the end.
    await notice.last().click();
    expect(await notice.count()).toBe(3);
  },
);

journey('a word of 300 letters is broken, and pushes nothing out of its row', async ({ page, server }) => {
  // 16 letters, 19 times, make 304 without a place to break.
  const word = 'Donaudampfschiff'.repeat(19);
  const { world } = server;
  world.db.all('party').find(({ kind }) => kind === 'customer')!.name = word;
  await sign_in(page, server.url);
  const { url } = server;
  const body = JSON.stringify({ user: 1, title: word });
  await fetch(`${url}/__dev/notify`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body,
  });
  await the_bell(page).click();
  const row = page.getByRole('button', { name: word });
  // The year finds the time in the row. A word that doesn't break would push it over the right
  // edge.
  const time = (await row.getByText(/20\d\d/).boundingBox())!;
  expect(time.x + time.width).toBeLessThanOrEqual(page.viewportSize()!.width);

  await open_sale(page, 'S-0002');
  await page.getByRole('combobox', { name: 'Customer' }).last().click();
  const option = page.getByRole('option', { name: word });
  await option.waitFor();
  // The difference is above 0 as soon as the text is wider than its box.
  expect(await option.evaluate(row => row.scrollWidth - row.clientWidth)).toBeLessThanOrEqual(0);
});

journey('on a page with a large zoom, each field has a row of its own', async ({ open, server }) => {
  // A screen of 360 by 740 has 180 by 370 CSS pixels left at a zoom of 200%.
  const page = await open({ viewport: { width: 180, height: 370 } });
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  const place = async (label: string) => (await field(page, label).boundingBox())!;
  // With "Number" at 100, "Date" has to start below 140. Side by side, both would have about the
  // same `y`.
  await expect.poll(async () => (await place('Date')).y - (await place('Number')).y).toBeGreaterThan(40);
  expect((await place('Date')).x).toBeCloseTo((await place('Number')).x, 0);
});

journey('on a page with a large zoom, names and pick lists can be read', async ({ open, server }) => {
  const page = await open({ viewport: { width: 180, height: 370 } });
  await sign_in(page, server.url);
  await open_route(page, 'Products', 'Warehouse');
  const name = page.getByText('Coffee beans, dark roast 250 g').first();
  await name.waitFor();
  // Lines that are cut off make the content higher than its box. One pixel is allowed, as both
  // heights are rounded.
  expect(await name.evaluate(text => text.scrollHeight - text.clientHeight)).toBeLessThanOrEqual(1);

  await open_sale(page, 'S-0001');
  await page.getByRole('combobox', { name: 'Customer' }).last().click();
  const list = page.getByRole('dialog', { name: 'Customer' });
  await expect
    .poll(() => list.getByRole('searchbox').evaluate(box => box === document.activeElement))
    .toBe(true);
  expect((await list.getByRole('button', { name: 'Close' }).boundingBox())!.x).toBeGreaterThan(0);
});

journey('in landscape, the password stays in sight above the keyboard', async ({ open, server }) => {
  const page = await open({ viewport: { width: 740, height: 360 } });
  // Only connects, because the password field is gone once the user has signed in.
  await connect(page, server.url);
  const password = page.getByLabel(/^Password/);
  await password.click();
  // The keyboard is imitated by a viewport that shrinks from 360 to 160 while the field has the
  // focus.
  const above_keyboard = 160;
  await page.setViewportSize({ width: 740, height: above_keyboard });
  const bottom = async () => {
    const { y, height } = (await password.boundingBox())!;
    // A field pushed out at the top would pass otherwise: with `y` at -30 and a height of 40, its
    // bottom is at 10, which is less than 160.
    return y < 0 ? Number.POSITIVE_INFINITY : y + height;
  };
  await expect.poll(bottom).toBeLessThan(above_keyboard);
  // Nothing else covers the password field.
  expect(
    await password.evaluate(input => {
      // The topmost element is looked up 5 pixels from the left edge, at half the height of the
      // field.
      const { x, y, height } = input.getBoundingClientRect();
      return document.elementFromPoint(x + 5, y + height / 2) === input;
    }),
  ).toBe(true);
});
