/*
 * Works a browser page against a test server and checks what becomes of typed but unsaved input
 * when the user moves on, signs out, saves slowly or loses the session. The journeys sign in, type
 * something, cause the interruption and then look at both sides: the page for what the user sees,
 * and server.world.db for what was stored. The same world object causes the trouble: faults holds
 * or fails requests, and sign_out ends the session at the server. Order carries much of the
 * meaning, as a held save must have begun before the user leaves, and be released after that.
 */
import type { Page } from 'playwright-core';
import {
  button,
  choose_in_menu,
  enter,
  expect,
  field,
  journey,
  open_menu,
  open_route,
  open_sale,
  open_specimen,
  pick,
  press_after_end,
  sign_in,
  the_bell,
} from './harness.ts';

// The form shows one customer after another. Were the edit kept by the form and not by the record,
// 'Nobody' would turn up under the second customer, and the poll for other.name would run out of
// time.
journey('discarded edits do not appear in the next record', async ({ page, server }) => {
  const { db } = server.world;
  const [one, other] = db.all('party').filter(row => row.kind === 'customer');
  await sign_in(page, server.url);
  await open_route(page, 'Parties', 'Sales and customers');
  await page.getByText(one.name, { exact: true }).first().click();
  await field(page, 'Name').fill('Nobody');
  await button(page, 'Back to the list').click();
  await button(page, 'Discard').click();
  await page.getByText(other.name, { exact: true }).first().click();
  await expect.poll(() => field(page, 'Name').inputValue()).toBe(other.name);
  // Nothing was typed in the second record, so there is nothing to ask about. This is a single
  // look, taken after the poll has shown that the record is there.
  expect(await page.getByRole('dialog').count()).toBe(0);
});

// Covers the path on which the next record never arrives, so that its values cannot overwrite the
// discarded ones in the form.
journey('discarded edits do not come back when the next record is gone', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('Nothing');
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText('S-0001 -').click();
  await button(page, 'Discard').waitFor();
  // The row goes while the question is still open. By then S-0001 has been picked from the list,
  // and the page finds out that it is gone when Discard lets it go on. Removed earlier, it might
  // not be in the list to be pressed at all.
  server.world.db.remove('sale', 1);
  await button(page, 'Discard').click();
  await page.getByText("This record can't be found").first().waitFor();
  await button(page, 'Back to the list').click();
  // A third record shows that the form recovers: it has its own number, and the discarded comment
  // on S-0002 brings up no further question.
  await page.getByText('S-0003 -').click();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0003');
  expect(await page.getByRole('dialog').count()).toBe(0);
});

journey('signing out asks about edits, and the next user sees none of them', async ({ page, server }) => {
  // The check after the save reads this same object, so it relies on the database changing the row
  // in place.
  const sale = server.world.db.get('sale', 2)!;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  const comment = page.getByRole('textbox', { name: 'Comment' });
  await comment.fill('Call back on Monday');
  const sign_out = page.getByRole('button', { name: 'Sign out' });
  await open_menu(page);
  await sign_out.click();
  await button(page, 'Cancel').click();
  // After Cancel, the button is pressed again without opening the menu anew, so cancelling must
  // leave the user where the question came up.
  await sign_out.click();
  // The form has a Save button, and so has the question over it. The last one in the page is that
  // of the question.
  await button(page, 'Save').last().click();
  // The sign-in form shows that signing out is complete. The comment is then read once, without a
  // poll, so the save has to be finished before the session is given up.
  await page.getByLabel(/^E-mail/).waitFor();
  expect(sale.comment).toBe('Call back on Monday');

  // Another user signs in on the same page. An edit left over from the first user would show
  // itself here as a question.
  await enter(page, 'ben@example.com');
  await the_bell(page).waitFor();
  expect(await page.getByRole('dialog').count()).toBe(0);
});

journey('leaving a record during a slow save asks no question', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('In a hurry');
  let save = server.world.faults.hold('/data/save', 'request');
  await button(page, 'Save').click();
  // Without this wait, the user could leave before the save has begun, and the journey would no
  // longer test a save that is under way.
  await save.ready;
  await button(page, 'Back to the list').click();
  save.release();
  await page.getByText('S-0003 -').waitFor();
  expect(await page.getByRole('dialog').count()).toBe(0);
  // Read once, without a poll: when the list is back, the save must already have reached the
  // database.
  expect(server.world.db.get('sale', 2)!.comment).toBe('In a hurry');

  // The second round leaves by the button for the next record. It types another text, since the
  // comment from the first round would let the last check pass even if this save were lost.
  await page.getByText('S-0002 -').click();
  await field(page, 'Comment').fill('In a greater hurry');
  save = server.world.faults.hold('/data/save', 'request');
  await button(page, 'Save').click();
  await save.ready;
  await button(page, 'Next record').click();
  save.release();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0003');
  expect(await page.getByRole('dialog').count()).toBe(0);
  expect(server.world.db.get('sale', 2)!.comment).toBe('In a greater hurry');
});

journey('closing a dialog during a slow save asks no question', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Work overview', 'Work');
  await button(page, 'New event').click();
  const dialog = page.getByRole('dialog');
  // Nobody has typed 'Open', so its presence means that the form has received its starting values.
  // Typing before that could mix with their arrival.
  await dialog.getByRole('combobox', { name: 'State' }).getByText('Open').waitFor();
  await dialog.getByLabel('Title', { exact: true }).fill('In a hurry');
  const save = server.world.faults.hold('/data/save', 'request');
  await button(page, 'Save').last().click();
  await save.ready;
  await dialog.getByRole('button', { name: 'Close' }).click();
  save.release();
  // Matches an entry such as '09:30 In a hurry'. It proves that the event was saved and reached
  // the overview, although its dialog was closed before the save had ended.
  await page.getByRole('button', { name: /^\d\d:\d\d In a hurry/ }).waitFor();
  // The question is sought by its text, because the dialog of the event itself may still be on its
  // way out. That dialog is polled for on the next line.
  expect(await page.getByText('You have unsaved changes').count()).toBe(0);
  await expect.poll(() => dialog.count()).toBe(0);
});

journey("a slow save doesn't close the view that was opened meanwhile", async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('In a hurry');
  const save = server.world.faults.hold('/data/save');
  await button(page, 'Save').first().click();
  await the_bell(page).click();
  // A locator is evaluated anew each time it is used. As it takes visible headings only, a count
  // of 1 at the end means that the inbox is still in view, not merely still in the page.
  const inbox = page.getByRole('heading', { name: 'Notifications' }).filter({ visible: true }).first();
  await inbox.waitFor();
  save.release();
  await page.getByText('Saved', { exact: true }).waitFor();
  // That nothing happens can't be polled for. The pause gives a late close the time to do its harm
  // before the last look.
  await page.waitForTimeout(500);
  expect(await inbox.count()).toBe(1);
});

journey('edits survive the end of a session, but only for the same user', async ({ page, server }) => {
  const { world } = server;
  // Fills in a new sale with one line, ends the session and then presses Save. It runs twice, and
  // the two runs differ in who signs in afterwards. The Save in the dialog belongs to the line,
  // while the sale itself is not yet stored, so the form has to keep both.
  const begin = async () => {
    await open_route(page, 'Sales', 'Sales and customers');
    await button(page, 'New').click();
    await pick(page, 'Customer', 'Bianchi Market');
    await button(page, 'New line').click();
    await pick(page, 'Product', 'Black tea 250 g');
    await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
    await field(page, 'Comment').fill('Ring twice');
    world.sign_out();
    await press_after_end(page, 'Save');
  };
  // Counts are compared with the start and not with a fixed number. With 3 sales at the start,
  // there must be 4 after the first round, and still 4 after Ben has signed in.
  const before = world.db.all('sale').length;
  await sign_in(page, server.url);
  await begin();
  await enter(page);
  await expect.poll(() => field(page, 'Comment').inputValue()).toBe('Ring twice');
  await button(page, 'Save').click();
  await expect.poll(() => world.db.all('sale').length).toBe(before + 1);
  const sale = world.db.all('sale').at(-1)!;
  const lines = world.db.all('sale.line').filter(line => line.sale === sale.id);
  // Exactly one line: it was neither lost with the session nor stored twice by the second press on
  // Save.
  expect([sale.comment, lines.length]).toEqual(['Ring twice', 1]);

  await begin();
  await enter(page, 'ben@example.com');
  await the_bell(page).waitFor();
  // Waits for the list, so that the two checks below look at a finished page. Ben must neither see
  // the other user's text nor have that sale stored by signing in.
  await page.getByText('S-0002 -').waitFor();
  expect(await page.getByText('Ring twice').count()).toBe(0);
  expect(world.db.all('sale')).toHaveLength(before + 1);
});

// Two records hold edits at the same time: the party, which is open when the session ends, and the
// sale, which was left through the menu. Both have to come back.
journey('after the end of a session, the user comes back to the same form', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Parties', 'Sales and customers');
  const party = page.getByText('Bianchi Market', { exact: true }).first();
  await party.click();
  await field(page, 'Notes').fill('Rings');
  await open_route(page, 'Sales');
  await page.getByText('S-0002 -').click();
  await field(page, 'Comment').fill('Ring twice');
  await open_route(page, 'Parties');
  await party.click();
  await expect.poll(() => field(page, 'Notes').inputValue()).toBe('Rings');
  // Changed once more, so that the check after signing in can tell the latest text from the
  // earlier 'Rings'.
  await field(page, 'Notes').fill('Rings at noon');
  // Nothing is pressed after this, so the page has to notice by itself that the session is over.
  server.world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  await enter(page);
  await expect.poll(() => field(page, 'Notes').inputValue()).toBe('Rings at noon');
  await open_sale(page, 'S-0002');
  await expect.poll(() => field(page, 'Comment').inputValue()).toBe('Ring twice');
});

journey('a warning about edits appears before a change to another server', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').fill('Ring twice');
  server.world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  await button(page, 'Use a different server').click();
  await page.getByRole('dialog', { name: /^Unsaved changes wait/ }).waitFor();
  // Cancel must lead back to a sign-in form that still works, with the edit still waiting behind
  // it.
  await button(page, 'Cancel').click();
  await enter(page);
  await expect.poll(() => field(page, 'Comment').inputValue()).toBe('Ring twice');
});

journey('a form in a dialog survives the end of a session', async ({ page, server }) => {
  const { world } = server;
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await button(page, 'New event').click();
  await page.getByRole('combobox', { name: 'State' }).getByText('Open').waitFor();
  await field(page, 'Title').fill('Stocktaking');
  world.sign_out();
  await press_after_end(page, 'Save');
  await enter(page);
  await expect.poll(() => field(page, 'Title').inputValue()).toBe('Stocktaking');
  await button(page, 'Save').click();
  // The new task is the last row. Until the save arrives, the last row is an older one with
  // another title, hence the poll.
  await expect.poll(() => world.db.all('task').at(-1)!.title).toBe('Stocktaking');
});

journey('a line that is being edited survives the end of a session', async ({ page, server }) => {
  const { world } = server;
  // A function and not a value, so that each call counts the lines stored at that moment.
  const lines = () => world.db.all('sale.line').filter(({ sale }) => sale === 2);
  const before = lines().length;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await button(page, 'New line').click();
  await pick(page, 'Product', 'Black tea 250 g');
  const form = page.getByRole('dialog', { name: 'Sale line' });
  await form.getByLabel('Quantity', { exact: true }).fill('12');
  world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  await enter(page);
  await expect.poll(() => form.getByLabel('Quantity', { exact: true }).inputValue()).toBe('12');
  await form.getByRole('button', { name: 'Save' }).click();
  // There are two saves: the one in the dialog puts the line into the sale, and the one below
  // stores the sale. The dialog has to be gone first, or the next press might meet its button.
  await form.waitFor({ state: 'detached' });
  await button(page, 'Save').click();
  await expect.poll(() => lines().length).toBe(before + 1);
  expect(lines().at(-1)!.quantity).toBe(12);
});

/** Whether the browser would ask the user before it reloads the page. */
const asks_before_reload = (page: Page) =>
  page.evaluate(() => !window.dispatchEvent(new Event('beforeunload', { cancelable: true })));

journey('a half written comment or text survives the end of a session', async ({ page, server }) => {
  const { world } = server;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  await choose_in_menu(page, 'Total', 'New comment');
  const sheet = page.getByRole('dialog', { name: 'New comment' });
  // An open but empty sheet is no unsaved work. The helper turns the result round: dispatchEvent
  // returns false when a listener has prevented the event, so true means that the user would be
  // asked.
  expect(await asks_before_reload(page)).toBe(false);
  await sheet.getByRole('textbox').fill('The customer expects');
  expect(await asks_before_reload(page)).toBe(true);
  world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  await enter(page);
  expect(await sheet.getByRole('textbox').inputValue()).toBe('The customer expects');
  await sheet.getByRole('button', { name: 'Comment', exact: true }).click();
  await sheet.waitFor({ state: 'detached' });
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0002');
  // The form behind the sheet is restored too: it still knows the record that follows, and the
  // field Total now offers its comments, which shows that the comment was sent.
  await button(page, 'Next record').waitFor();
  await button(page, 'Comments: Total').waitFor();

  await open_specimen(page);
  await button(page, 'Edit: Formatted text').click();
  const text = page.getByRole('dialog').frameLocator('iframe').locator('[contenteditable=true]');
  await text.fill('Written by');
  // Polled, unlike the check for the comment: the text is typed inside a frame, and the page
  // around it may learn of the change a little later.
  await expect.poll(() => asks_before_reload(page)).toBe(true);
  world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  await enter(page);
  await button(page, 'Save').click();
  await expect.poll(() => JSON.stringify(world.db.get('specimen', 1))).toContain('Written by');
});

journey("a workflow's question waits until the open comment is sent", async ({ page, server }) => {
  const { world } = server;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  // The check must still be running when the session ends, so it is made very slow. It is settle()
  // below that lets the workflow go on.
  world.workflows.pace.check = 600_000;
  await button(page, 'Confirm').click();
  await page.getByText('Locked until Credit check is done.').waitFor();
  await choose_in_menu(page, 'Total', 'New comment');
  const sheet = page.getByRole('dialog', { name: 'New comment' });
  await sheet.getByRole('textbox').fill('The customer expects');
  world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  // Comes before signing in, so that the approval is already waiting when the user returns. If its
  // dialog came up at once, it would cover the half written comment.
  world.workflows.settle();
  await enter(page);
  await sheet.getByRole('button', { name: 'Comment', exact: true }).click();
  await sheet.waitFor({ state: 'detached' });
  const form = page.getByRole('dialog', { name: 'Approval' });
  await form.getByLabel('Reason', { exact: true }).fill('Good customer');
  await form.getByRole('button', { name: 'Approve', exact: true }).click();
  await expect.poll(() => world.db.get('sale', 1)!.state).toBe('confirmed');
  // The state is not enough: the lock that came with the credit check must be lifted from the form
  // as well.
  await expect.poll(() => field(page, 'Comment').isEditable()).toBe(true);
});

journey('the back key leaves a form just as its arrow does', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  const comment = field(page, 'Comment');
  await comment.fill('Call back on Monday');
  const question = page.getByRole('dialog');
  await page.goBack();
  await question.getByRole('button', { name: 'Cancel' }).click();
  // The same locator serves for the next question. Without this wait, the next step could meet the
  // dialog that is just closing.
  await question.waitFor({ state: 'detached' });
  expect(await comment.inputValue()).toBe('Call back on Monday');
  // Takes the focus out of the text area first, so that Escape is pressed on the form and not
  // inside a field.
  await comment.blur();
  await page.keyboard.press('Escape');
  await question.getByRole('button', { name: 'Save' }).click();
  await page.getByText('S-0003 -').waitFor();
  expect(server.world.db.get('sale', 2)!.comment).toBe('Call back on Monday');

  await page.getByText('S-0003 -').click();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0003');
  // Nothing was changed in S-0003, so going back leads to the list at once.
  await page.goBack();
  await page.getByText('S-0002 -').waitFor();
  expect(await question.count()).toBe(0);

  // After the user has left by the arrow, going back must not open the form again.
  await page.getByText('S-0003 -').click();
  await button(page, 'Back to the list').click();
  await page.getByText('S-0002 -').waitFor();
  await page.goBack();
  // This heading belongs to the screen before the list. Reaching it in one step shows that the
  // form left no entry behind in the history.
  await page.getByRole('heading', { name: 'Today', exact: true }).waitFor();
});

journey(
  'who leaves a form by the menu learns what is not saved, and gets back to it',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await open_sale(page, 'S-0002');
    await field(page, 'Comment').fill('Ring twice');
    await open_route(page, 'Parties');
    const message = page.getByRole('status', { name: /Not saved yet: Sale: S-0002/ });
    await button(page, 'Open').click();
    await expect.poll(() => field(page, 'Comment').filter({ visible: true }).inputValue()).toBe('Ring twice');
    expect(await page.getByRole('dialog').count()).toBe(0);

    // Coming back in another way takes the message back.
    await open_route(page, 'Parties');
    // The message has to be seen first. Otherwise the count of 0 below could be met before the
    // message had come up at all.
    await message.waitFor();
    await page.goBack();
    await expect.poll(() => message.count()).toBe(0);

    // A save that is still running is no reason to warn.
    const save = server.world.faults.hold('/data/save');
    await button(page, 'Save').click();
    await save.ready;
    await open_route(page, 'Parties');
    // Once the results are drawn, a warning would have had its chance to appear. Looking earlier
    // would prove little.
    await page.getByText('48 Results').waitFor();
    expect(await message.count()).toBe(0);
    save.release();
    await page.getByText('Saved', { exact: true }).waitFor();
    // Looks again after the save has ended, since its end must not bring up the warning either.
    expect(await message.count()).toBe(0);
  },
);

journey('a record that failed to load is not shown as a new, empty one', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText('S-0002 -').waitFor();
  // Added after the list has loaded, so that it is the reading of the record that fails.
  server.world.faults.add({ path: '/data/get', error: 'You may not read this' });
  await page.getByText('S-0002 -').click();
  await page.getByText("This record couldn't be loaded").waitFor();
  // With a Save button, the user could store an empty form over a record that does exist.
  expect(await button(page, 'Save').count()).toBe(0);
  server.world.faults.clear();
  await button(page, 'Try again').click();
  await page.getByRole('textbox', { name: 'Comment' }).waitFor();
});
