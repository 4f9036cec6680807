/*
 * Drives whole forms in a browser, from typing and choosing to saving, deleting and leaving, and
 * compares what the user sees with the records in the store of the server. Requests that are held
 * or refused on purpose fix the order of events, so that a test can look at a form between two
 * answers. The store is changed only after the app has been answered, so most comparisons with it
 * are polled. Records and designs that a test needs in another shape are changed before the
 * sign-in.
 */
import type { Values } from '../devserver/http.ts';
import {
  button,
  choose_file,
  desktop,
  expect,
  field,
  journey,
  open_route,
  open_sale,
  open_specimen,
  phone,
  pick,
  sign_in,
  tablet,
} from './harness.ts';

journey('the user fills in every kind of field, and the server stores it', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  // Read anew at each call, so that the checks also see a record that was replaced by a save.
  const specimen = () => server.world.db.get('specimen', 1)!;
  // A copy, as the stored object may be changed in place and would then be compared with itself.
  const first = { ...specimen() };
  const asked = new Set<string>();
  page.on('request', request => {
    // Notes which fields the form has reported to the server as changed. The listener is set
    // before the first input, so none is missed.
    if (request.url().endsWith('/data/on_change'))
      for (const name of request.postDataJSON().changed_fields) asked.add(name);
  });

  // The server refuses this name at the save, which is needed for the second half of the test.
  await field(page, 'Text line').fill('refuse me');
  await field(page, 'Text area').fill('One line\nand another');
  await field(page, 'Whole number').fill('12');
  // The comma is the decimal sign of this user. The store has to hold -1.5 in the end.
  await field(page, 'Decimal number').fill('-1,5');
  await field(page, 'Yes or no').click();
  await pick(page, 'One of several', 'Blue');
  // Before the save, the server works out what follows.
  await page.getByText('refuse me × 12, blue').waitFor();
  // Monday and Friday are already chosen, so this adds a third day and must not replace them.
  await pick(page, 'Some of several', 'Wednesday');
  await pick(page, 'Linked records', 'Wholesale');

  await field(page, 'Day').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Next month' }).click();
  // The eleventh cell lies in the new month even if the grid begins with up to six days of the
  // month before. So the chosen day is later than the stored one.
  await page.getByRole('dialog').getByRole('gridcell').nth(10).click();

  await field(page, 'Day and time').click();
  // Typed without a leading zero. The check at the end looks only at the minutes and seconds, so
  // it doesn't depend on the hour.
  await page.getByRole('dialog').getByLabel('Time').fill('9:05');
  await page.getByRole('dialog').getByRole('button', { name: 'OK', exact: true }).click();

  // The choices of the contact follow the chosen party.
  await pick(page, 'Linked record', 'Rossi Supplies');
  await page
    .getByRole('radiogroup', { name: 'Linked record that depends' })
    .getByRole('radio', { name: 'Leon Ivanova' })
    .click();

  await button(page, 'Edit: Formatted text').click();
  const editor = page.getByRole('dialog', { name: 'Formatted text' });
  await editor.frameLocator('iframe').locator('[contenteditable=true]').fill('Written by hand');
  await editor.getByRole('button', { name: 'OK', exact: true }).click();

  // The file that is already stored is taken out first, as the new one is to take its place.
  await button(page, 'Remove file: File').click();
  await button(page, 'Add file: File').click();
  await choose_file(page, page.getByText('Choose file'), 'plan.pdf', '%PDF-');
  await page.getByText('plan.pdf').first().waitFor();

  await button(page, 'New item').click();
  // The dialog opened last is the one of the new line.
  const line = page.getByRole('dialog').last();
  await line.getByLabel('Name', { exact: true }).fill('A new item');
  await line.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('button', { name: 'Child records (4)' }).waitFor();

  const choices = ['yes', 'one', 'several', 'tags', 'day', 'moment', 'contact', 'page', 'file'];
  // These fields must each have been reported after a choice. The poll lists the names still
  // missing, so a failure tells which ones they are.
  await expect.poll(() => choices.filter(name => !asked.has(name))).toEqual([]);

  // A refused save marks the wrong fields and keeps the typed values.
  await button(page, 'Save').click();
  await page.getByText('This name is refused').first().waitFor();
  await expect.poll(() => field(page, 'Text line').getAttribute('aria-invalid')).toBe('true');
  // Only the field that the server named is marked, not every field of the refused save.
  expect(await field(page, 'Whole number').getAttribute('aria-invalid')).not.toBe('true');
  expect(await field(page, 'Text area').inputValue()).toBe('One line\nand another');
  // The number is still the old one, so the refused save stored nothing of the form.
  expect(specimen().whole).toBe(7);

  await field(page, 'Text line').fill('Accepted');
  await button(page, 'Save').click();
  // Once the name has changed, the whole save has been written, so the values below need no
  // polling of their own.
  await expect.poll(() => specimen().name).toBe('Accepted');
  expect(specimen()).toMatchObject({
    memo: 'One line\nand another',
    whole: 12,
    decimal: -1.5,
    yes: false,
    one: 'blue',
    several: expect.arrayContaining(['mon', 'wed', 'fri']),
    tags: [4],
    moment: expect.stringMatching(/:05:00$/),
    party: server.world.db.all('party').find(party => party.name === 'Rossi Supplies')!.id,
    page: expect.stringContaining('Written by hand'),
    file: expect.objectContaining({ name: 'plan.pdf' }),
  });
  expect(specimen().day > first.day).toBe(true);
  // The old contact belonged to another party and had to give way to the chosen one.
  expect(specimen().contact).not.toBe(first.contact);
  expect(server.world.db.all('specimen.item').filter(item => item.specimen === 1)).toHaveLength(4);

  // The button counts on from the typed 12, and the result is both shown and stored.
  await button(page, 'Add one').click();
  await expect.poll(() => field(page, 'Whole number').inputValue()).toBe('13');
  expect(specimen().whole).toBe(13);
});

journey('a long error below a field is shown in full when the user presses it', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Parties', 'Sales and customers');
  await page.getByText('Almeida Bakery').click();
  // With a comma as the decimal sign, the point can mean thousands or decimals. So the error
  // offers both readings, 5495 and 5,4950.
  await field(page, 'Credit limit').fill('5.495');
  // Leaving the field brings up its error.
  await field(page, 'Phone').click();
  await page.getByText('Write 5495 or 5,4950').click();
  await page.getByRole('alert', { name: 'Write 5495 or 5,4950' }).waitFor();
});

journey(
  'a stored choice that the view does not offer stays until it is unticked',
  async ({ page, server }) => {
    const specimen = () => server.world.db.get('specimen', 1)!;
    specimen().several = ['mon', 'fri'];
    const several = server.world.designs.edit(81).fields.find(({ name }) => name === 'several')!;
    // Friday stays in the record but is no longer offered by the view.
    several.selection_options = several.selection_options.filter(({ value }: Values) => value !== 'fri');
    await sign_in(page, server.url);
    await open_specimen(page);
    await pick(page, 'Some of several', 'Wednesday');
    await button(page, 'Save').click();
    // The new day is added at the end, and the choice without an option is kept.
    await expect.poll(() => specimen().several).toEqual(['mon', 'fri', 'wed']);
    // Without an option there is no label, so the entry is found by its bare value.
    await pick(page, 'Some of several', 'fri');
    await button(page, 'Save').click();
    await expect.poll(() => specimen().several).toEqual(['mon', 'wed']);
  },
);

journey('a notice with several errors stays long enough to be read', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Parties', 'Sales and customers');
  await page.getByText('Almeida Bakery').click();
  await field(page, 'Credit limit').fill('5.495');
  // A second error, so that one notice has to tell both.
  await field(page, 'Name').fill('');
  // The clock is replaced before the save, so that the timer of the notice runs on it. The 3.5
  // seconds below then pass without a real wait.
  await page.clock.install();
  await button(page, 'Save').click();
  const notice = page.getByRole('alert', { name: /Write 5495 or 5,4950 .*complete the required fields/ });
  await notice.waitFor();
  await page.clock.runFor(3500);
  expect(await notice.count()).toBe(1);
});

journey('edits stay when the user visits another view', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  await field(page, 'Text line').fill('Half typed');
  await open_route(page, 'Every kind of field');
  // Opening another record would drop the edits, so the app asks first. "Cancel" leads back to the
  // form with the typed text.
  await page.getByText('Specimen 2').first().click();
  const question = page.getByRole('dialog', { name: /unsaved changes/ });
  await question.getByRole('button', { name: 'Cancel' }).click();
  expect(await field(page, 'Text line').inputValue()).toBe('Half typed');

  // From the record with the edits, the user can step on through the list again.
  await open_route(page, 'Every kind of field');
  // It is the record with the edits, so no question comes up and the typed text is still there.
  await page.getByText('Specimen 1').first().click();
  await button(page, 'Next record').waitFor();
  expect(await field(page, 'Text line').inputValue()).toBe('Half typed');

  await open_route(page, 'Every kind of field');
  await page.getByText('Specimen 2').first().click();
  // This answer stores the first record and then goes on to the second. Both are checked, one in
  // the form and one in the store.
  await question.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => field(page, 'Text line').inputValue()).toBe('Specimen 2');
  expect(server.world.db.get('specimen', 1)!.name).toBe('Half typed');
});

journey('a button can be pressed again after the user left its question', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  const question = page.getByRole('dialog', { name: 'In small letters?' });
  const more = page.getByRole('dialog', { name: 'Everybody will hear it. Go on?' });
  // Leaving the question twice shows that the button works again each time. The last answer then
  // proves that it still has its effect.
  for (const answer of ['< Back', '< Back', 'Whisper']) {
    await button(page, 'Ask first').click();
    // The same holds for a button within the question that asks a second one.
    for (const _time of ['first', 'second']) {
      await question.getByRole('button', { name: 'Shout' }).click();
      await more.getByRole('button', { name: '< Back' }).click();
      // Without this wait, the next turn could find the dialog that is still closing.
      await more.waitFor({ state: 'detached' });
    }
    await question.getByRole('button', { name: answer }).click();
    await question.waitFor({ state: 'detached' });
  }
  await expect.poll(() => field(page, 'Text line').inputValue()).toBe('specimen 1');
  // The changed name has to reach the store through a normal save of the form.
  await button(page, 'Save').click();
  await expect.poll(() => server.world.db.get('specimen', 1)!.name).toBe('specimen 1');
});

journey('after a press in a form, only the pressed button has a spinner', async ({ page, server }) => {
  const { faults } = server.world;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  // A button of the menu runs the same action, which saves the sale first.
  const pressed = button(page, 'Print');
  const spinners = page.getByRole('button').getByRole('progressbar');
  // Counts the spinners in "Print" and in all buttons together. Only the pair 1 and 1 means that
  // there is one spinner and that it is in the pressed button.
  const shown = () => Promise.all([pressed.getByRole('progressbar').count(), spinners.count()]);
  const printing = faults.hold('/actions/report*');
  await pressed.click();
  await printing.ready;
  await expect.poll(shown).toEqual([1, 1]);
  printing.release();
  await expect.poll(shown).toEqual([0, 0]);

  const discount = button(page, '10 % off all lines');
  const others = ['Delete', 'Actions', 'Confirm'].map(name => button(page, name));
  // An opacity below 1 is what a user sees of a button that can't be pressed for now.
  const faded = () =>
    Promise.all(others.map(other => other.evaluate(each => Number(getComputedStyle(each).opacity) < 1)));
  const answer = faults.hold('/actions/classmethod');
  await discount.click();
  await answer.ready;
  await expect.poll(faded).toEqual([true, true, true]);
  // The form reads its sale again after the action. This hold is set before the answer is
  // released, otherwise the reading could slip through.
  const reading = faults.hold({ path: '/data/get', query: 'view_id=21&' });
  answer.release();
  await reading.ready;
  // Between the answer and the new values, the other buttons stay faded and the one spinner goes
  // on. They must not flash up in between.
  expect([await faded(), await spinners.count()]).toEqual([[true, true, true], 1]);
  reading.release();
  await expect.poll(faded).toEqual([false, false, false]);
});

journey('a form prints its record, and steps through the records of its list', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText('S-0001').first().click();
  // The download may start at once, so the wait for it begins before the press.
  const download = page.waitForEvent('download');
  await button(page, 'Print').click();
  expect((await download).suggestedFilename()).toBe('report.pdf');
  await page.getByText('S-0001: Printed').waitFor();

  // The form goes on to the next sale in the order of the list it was opened from.
  await button(page, 'Next record').click();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0002');
  await button(page, 'Back to the list').click();
  await page.getByRole('heading', { name: 'Sales', exact: true }).waitFor();
});

journey('a view that failed to load appears once the server answers again', async ({ page, server }) => {
  await sign_in(page, server.url);
  // No number of times is given, so the view keeps failing until the faults are cleared.
  server.world.faults.add({ path: '/view/definition', query: 'view_id=90&', status: 500 });
  await open_route(page, 'Inspections', 'Samples');
  await page.getByText("This view couldn't be loaded").waitFor();
  server.world.faults.clear();
  // Nothing is pressed after the server has recovered. The view has to try again by itself.
  await page.getByText('Inspection 1').first().waitFor();
});

journey('a form fits every width of screen, and the Tab key goes through it', async ({ open, server }) => {
  // Each width gets a page of its own, with its own sign-in.
  for (const viewport of [phone, tablet, desktop]) {
    const page = await open({ viewport });
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await page.getByText('S-0001').first().click();
    const number = field(page, 'Number');
    await number.waitFor();
    await expect.poll(() => page.getByText('Where to').isVisible()).toBe(true);

    // No field is cut off by the screen, and no two fields overlap.
    const frames = await page
      .locator(
        '[aria-label="Number"], [aria-label="Date"], [aria-label="Priority"], [aria-label="Customer"], [aria-label="Contact"], [aria-label="Deliver to"]',
      )
      .evaluateAll(found => found.map(each => each.getBoundingClientRect().toJSON()));
    // Without this count, a field that is not found would make the checks below pass too easily.
    expect(frames).toHaveLength(6);
    for (const [at, one] of frames.entries()) {
      expect(one.left >= 0 && one.right <= viewport.width).toBe(true);
      // Two boxes are apart if one ends where the other begins or before, in either direction. So
      // a right edge of 180 beside a left edge of 180 is allowed.
      for (const other of frames.slice(at + 1))
        expect(
          one.right <= other.left ||
            other.right <= one.left ||
            one.bottom <= other.top ||
            other.bottom <= one.top,
        ).toBe(true);
    }

    await field(page, 'Date').focus();
    await page.keyboard.press('Tab');
    // Asks for the label of the element with the focus. From the date, one press of Tab has to
    // reach the priority.
    const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'));
    expect(await focused()).toMatch(/Priority/);
    await page.context().close();
  }
});

journey('a form closes after its record was deleted, not after a refusal', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  // Only the first deletion is refused, so the same two presses succeed the second time.
  server.world.faults.add({ path: '/data/delete', status: 400, error: 'Still in use', times: 1 });
  await button(page, 'Delete').click();
  await button(page, 'OK').click();
  await page.getByText('Still in use').first().waitFor();
  // After the refusal the form is still open with its values.
  expect(await field(page, 'Text line').inputValue()).toBe('Specimen 1');

  await button(page, 'Delete').click();
  await button(page, 'OK').click();
  await page.getByRole('heading', { name: 'Every kind of field', exact: true }).waitFor();
  await expect.poll(() => page.getByText('Specimen 1').count()).toBe(0);
  expect(server.world.db.get('specimen', 1)).toBeUndefined();
});

journey('the form of a new record closes when it is deleted', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Parties', 'Sales and customers');
  await button(page, 'New').click();
  await field(page, 'Name').fill('Not needed');
  // The record was never saved, so there is nothing to remove on the server. The list with its
  // "New" button has to come back all the same.
  await button(page, 'Delete').click();
  await button(page, 'OK').click();
  await button(page, 'New').waitFor();
});

journey('a slow deletion does not take the user away from another form', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  // The deletion waits until the user is busy in another form, so its end comes at a moment when
  // closing the wrong form would be noticed.
  const deletion = server.world.faults.hold('/data/delete', 'request');
  await button(page, 'Delete').click();
  await button(page, 'OK').click();
  await open_sale(page, 'S-0001');
  await field(page, 'Comment').fill('Typed meanwhile');
  deletion.release();
  // The record has to be gone first, as only then could the app react to it.
  await expect.poll(() => server.world.db.get('specimen', 1)).toBeUndefined();
  // Time enough for the app to go elsewhere.
  await page.waitForTimeout(1000);
  expect(await field(page, 'Comment').isVisible()).toBe(true);
  expect(await field(page, 'Comment').inputValue()).toBe('Typed meanwhile');

  // The form of the deleted record closes when the user returns to it.
  await page.goBack();
  // The typed comment is unsaved, so leaving the sale asks what to do with it.
  await button(page, 'Discard').click();
  await page.getByText('S-0001 -').waitFor();
  await page.goBack();
  // Going back once more would lead to the form of the deleted record, but its list appears
  // instead.
  await page.getByText('Specimen 2').waitFor();
});

journey("the browser's back button closes dialogs and forms, not the app", async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  // Takes one step back within the page, as the button of the browser does. The waits after each
  // call tell what that step has closed.
  const back = () => page.evaluate(() => history.back());
  await page.getByRole('combobox', { name: 'Linked record', exact: true }).click();
  const options = page.getByRole('dialog', { name: 'Linked record' });
  await options.waitFor();
  await back();
  await options.waitFor({ state: 'detached' });
  // The first step closed only the choices, and the form below them is still open. The second step
  // closes the form.
  await field(page, 'Text line').waitFor();
  await back();
  await page.getByText('Specimen 2').waitFor();
});

journey(
  'an empty date with a limit in another month opens at the first day that it allows',
  async ({ page, server }) => {
    // The date of the sale limits the delivery, and it lies in a month that the calendar would
    // hardly show by itself.
    Object.assign(server.world.db.get('sale', 2)!, { date: '2031-05-06', delivery: null });
    await sign_in(page, server.url);
    await open_sale(page, 'S-0002');
    await field(page, 'Delivery').click();
    await page
      .getByRole('dialog')
      .getByRole('gridcell', { name: /May 6, 2031/ })
      .click();
    await button(page, 'OK').click();
    await expect.poll(() => field(page, 'Delivery').innerText()).toMatch('05/06/2031');
  },
);
