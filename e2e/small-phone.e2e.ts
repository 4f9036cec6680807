/*
 * Measures the layout in a browser: whether buttons can be reached, titles are cut off, or a menu
 * covers a value. The two measuring helpers run inside the page and judge a single moment, so the
 * journeys poll them or wait until the screen has settled. The last journey uses the ordinary page
 * and checks the wording of an empty list instead.
 */
import type { Locator, Page } from 'playwright-core';
import { button, expect, field, journey, open_route, open_specimen, sign_in } from './harness.ts';

/** The smallest phones. Spanish has longer words than English. */
const small_phone = { viewport: { width: 320, height: 568 } };

/** Whether the whole control can be seen and pressed: at its middle and near its edges. */
const is_whole = (control: Locator) =>
  control.evaluate(element => {
    // Tests three points at half height: a control at `x` 10 with a width of 100 is probed at 13,
    // 60 and 107. Outside the screen `elementFromPoint` gives null, and under another element it
    // gives that one. `contains` is false for both, so one hidden point is enough to fail. The
    // upper and lower edges aren't probed.
    const { x, y, width, height } = element.getBoundingClientRect();
    return [3, width / 2, width - 3].every(side =>
      element.contains(document.elementFromPoint(x + side, y + height / 2)),
    );
  });

async function open_sales(page: Page, url: string) {
  await sign_in(page, url, 'luis@example.com');
  await open_route(
    page,
    'Pedidos de venta y seguimiento de entregas pendientes',
    'Ventas, clientes y relaciones comerciales',
  );
}

journey('on a small phone, "OK" lies within the picker of a date with its time', async ({ open, server }) => {
  const page = await open(small_phone);
  await sign_in(page, server.url);
  await open_specimen(page);
  const moment = page.getByRole('combobox', { name: 'Day and time', exact: true });
  await moment.click();
  const picker = page.getByRole('dialog', { name: 'Day and time' });
  const ok = picker.getByRole('button', { name: 'OK' });
  // The picker may still be moving when it appears, hence the poll. "None" is then measured once.
  await expect.poll(() => is_whole(ok)).toBe(true);
  expect(await is_whole(picker.getByRole('button', { name: 'None' }))).toBe(true);
  await picker.getByLabel('Time').fill('09:45');
  await ok.click();
  await expect.poll(() => moment.textContent()).toContain('09:45');
});

journey('on a small phone, the bars of a form and of a list show whole buttons', async ({ open, server }) => {
  const page = await open(small_phone);
  await open_sales(page, server.url);
  await page.getByRole('checkbox').first().click();
  await expect.poll(() => is_whole(button(page, 'Marcar como urgente'))).toBe(true);
  // Takes the selection back before the record is opened from the list.
  await page.getByRole('checkbox').first().click();
  await page.getByText('S-0001 -').click();
  // `last()` decides if several buttons on the page match the name.
  for (const name of ['Guardar', 'Eliminar', 'Acciones'])
    await expect.poll(() => is_whole(button(page, name).last())).toBe(true);
});

/** Whether the text is shown in full, without dots at its end. */
const is_full = (text: Locator) => text.evaluate(element => element.scrollWidth <= element.clientWidth);

journey(
  'on a small phone, a button beside a title or a number cuts neither off',
  async ({ open, server }) => {
    const page = await open(small_phone);
    await sign_in(page, server.url, 'luis@example.com');
    const group = 'Ventas, clientes y relaciones comerciales';
    await open_route(page, 'Resumen de ventas', group);
    // A text 140 pixels wide in a box of 120 counts as cut off, while 120 in 120 passes. The
    // pattern takes the number alone or with its word.
    expect(await is_full(page.getByText(/^18( resultados)?$/))).toBe(true);
    await open_route(page, 'Clientes, proveedores y otros contactos comerciales', group);
    await page.getByText('Almeida Bakery').click();
    expect(await is_full(page.getByText('Contactos (2)'))).toBe(true);
  },
);

journey(
  'the menu of a field lies beside its label, and covers no part of the value',
  async ({ open, server }) => {
    const page = await open(small_phone);
    await open_sales(page, server.url);
    await page.getByText('S-0001 -').click();
    const priority = field(page, 'Prioridad');
    await priority.waitFor();
    expect(await is_whole(priority)).toBe(true);
    const value = (await priority.boundingBox())!;
    // Either language will do for the menu's name, since only its place matters here.
    const menu = (await button(page, 'More: Prioridad').or(button(page, 'Más: Prioridad')).boundingBox())!;
    // The menu may touch the value but not reach into it: with `y` 100 and a height of 24, the
    // value has to begin at 124 or lower.
    expect(menu.y + menu.height).toBeLessThanOrEqual(value.y);
  },
);

journey('an empty list of lines says so once', async ({ page, server }) => {
  await sign_in(page, server.url);
  await button(page, 'New sale').click();
  await button(page, 'Lines (0)').click();
  // The section must be open first. While it is closed, the absence of the other texts would prove
  // nothing.
  await expect.poll(() => button(page, 'Lines (0)').getAttribute('aria-expanded')).toBe('true');
  await page.getByText('No items — tap + to add').waitFor();
  expect(
    await page
      .getByText(/No records to show|Pull down/)
      .filter({ visible: true })
      .count(),
  ).toBe(0);
});
