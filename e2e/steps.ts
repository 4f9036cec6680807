// Steps of a user that journeys and measurements share.
import type { Locator, Page } from 'playwright-core';

export const phone = { width: 360, height: 740 };
export const tablet = { width: 768, height: 1024 };
export const desktop = { width: 1280, height: 800 };

/** Sorts sales as their list does. */
export const newest_first = <Sale extends { id: number; date?: string }>(sales: Sale[]) =>
  [...sales].sort((one, other) => other.date!.localeCompare(one.date!) || other.id - one.id);

/** The control of a field in a form. */
export const field = (page: Page, label: string) => page.getByLabel(label, { exact: true });
export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** The line in which the visible list tells how many records it has found. */
export const results = (page: Page, count: number) =>
  page.getByText(`${count} Results`, { exact: true }).filter({ visible: true });

/** Enters the server's address on the first screen, and waits for the sign-in form. */
export async function connect(page: Page, url: string) {
  await page.getByLabel('Server URL').fill(url);
  await page.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByRole('button', { name: 'Use a different server' }).waitFor();
}

/** Fills in the sign-in form and sends it. */
export async function enter(page: Page, email = 'ana@example.com', password = 'demo') {
  await page.getByLabel(/^(E-mail|Correo)/).fill(email);
  await page.getByLabel(/^(Password|Contraseña)/).fill(password);
  await page.getByRole('button', { name: /^(Sign in|Iniciar sesión)$/ }).click();
}

/** The bell of the notifications. It appears as soon as the user is signed in and the first view is there. */
export const the_bell = (page: Page) => page.getByRole('button', { name: /^Notifica(tions|ciones)/ }).first();

/**
 * Presses a button after the session has ended, and waits for the app's message. The app may have noticed the end
 * already, and then there is no button.
 */
export async function press_after_end(page: Page, name: string) {
  // The message disappears by itself, so look for it from the start.
  const told = page.getByText('Your session has ended.').waitFor();
  await button(page, name)
    .click({ timeout: 5000 })
    .catch(() => {});
  await told;
}

/** Signs a demo user in, from the first screen of the app on. */
export async function sign_in(page: Page, url: string, email?: string) {
  await connect(page, url);
  await enter(page, email);
  await the_bell(page).waitFor();
}

export async function open_menu(page: Page) {
  const menu = page.getByRole('button', { name: /^(Open menu|Abrir menú)$/ }).first();
  const sign_out = page.getByRole('button', { name: /^(Sign out|Cerrar sesión)$/ });
  // The menu may be open already, as it always is on wide screens.
  await menu.or(sign_out).first().waitFor();
  if (await menu.count()) await menu.click();
  await sign_out.waitFor();
}

/** Opens a view through the menu. Its categories are given from the outermost to the innermost. */
export async function open_route(page: Page, name: string, ...categories: string[]) {
  await open_menu(page);
  for (const category of categories) {
    const row = page.getByRole('button', { name: category, exact: true });
    if ((await row.getAttribute('aria-expanded')) !== 'true') await row.click();
  }
  await page.getByRole('navigation').getByRole('button', { name, exact: true }).click();
}

/** Opens a sale, such as "S-0001", from its list. */
export async function open_sale(page: Page, number: string) {
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText(`${number} -`).click();
}

/** Opens the record that has a field of every kind. */
export async function open_specimen(page: Page) {
  await open_route(page, 'Every kind of field', 'Samples');
  await page.getByText('Specimen 1').first().click();
  await field(page, 'Text line').waitFor();
}

const mime_types = new Map([
  ['csv', 'text/csv'],
  ['pdf', 'application/pdf'],
  ['png', 'image/png'],
  ['svg', 'image/svg+xml'],
]);

/** Presses `opener`, which opens the browser's file dialog, and chooses a file there. */
export async function choose_file(page: Page, opener: Locator, name: string, content: string | Buffer) {
  const dialog = page.waitForEvent('filechooser');
  await opener.click();
  const mimeType = mime_types.get(name.split('.').at(-1)!)!;
  await (await dialog).setFiles({ name, mimeType, buffer: Buffer.from(content) });
}

/** Chooses an entry from the menu of a field, such as "New comment". */
export async function choose_in_menu(page: Page, label: string, entry: string) {
  await button(page, `More: ${label}`).click();
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

/** Makes presses on buttons leave the focus in the text field, as they do on a phone. */
export const press_as_on_a_phone = (page: Page) =>
  page.evaluate(() => {
    const keep_focus = (event: Event) => {
      if (!(event.target as Element).closest('input, textarea')) event.preventDefault();
    };
    document.addEventListener('mousedown', keep_focus, true);
  });

/** Opens the pick list of a field and chooses options. */
export async function pick(page: Page, label: string, ...options: string[]) {
  await page.getByRole('combobox', { name: label, exact: true }).last().click();
  const list = page.getByRole('dialog', { name: label });
  for (const option of options) await list.getByLabel(option, { exact: true }).click();
  const ok = list.getByRole('button', { name: 'OK', exact: true });
  if (await ok.count()) await ok.click();
  await list.waitFor({ state: 'detached' });
}

/** Drags a finger down from a place on the screen. */
export async function drag_down(page: Page, x: number, from: number, distance: number) {
  const session = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints });
  await touch('touchStart', { x, y: from });
  for (let way = 10; way <= distance; way += 10) await touch('touchMove', { x, y: from + way });
  await touch('touchEnd');
}

/**
 * A double press: the first touch hits `target`, the second one hits `next`, which the first has made appear.
 * If there are several, it hits the nearest. The second touch follows `after` milliseconds by the events' own
 * time stamps, however slow the machine is. `x` and `y` are the place of the first touch within `target`,
 * from 0 to 1.
 */
export async function press_twice(
  page: Page,
  target: Locator,
  next: Locator,
  { x = 0.5, y = 0.5, after = 400 } = {},
) {
  const session = await page.context().newCDPSession(page);
  const start = Date.now() / 1000;
  const touch = async ({ x, y }: { x: number; y: number }, timestamp: number) => {
    const send = (type: 'touchStart' | 'touchEnd', touchPoints: { x: number; y: number }[], time: number) =>
      session.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: time });
    await send('touchStart', [{ x, y }], timestamp);
    await send('touchEnd', [], timestamp + 0.02);
  };
  const place = await still_box(target);
  const first = { x: place.x + place.width * x, y: place.y + place.height * y };
  await touch(first, start);
  await still_box(next.first());
  // Corners may be round, so the second touch stays away from them.
  const near = (value: number, from: number, size: number) =>
    Math.min(Math.max(value, from + size * 0.15), from + size * 0.85);
  const places = (await Promise.all((await next.all()).map(each => each.boundingBox()))).map(box => {
    const second = { x: near(first.x, box!.x, box!.width), y: near(first.y, box!.y, box!.height) };
    return { second, distance: Math.hypot(second.x - first.x, second.y - first.y) };
  });
  const { second, distance } = places.sort((one, other) => one.distance - other.distance)[0]!;
  if (distance > 35) throw new Error(`What appeared is ${Math.round(distance)} points away`);
  await touch(second, start + after / 1000);
  // Wait, so that later events come after the second touch on a fast machine, too.
  await target.page().waitForTimeout(Math.max(0, start * 1000 + after - Date.now()));
}

/** The place of an element after it has stopped moving. */
export async function still_box(target: Locator) {
  await target.waitFor();
  for (let before = await target.boundingBox(); ; ) {
    await target.page().waitForTimeout(50);
    const now = await target.boundingBox();
    if (now && before && now.x === before.x && now.y === before.y) return now;
    before = now;
  }
}
