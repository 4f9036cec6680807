/*
 * Tries out the controls of a form one by one: keyboard use, lists and calendars, files, comments,
 * labels, styles that depend on values, and options that depend on another field. Many journeys
 * use record 1 of the specimen, whose form is view 81. Changes to that view or its rows are made
 * through server.world before signing in, so that the page reads them from the start. Where timing
 * is the point, a reply is delayed or held back, and the page is checked before and after it
 * arrives.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { view_of } from '../devserver/views/index.ts';
import {
  button,
  choose_file,
  expect,
  field,
  journey,
  open_route,
  open_sale,
  open_specimen,
  pick,
  sign_in,
} from './harness.ts';

journey('a form can be filled in with the keyboard alone', async ({ open, server }) => {
  const page = await open({ hasTouch: false });
  await sign_in(page, server.url);
  await open_specimen(page);
  const { keyboard } = page;
  // Kept as it is before the journey changes it, for the comparison at the end.
  const day = server.world.db.get('specimen', 1)!.day as string;

  // The Enter key leaves a text area, as it leaves any other field.
  await field(page, 'Text area').focus();
  await keyboard.press('Enter');
  await expect
    .poll(() => field(page, 'Text area').evaluate(node => node === document.activeElement))
    .toBe(false);
  // The text is still the stored one, so the key has not added a line break on its way out.
  expect(await field(page, 'Text area').inputValue()).toBe(server.world.db.get('specimen', 1)!.memo);

  // A relation: Enter opens its list, and the search ignores accents.
  await field(page, 'Linked record').focus();
  await keyboard.press('Enter');
  await page.getByRole('searchbox').waitFor();
  await keyboard.type('garcia s');
  await expect.poll(() => page.getByRole('option').count()).toBe(1);
  await keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  // A choice of several options: the stored ones are already ticked.
  await field(page, 'Some of several').focus();
  await keyboard.press('Enter');
  const ticks = page.getByRole('dialog').getByRole('checkbox', { checked: true });
  await expect.poll(() => ticks.count()).toBe(2);
  // The arrow moves on to an option that isn't ticked yet, and Enter ticks it, which takes the
  // count from 2 to 3. Enter on a ticked one would take it down to 1.
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  await expect.poll(() => ticks.count()).toBe(3);
  await button(page, 'OK').focus();
  await keyboard.press('Enter');
  // A dialog that closes gives the focus back to its field.
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  // A day: an arrow key goes one week on. Escape closes only the calendar and changes nothing.
  await field(page, 'Day').focus();
  await keyboard.press('Enter');
  // While a dialog slides in, it has no role yet, and ignores Escape.
  await page.getByRole('dialog').getByRole('grid').waitFor();
  // Moves away from the stored day, so that Escape has something to throw away. If the move were
  // kept, the day stored at the end would not be exactly one week later.
  await keyboard.press('PageDown');
  await keyboard.press('Escape');
  await page.getByRole('grid').waitFor({ state: 'detached' });
  await expect.poll(() => field(page, 'Day').evaluate(node => node === document.activeElement)).toBe(true);
  await keyboard.press('Enter');
  await page.getByRole('grid').waitFor();
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');

  // A typed number stays as it is until the field is left.
  await field(page, 'Decimal number').focus();
  await keyboard.press('Control+a');
  await keyboard.type('-3,');
  // '-3,' is not yet a whole number. If the field tidied it up at this point, the 5 typed next
  // would end up in the wrong place.
  expect(await field(page, 'Decimal number').inputValue()).toBe('-3,');
  await keyboard.type('5');
  // Moving the focus leaves the number field, which settles '-3,5' as -3.5 before Enter presses
  // the button.
  await button(page, 'Save').focus();
  await keyboard.press('Enter');

  const specimen = () => server.world.db.get('specimen', 1)!;
  await expect.poll(() => specimen().decimal).toBe(-3.5);
  expect(server.world.db.get('party', specimen().party)!.name).toMatch(/^García/);
  // Sorts a copy, so that the stored array keeps its order.
  expect([...specimen().several].sort()).toEqual(['fri', 'mon', 'wed']);
  // Days without a time are parsed as UTC, so a week is always 604,800,000 ms, even where the
  // clocks change in between.
  expect(Date.parse(specimen().day) - Date.parse(day)).toBe(7 * 24 * 3_600_000);
});

journey('lists and calendars that open over a dialog take the keyboard', async ({ open, server }) => {
  const page = await open({ hasTouch: false });
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await button(page, 'New event').click();
  const { keyboard } = page;
  await field(page, 'Party').press('Enter');
  await page.getByRole('searchbox').waitFor();
  await keyboard.type('garcia s');
  await expect.poll(() => page.getByRole('option').count()).toBe(1);
  await keyboard.press('Enter');
  await expect.poll(() => field(page, 'Party').innerText()).toMatch(/^García S/);

  const due = field(page, 'Due');
  // The day that the form starts with is not fixed here, so the check at the end just asks for a
  // different one.
  const before = await due.innerText();
  await due.press('Enter');
  // The list of days opened over the dialog comes last in the page, after any grid of the screen
  // below.
  await page.getByRole('grid').last().waitFor();
  // Also after it has slid in.
  await page.waitForTimeout(400);
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  await expect.poll(() => due.innerText()).not.toBe(before);
});

journey('a form can be used after its button has failed', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  const specimen = () => server.world.db.get('specimen', 1)!;
  // Loses the connection for the first press only. The second request goes through, which tells a
  // failed press from a form that stays blocked.
  server.world.faults.add({ path: '/actions/method/add_one', drop: true, times: 1 });
  await button(page, 'Add one').click();
  await page.getByRole('alert').first().waitFor();
  // This press would not reach a form that is still blocked.
  await button(page, 'Add one').click();
  // Two presses but a single addition: the one that failed must not count.
  await expect.poll(() => field(page, 'Whole number').inputValue()).toBe('8');

  // Zero is a value and not an empty field. It has to be stored as 0, and the field computed from
  // it has to show '0,000' instead of nothing.
  await field(page, 'Decimal number').fill('0');
  await button(page, 'Save').click();
  await expect.poll(() => specimen().decimal).toBe(0);
  await expect.poll(() => field(page, 'Decimal number times two').inputValue()).toBe('0,000');
});

journey('a file is saved in a field, and can be opened on another device', async ({ open, server }) => {
  const page = await open();
  await sign_in(page, server.url);
  await open_specimen(page);
  // The field already holds a file, which has to go before another one can be added.
  await button(page, 'Remove file: File').click();
  await button(page, 'Add file: File').click();
  const photo = readFileSync('src/assets/favicon.png');
  await choose_file(page, page.getByRole('option', { name: 'Choose from gallery' }), 'door.png', photo);
  await button(page, 'Use photo').click();
  await page.getByText('door.png').first().waitFor();
  await button(page, 'Save').click();
  await expect.poll(() => server.world.db.get('specimen', 1)!.file?.name).toBe('door.png');

  // A second page with its own sign-in has nothing of the first one in memory, so the file has to
  // come from the server.
  const other = await open({ acceptDownloads: true });
  await sign_in(other, server.url);
  await open_specimen(other);
  // The wait starts before the press, because a download that began earlier would be missed.
  const downloading = other.waitForEvent('download');
  await button(other, 'Download: File').click();
  const download = await downloading;
  expect(download.suggestedFilename()).toMatch(/\.png$/);
  // Compares the bytes, as a file with the right name could still have been damaged on the way.
  expect(readFileSync(await download.path()).equals(photo)).toBe(true);
});

journey("a field's menu shows its comments and files", async ({ page, server }) => {
  const place = { model: 'specimen', record: 1 };
  const id = Number(view_of(81)!.fields.find(({ original_name }) => original_name === 'name')!.id);
  server.world.db.insert('note', { ...place, field: id, name: 'Ben', description: 'Is this still true?' });
  // A note on the same record but on another field. Without it, a card that showed all the notes
  // of the record would pass as well.
  server.world.db.insert('note', { ...place, field: id + 1, name: 'Ben', description: 'Of another field' });
  await sign_in(page, server.url);
  await open_specimen(page);
  await button(page, 'Comments: Text line').click();
  const card = page.getByRole('dialog', { name: 'Comments: Text line' });
  await card.getByText('Is this still true?').waitFor();
  expect(await card.getByText('Of another field').count()).toBe(0);
  await card.getByRole('button', { name: 'Close' }).click();
  await card.waitFor({ state: 'detached' });

  await button(page, 'More: Text line').click();
  await page.getByRole('menuitem', { name: 'Attachments', exact: true }).click();
  await page.getByText('No attachments on this field yet.').waitFor();
});

journey("a label ignores the parts of its style that a phone can't draw", async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  const label = page.getByText('Linked record that depends', { exact: true });
  // Reads the size and weight that the browser really applies, so it doesn't matter by which way a
  // style might have got through.
  const look = await label.evaluate(node => {
    const { fontSize, fontWeight } = getComputedStyle(node);
    return { fontSize, fontWeight };
  });
  expect(look).toEqual({ fontSize: '15px', fontWeight: '400' });
});

journey('fields whose label is hidden show none, but screen readers tell it', async ({ page, server }) => {
  const hidden = server.world.designs
    .edit(81)
    .fields.filter(({ name }) => ['contact', 'page'].includes(name));
  for (const each of hidden) each.hide_label = true;
  await sign_in(page, server.url);
  await open_specimen(page);
  // The name of the group is found by its role, as a screen reader would find it, while the loop
  // below makes sure that the same text is not visible anywhere.
  await page.getByRole('radiogroup', { name: 'Linked record that depends' }).waitFor();
  await button(page, 'Edit: Formatted text').waitFor();
  for (const { description } of hidden)
    expect(await page.getByText(description, { exact: true }).count()).toBe(0);
});

journey(
  'a section whose style depends on a text gets it once the text is typed',
  async ({ page, server }) => {
    const section = server.world.designs.edit(81).fields.find(({ name }) => name === 'plain')!;
    Object.assign(section, { conditional_style: true, conditional_style_dependencies: 'name' });
    // Counts how often the page has asked for the style of this one section. Requests for other
    // fields are left out by their id in the query.
    const asked = () =>
      server.world.requests.filter(
        ({ path, query }) =>
          path === '/field/conditional_style' &&
          new URLSearchParams(query).get('field') === String(section.id),
      ).length;
    await sign_in(page, server.url);
    await open_specimen(page);
    await expect.poll(asked).toBe(1);
    await field(page, 'Text line').fill('');
    await field(page, 'Text line').pressSequentially('-12');
    await field(page, 'Text line').press('Enter');
    const title = page.getByText('Plain values of -12');
    await expect.poll(() => title.evaluate(node => getComputedStyle(node).color)).toBe('rgb(179, 38, 30)');
    // One request came with the opening of the form and one after the text was finished. Emptying
    // the field and typing the three characters asked for nothing, or the count would be higher.
    expect(asked()).toBe(2);
  },
);

journey("late options of the former party don't replace those of the new one", async ({ page, server }) => {
  const { db } = server.world;
  const contacts = (party: number) => db.all('contact').filter(row => row.party === party);
  // Both parties need more than one contact, so that two real lists of options can be told apart.
  const [first, second] = db.all('party').filter(({ id }) => id > 1 && contacts(id).length > 1);
  await sign_in(page, server.url);
  await open_specimen(page);
  const radios = page.getByRole('radiogroup', { name: 'Linked record that depends' }).getByRole('radio');
  await radios.first().waitFor();

  // The field itself reads its options, too. Only the contacts of the first party are late.
  const of_first = ({ pathname, searchParams }: URL) =>
    pathname.endsWith('/field_options') && searchParams.get('search') === `[["party","=",${first!.id}]]`;
  // Two promises steer the held reply: held tells the journey that the request has been caught,
  // and released tells the route to let the reply go. The function passed to a promise runs at
  // once, so release is already the real one when it is called below.
  let release = () => {};
  const released = new Promise<void>(resolve => (release = resolve));
  const held = new Promise<void>(resolve => {
    void page.route(of_first, async route => {
      // The reply is fetched before the wait. What arrives late is therefore the true answer for
      // the first party, as it would be on a slow network.
      const response = await route.fetch();
      resolve();
      await released;
      await route.fulfill({ response });
    });
  });
  await pick(page, 'Linked record', first!.name);
  // Changing the party earlier could mean that the first request is never sent, and then nothing
  // would be late.
  await held;
  await pick(page, 'Linked record', second!.name);
  const shown = () => radios.evaluateAll(nodes => nodes.map(node => node.getAttribute('aria-label')).sort());
  const wanted = contacts(second!.id)
    .map(({ name }) => name)
    .sort();
  // The new options must appear while the old reply is still held back, so the field may not wait
  // for it.
  await expect.poll(shown).toEqual(wanted);
  // Prepared before release(), since the reply may arrive right after it.
  const arrived = page.waitForResponse(response => of_first(new URL(response.url())));
  release();
  await arrived;
  // Time enough to draw the late options.
  await page.waitForTimeout(300);
  expect(await shown()).toEqual(wanted);
});

journey('a save does not wait until all photos of the record are loaded', async ({ page, server }) => {
  const { db, faults, requests } = server.world;
  const pixel =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const documents = Array.from(
    { length: 8 },
    (_, at) => db.insert('attachment', { filename: `Photo ${at}.png`, type: 'image/png', data: pixel }).id,
  );
  Object.assign(db.get('sale', 2)!, { documents });
  const read = () => requests.filter(({ path }) => documents.some(id => path.endsWith(`/attachment/${id}`)));
  faults.add({ path: '/attachment/*', delay: 5000 });

  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('Typed');
  // One request while its reply takes five seconds: the photos are asked for one after the other,
  // and seven are still to come when Save is pressed.
  await expect.poll(() => read().length).toBe(1);
  await button(page, 'Save').click();
  await expect.poll(() => db.get('sale', 2)!.comment).toBe('Typed');
  // The comment is stored although some photos haven't even been asked for. A save that queued up
  // behind them would come after all eight.
  expect(read().length).toBeLessThan(documents.length);

  // Ends the delay for the photos that are left. The save must not have stopped their loading, so
  // all of them are asked for in the end.
  faults.clear();
  await expect.poll(() => read().length).toBe(documents.length);
});

journey.for([
  ['a tap beside the list', (page: Page) => page.mouse.click(5, 5)],
  ['the back key', (page: Page) => page.keyboard.press('Escape')],
] as const)('%s keeps the ticks of a multiple choice', async ([, leave], { page, server }) => {
  // The same row is read again after the save, so its number of options is noted first.
  const specimen = server.world.db.get('specimen', 1)!;
  const before = specimen.several.length;
  await sign_in(page, server.url);
  await open_specimen(page);
  await page.getByRole('combobox', { name: 'Some of several', exact: true }).click();
  const list = page.getByRole('dialog', { name: 'Some of several' });
  // Takes an option without a tick, so that the count must rise by one. The list is then left
  // without pressing OK.
  await list.getByRole('checkbox', { checked: false }).first().click();
  await leave(page);
  await list.waitFor({ state: 'detached' });
  await button(page, 'Save').click();
  await expect.poll(() => specimen.several.length).toBe(before + 1);
});
