import type { Page } from 'playwright-core';
import { button, expect, field, journey, open_route, press_as_on_a_phone, sign_in } from './harness.ts';

async function open_task(page: Page, title: string) {
  await page.getByRole('button', { name: title, exact: true }).filter({ visible: true }).tap();
  await expect.poll(() => field(page, 'Title').inputValue()).toBe(title);
}

journey(
  'what follows from a number is stored with it, though "Save" takes no focus',
  async ({ page, server }) => {
    const [task, other] = server.world.db.all('task').filter(({ state }) => state === 'open');
    await sign_in(page, server.url);
    await press_as_on_a_phone(page);
    await open_route(page, 'Tasks', 'Work');
    await open_task(page, task!.title);
    await field(page, 'Progress %').tap();
    await page.keyboard.type('100');
    await button(page, 'Save').tap();
    await expect.poll(() => [task!.progress, task!.state]).toEqual([100, 'done']);
    // The field still has the focus: leaving it is no second edit.
    await page.getByText('Task', { exact: true }).first().waitFor();
    await button(page, 'Back to the list').tap();
    await open_task(page, other!.title);
    expect(await page.evaluate(() => document.activeElement?.tagName)).not.toBe('INPUT');
  },
);

journey(
  'the picker of a day stays closed over the next record, and takes no day of another month',
  async ({ page, server }) => {
    const { db } = server.world;
    const [task, other] = db.all('task').filter(({ state }) => state === 'open');
    task!.due = '2026-03-10';
    await sign_in(page, server.url);
    await press_as_on_a_phone(page);
    await open_route(page, 'Tasks', 'Work');
    await open_task(page, task!.title);
    // Who has picked the end goes on to the next field, which is "Due".
    await field(page, 'End').tap();
    await page.getByRole('dialog', { name: 'End' }).getByText('OK').tap();
    const picker = page.getByRole('dialog', { name: 'Due' });
    // March 2026 begins on a Sunday, so its first week begins with a Monday of February.
    const first = picker.getByRole('gridcell').first();
    expect([await first.textContent(), await first.getAttribute('aria-disabled')]).toEqual(['23', 'true']);
    await picker.getByRole('gridcell', { name: /March 12/ }).tap();
    await picker.waitFor({ state: 'detached' });
    await button(page, 'Save').tap();
    await expect.poll(() => task!.due).toBe('2026-03-12');
    await button(page, 'Back to the list').tap();
    await open_task(page, other!.title);
    await page.waitForTimeout(300);
    expect(await page.getByRole('dialog').count()).toBe(0);
  },
);

journey('a filter searches with the return key, and says how it compares', async ({ page, server }) => {
  await sign_in(page, server.url);
  await press_as_on_a_phone(page);
  await open_route(page, 'Sales', 'Sales and customers');
  const chips = page.getByRole('button', { name: /^Remove filter/ }).filter({ visible: true });
  await button(page, 'Filters').filter({ visible: true }).tap();
  await button(page, '+ Add filter').tap();
  await page.getByRole('dialog').last().getByText('Total', { exact: true }).tap();
  const sheet = page.getByRole('dialog', { name: 'Search' });
  await sheet.getByRole('combobox', { name: 'Seleccione Operador' }).last().tap();
  await page.getByRole('dialog').last().getByText('>', { exact: true }).tap();
  await sheet.getByLabel('Total', { exact: true }).last().tap();
  await page.keyboard.type('4000');
  await page.keyboard.press('Enter');
  await sheet.waitFor({ state: 'detached' });
  await expect.poll(() => chips.allTextContents()).toEqual([expect.stringMatching(/^Total > € 4000/)]);
  const { db } = server.world;
  const found = db
    .all('sale')
    .filter(sale => sale.company === 1 && Number(db.value('sale', sale, 'total')) > 4000);
  await page.getByText(`${found.length} Results`).filter({ visible: true }).waitFor();
});
