/*
 * Checks that numbers, days and times keep their value on the way from the keyboard through the
 * database and back, and that a value can be emptied just where it is optional. The first journey
 * runs in two time zones on opposite sides of UTC, so that a day shifted by the conversion shows
 * up in at least one of them. What the user sees is read from the fields, and what was stored from
 * server.world.db.
 */
import type { Page } from 'playwright-core';
import { button, expect, field, journey, open_sale, open_specimen, sign_in, the_bell } from './harness.ts';

/**
 * Gives null when the field has no such attribute, which is how the journeys below recognise an
 * emptied choice.
 */
const shown = (page: Page, label: string) => field(page, label).getAttribute('aria-valuetext');

for (const [timezoneId, hours_from_utc] of [
  ['America/Lima', -5],
  ['Pacific/Kiritimati', 14],
] as const)
  journey(`numbers and times are the same after a reload in ${timezoneId}`, async ({ open, server }) => {
    const specimen = () => server.world.db.get('specimen', 1)!;
    const page = await open({ timezoneId });
    await sign_in(page, server.url);
    await open_specimen(page);

    const number = field(page, 'Decimal number');
    await number.fill('');
    await number.pressSequentially('1.234.567,05');
    await number.blur();
    // The dot separates thousands and the comma decimals. Leaving the field fills up to three
    // decimals, so ',05' becomes ',050'.
    await expect.poll(() => number.inputValue()).toBe('1.234.567,050');
    // In a field that is being edited, the number has no thousands separators and is selected as a whole.
    await number.click();
    await expect.poll(() => number.inputValue()).toBe('1234567,050');
    await page.keyboard.type('7,4');
    expect(await number.inputValue()).toBe('7,4');
    await number.blur();
    await expect.poll(() => number.inputValue()).toBe('7,400');
    await number.click();
    await page.keyboard.type('1234567,05');
    await number.blur();

    await field(page, 'Day').click();
    const calendar = page.getByRole('dialog');
    // A day in another decade takes a few presses.
    const years = calendar.getByRole('button', { name: 'Choose month and year' });
    await years.click();
    await years.click();
    for (const name of ['Next month', '2045', 'May'])
      await calendar.getByRole('button', { name, exact: true }).click();
    await calendar.getByRole('gridcell').filter({ hasText: /^17$/ }).click();
    // No month is chosen here, so the later checks on this field look at the day and the time
    // alone.
    await field(page, 'Day and time').click();
    await calendar.getByRole('gridcell').filter({ hasText: /^17$/ }).click();
    await calendar.getByLabel('Time').fill('23:45');
    await calendar.getByRole('button', { name: 'OK', exact: true }).click();
    const entered = [await shown(page, 'Day'), await shown(page, 'Day and time')];
    // Guards the comparison after the reload: had both fields stayed empty, null would equal null
    // and prove nothing.
    expect(entered.map(text => text?.includes('17'))).toEqual([true, true]);

    await page.getByRole('button', { name: 'Save', exact: true }).click();
    await expect.poll(() => specimen().decimal).toBe(1234567.05);
    expect(specimen().day).toBe('2045-05-17');
    // The moment is stored in UTC. In Lima, 23:45 on the 17th is stored as 04:45 on the 18th, and
    // adding -5 hours leads back. In Kiritimati it is stored as 09:45 on the 17th, and 14 hours
    // are added.
    const local = new Date(
      Date.parse(`${specimen().moment.replace(' ', 'T')}Z`) + hours_from_utc * 3_600_000,
    );
    expect(local.toISOString()).toMatch(/-17T23:45:00/);

    await page.reload();
    await the_bell(page).waitFor();
    await open_specimen(page);
    expect([await shown(page, 'Day'), await shown(page, 'Day and time')]).toEqual(entered);
    expect(await field(page, 'Looked up day').inputValue()).toMatch(/^\d\d\/\d\d\/\d{4}$/);
    expect(await shown(page, 'The day after')).toBe(entered[0]!.replace('17', '18'));

    // Pressing a number without changing it is no edit, so leaving the form asks no question.
    await number.click();
    await expect.poll(() => number.inputValue()).toBe('1234567,050');
    await number.blur();
    await button(page, 'Back to the list').click();
    await number.waitFor({ state: 'hidden' });
    expect(specimen().decimal).toBe(1234567.05);
  });

journey(
  '"None" empties optional links, choices and dates, and is missing where a value is required',
  async ({ page, server }) => {
    const { db } = server.world;
    await sign_in(page, server.url);
    await open_sale(page, 'S-0001');
    const none = page.getByRole('dialog').getByRole('button', { name: 'None' });
    for (const name of ['Customer', 'Date']) {
      await field(page, name).click();
      const dialog = page.getByRole('dialog', { name });
      // Waits for the options or the days. Before they are drawn, the missing "None" would prove
      // nothing.
      await dialog.getByRole('option').or(dialog.getByRole('gridcell')).first().waitFor();
      expect(await none.count()).toBe(0);
      await button(page, 'Close').click();
    }
    for (const name of ['Delivery', 'Priority', 'Salesperson']) {
      await field(page, name).click();
      await none.click();
      await expect.poll(() => shown(page, name)).toBeNull();
    }
    await button(page, 'Save').click();
    const empty = { delivery: null, priority: null, salesperson: null };
    await expect.poll(() => db.all('sale').find(({ number }) => number === 'S-0001')).toMatchObject(empty);

    await open_specimen(page);
    const contacts = page.getByRole('radiogroup', { name: 'Linked record that depends' });
    await contacts.getByRole('button', { name: 'None' }).click();
    await button(page, 'Save').click();
    await expect.poll(() => db.get('specimen', 1)!.contact).toBeNull();
  },
);

journey.extend({ today: '2026-03-10' })(
  'a day that may not be in the past stays in a form that was open over midnight',
  async ({ page, server }) => {
    const specimen = server.world.db.get('specimen', 1)!;
    // Set in the database before the form opens, so that the day is still allowed when the record
    // is read.
    specimen.day = '2026-03-10';
    await sign_in(page, server.url);
    await open_specimen(page);
    // This name makes the first save fail, which keeps the form open with its edits while the
    // clock moves to the next day.
    await field(page, 'Text line').fill('refuse me');
    await page.clock.setFixedTime(new Date('2026-03-11T08:00Z'));
    await button(page, 'Save').click();
    await page.getByText('This name is refused').first().waitFor();
    await field(page, 'Text line').fill('Corrected');
    // The day is now yesterday, but the user hasn't touched it. The rule against past days must
    // not stop the corrected name from being saved.
    await button(page, 'Save').click();
    await expect.poll(() => specimen.name).toBe('Corrected');
    expect(specimen.day).toBe('2026-03-10');
  },
);
