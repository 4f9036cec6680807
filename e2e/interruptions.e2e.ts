/*
 * Puts off the upload of two photos, lets the server refuse them while the user types, and checks
 * that the questions about this take neither keystrokes nor a stray touch. At last the faults are
 * cleared, and both photos must arrive.
 */
import { readFileSync } from 'node:fs';
import {
  button,
  choose_file,
  choose_in_menu,
  expect,
  field,
  journey,
  open_sale,
  sign_in,
} from './harness.ts';

journey('questions wait while the user types, and ignore the next touch', async ({ page, server }) => {
  const { db, faults } = server.world;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  faults.add({ path: '/attachment/*', drop: 'before' });
  const names = ['front.png', 'back.png'];
  for (const name of names) {
    await choose_in_menu(page, 'Total', 'New Attachment');
    const gallery = page.getByRole('option', { name: 'Choose from gallery' });
    await choose_file(page, gallery, name, readFileSync('src/assets/favicon.png'));
    await button(page, 'Use photo').click();
    await button(page, 'Send later').click();
  }
  const comment = field(page, 'Comment');
  // Also puts the focus into the field, where the keystrokes below must land.
  await comment.fill('');
  faults.clear();
  faults.add({ path: '/attachment/add/*', status: 400, error: 'Too large' });

  // The app sends the photos again by itself, and asks about each refusal.
  let refused = 0;
  page.on('response', response => (refused += Number(response.status() === 400)));
  let typed = '';
  // Types until both refusals are in, then ten letters more, so that typing surely overlaps with
  // them.
  for (let left = 10; left; typed += 'x') {
    await page.keyboard.type('x', { delay: 50 });
    if (refused === names.length) left--;
  }
  expect(await comment.inputValue()).toBe(typed);

  // Presses the place of "Discard" in the first frame. From outside the page, a busy machine would be too late.
  await page.waitForFunction(() => {
    const place = [...document.querySelectorAll('[aria-label="Discard"]')].at(-1)?.getBoundingClientRect();
    const target = place && document.elementFromPoint(place.x + 10, place.y + 10);
    target?.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    // False makes Playwright look again in the next frame, so the click is sent once.
    return !!target;
  });
  faults.clear();
  // Both questions must still be there, which shows that the early click discarded nothing.
  for (const _name of names) await button(page, 'Try again').last().click();
  const arrived = () => db.all('attachment').filter(({ filename }) => names.includes(String(filename)));
  await expect.poll(() => arrived().length).toBe(names.length);
});
