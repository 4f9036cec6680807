/*
 * Checks what becomes of a sale that is begun but not saved when its user opens another one,
 * presses "New" again, signs out or restarts the app. The helpers set the scene: `begin_sale`
 * starts a sale, `look_up` leaves it for another, and `press_new` followed by `answer` settles the
 * question about it. Results are read from the server's database for saved sales and from the
 * browser's local storage for kept copies. The database isn't empty at the start, so tests note
 * the number of sales first and look only at those added later.
 */
import type { Page } from 'playwright-core';
import {
  button,
  enter,
  expect,
  field,
  journey,
  open_menu,
  open_route,
  open_sale,
  pick,
  sign_in,
  still_box,
} from './harness.ts';

const open_list = (page: Page) => open_route(page, 'Sales', 'Sales and customers');
/**
 * Goes through the list, and so leaves any open form. It doesn't wait for an empty form, since a
 * question may come first, which the caller has to answer.
 */
async function press_new(page: Page) {
  await open_list(page);
  await button(page, 'New').click();
}
/**
 * The customer gives the begun sale its name in questions and messages, such as "Sale: Castro
 * Tools".
 */
async function begin_sale(page: Page, customer = 'Castro Tools') {
  await press_new(page);
  await pick(page, 'Customer', customer);
}
/** Looks a sale up while another one is begun. */
async function look_up(page: Page, number: string) {
  await open_sale(page, number);
  // Waits until the sale has loaded, so the caller doesn't type into a form that is about to
  // change.
  await expect.poll(() => field(page, 'Number').inputValue()).toBe(number);
}
/** Whether the device has a copy of the form with this name. */
const is_kept = (page: Page, name: string) =>
  page.evaluate(text => JSON.stringify(localStorage).includes(text), name);
/**
 * The name may also be in parts of the page that are hidden, which would otherwise be found first.
 */
const see_customer = (page: Page, name: string) =>
  page.getByText(name).filter({ visible: true }).first().waitFor();

/** Answers the question that "New" asks about a begun record. */
async function answer(page: Page, name: string, choice: string) {
  // The dialog has to contain both texts, so a question about the wrong sale isn't answered by
  // mistake.
  const question = page.getByRole('dialog').filter({ hasText: 'Go on with it?' }).filter({ hasText: name });
  await question.getByRole('button', { name: choice, exact: true }).click();
  // An open dialog would cover the form and be counted by later checks.
  await question.waitFor({ state: 'detached' });
}

journey(
  '"New" names the begun sale, and can save it, discard it or go on with it',
  async ({ page, server }) => {
    const { db } = server.world;
    const count = db.all('sale').length;
    // The customers of the added sales, in the order in which they were saved.
    const customers = () =>
      db
        .all('sale')
        .slice(count)
        .map(({ party }) => db.get('party', party)!.name);
    await sign_in(page, server.url);
    await begin_sale(page);
    await look_up(page, 'S-0002');
    // Opening another sale asks nothing, because the begun one is kept.
    expect(await page.getByRole('dialog').count()).toBe(0);
    await press_new(page);
    await answer(page, 'Sale: Castro Tools', 'Save & new');
    expect(customers()).toEqual(['Castro Tools']);

    await pick(page, 'Customer', 'Bianchi Market');
    await press_new(page);
    await answer(page, 'Sale: Bianchi Market', 'Go on');
    await see_customer(page, 'Bianchi Market');
    await look_up(page, 'S-0002');
    await field(page, 'Comment').fill('Ring twice');
    await press_new(page);
    // Two questions follow each other: first the one about the changed comment of S-0002, then the
    // one about the begun sale.
    await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
    await answer(page, 'Sale: Bianchi Market', 'Discard');
    expect(db.get('sale', 2)!.comment).toBe('Ring twice');
    await pick(page, 'Customer', 'Almeida Bakery');
    await button(page, 'Save').click();
    // "Bianchi Market" is missing since its sale was discarded.
    await expect.poll(customers).toEqual(['Castro Tools', 'Almeida Bakery']);
    await press_new(page);
    // Waits for the form before counting dialogs, as a count taken too early would be 0 in any
    // case. Nothing is begun after a save, so "New" has nothing to ask.
    await button(page, 'Save').waitFor();
    expect(await page.getByRole('dialog').count()).toBe(0);
  },
);

journey(
  'a begun sale counts when the page is closed and when its user signs out',
  async ({ page, server }) => {
    const { db } = server.world;
    const count = db.all('sale').length;
    await sign_in(page, server.url);
    await begin_sale(page);
    await look_up(page, 'S-0002');
    // `dispatchEvent` returns false when a listener cancels the event, which makes a browser ask
    // before it closes the page. The begun sale has to cause this although another one is on the
    // screen.
    expect(
      await page.evaluate(() => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))),
    ).toBe(true);
    await open_menu(page);
    await page.getByRole('button', { name: 'Sign out' }).click();
    await page.getByRole('dialog').getByText('Sale: Castro Tools').waitFor();
    await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
    await page.getByLabel(/^E-mail/).waitFor();
    // No poll is needed: the sale has to be stored before the sign-in form appears, as it can't be
    // saved without a session.
    expect(db.all('sale').length).toBe(count + 1);
  },
);

journey('a begun sale and the one looked up meanwhile outlive the session', async ({ page, server }) => {
  const { db } = server.world;
  const count = db.all('sale').length;
  await sign_in(page, server.url);
  await begin_sale(page);
  await look_up(page, 'S-0002');
  await field(page, 'Comment').fill('Ring twice');
  // Without an argument, this deletes the tokens of all users. The page isn't told and has to
  // notice it from a response.
  server.world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  await enter(page);
  await expect.poll(() => field(page, 'Comment').inputValue()).toBe('Ring twice');
  await button(page, 'Save').click();
  await expect.poll(() => db.get('sale', 2)!.comment).toBe('Ring twice');
  // The sale that was on the screen is saved by now. The other one has to have outlived the
  // session as well.
  await press_new(page);
  await answer(page, 'Sale: Castro Tools', 'Go on');
  await button(page, 'Save').click();
  await expect.poll(() => db.all('sale').length).toBe(count + 1);
});

journey('a begun sale is there again after a restart of the app', async ({ page, server }) => {
  await sign_in(page, server.url);
  await begin_sale(page);
  await open_route(page, 'Parties', 'Sales and customers');
  // The copy may be written with a delay. A reload before that would lose the sale.
  await expect.poll(() => is_kept(page, 'Sale: Castro Tools')).toBe(true);
  await page.reload();
  await page.getByText('Not saved yet: Sale: Castro Tools').waitFor();
  await button(page, 'Open').click();
  await see_customer(page, 'Castro Tools');
  await look_up(page, 'S-0003');
  await press_new(page);
  await answer(page, 'Sale: Castro Tools', 'Go on');
  // Leaves the restored sale a second time, without a change to it. It has to be kept just like
  // one that was begun in this run of the app.
  await look_up(page, 'S-0002');
  await press_new(page);
  await answer(page, 'Sale: Castro Tools', 'Go on');
  await button(page, 'Save').click();
  // 3 is the id of Castro Tools, and the newest sale is the last.
  await expect.poll(() => server.world.db.all('sale').at(-1)!.party).toBe(3);
  // A copy left after the save would be offered again at the next start.
  await expect.poll(() => is_kept(page, 'Sale: Castro Tools')).toBe(false);
});

journey(
  'a tap on a sale that lies below the message of a begun one closes the message',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await begin_sale(page);
    await open_list(page);
    const message = page.getByText('Not saved yet: Sale: Castro Tools');
    await message.waitFor();
    const sale = page.getByText('S-0001 -');
    const { x, y } = await still_box(sale);
    // A tap on coordinates doesn't check what lies there, unlike one on a locator, so it can land
    // on the message above the sale.
    await page.touchscreen.tap(x + 20, y + 5);
    await message.waitFor({ state: 'detached' });
    // The first tap only closed the message, so the list is still there and a second one opens the
    // sale.
    await sale.click();
    await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0001');
  },
);

journey(
  'a half-typed dialog is named at each start, and "Open" leads to its sale',
  async ({ page, server }) => {
    const { actions } = server.world.designs.edit(21);
    // These values replace those of the first action, which serves as a pattern, because they are
    // spread after it. The design is changed before the sign-in, so the app loads it with the new
    // button.
    const call_off = { id: 9901, name: 'call_off', description: 'Call off', type: 'link', show_button: true };
    actions.push({
      ...actions[0]!,
      ...call_off,
      default_save: false,
      target_view: 25,
      modal: true,
      inline_loading: true,
    });
    // Nothing is searched yet. The locator is looked up at each use, so it also works after the
    // reloads.
    const reason = page.getByRole('dialog').getByLabel('Why is it cancelled?', { exact: true });
    await sign_in(page, server.url);
    await open_sale(page, 'S-0002');
    await button(page, 'Call off').click();
    await reason.fill('Moves to Leeds');
    await expect.poll(() => is_kept(page, 'Moves to Leeds')).toBe(true);
    const message = page.getByText('Not saved yet: Cancel sale');
    await page.reload();
    await message.waitFor();
    // Nobody reacted to the message, so it has to come again at the next start.
    await page.reload();
    await button(page, 'Open').click();
    await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0002');
    // "Open" leads to the sale only. The button opens the dialog, which then has to contain the
    // old text.
    await button(page, 'Call off').click();
    await expect.poll(() => reason.inputValue()).toBe('Moves to Leeds');
  },
);

journey(
  'after a restart, "Save & new" saves the begun sale and leads to an empty one',
  async ({ page, server }) => {
    const { db } = server.world;
    const count = db.all('sale').length;
    const customers = () =>
      db
        .all('sale')
        .slice(count)
        .map(({ party }) => db.get('party', party)!.name);
    await sign_in(page, server.url);
    await begin_sale(page);
    await expect.poll(() => is_kept(page, 'Sale: Castro Tools')).toBe(true);
    await page.reload();
    await page.getByText('Not saved yet: Sale: Castro Tools').waitFor();
    // After the reload, only the stored copy is left, so "Save & new" has to save the sale from
    // there.
    await press_new(page);
    await answer(page, 'Sale: Castro Tools', 'Save & new');
    await pick(page, 'Customer', 'Bianchi Market');
    await button(page, 'Save').click();
    await expect.poll(customers).toEqual(['Castro Tools', 'Bianchi Market']);
  },
);

journey('begun sales without a customer wait while others are entered', async ({ page, server }) => {
  const { db } = server.world;
  const count = db.all('sale').length;
  // Pairs of customer id and comment, with an empty text where a sale has no comment.
  const sales = () =>
    db
      .all('sale')
      .slice(count)
      .map(({ party, comment }) => [party, comment || '']);
  // Doesn't wait for the save, so callers poll `sales` before they count on it.
  const enter_sale = async (customer: string) => {
    await pick(page, 'Customer', customer);
    await button(page, 'Save').click();
  };
  await sign_in(page, server.url);
  await press_new(page);
  // Without a customer, the comment names the sale: "Sale: Calls back".
  await field(page, 'Comment').fill('Calls back');
  await press_new(page);
  // "Later" keeps the sale and still opens an empty form. This way, two sales are waiting at once.
  await answer(page, 'Sale: Calls back', 'Later');
  await field(page, 'Comment').fill('Asks his wife');
  await press_new(page);
  await answer(page, 'Sale: Asks his wife', 'Later');
  await enter_sale('Bianchi Market');
  // 2 is the id of Bianchi Market. The empty comment shows that nothing of the waiting sales got
  // into this one.
  await expect.poll(sales).toEqual([[2, '']]);

  await page.reload();
  await page.getByText('Not saved yet:').waitFor();
  await press_new(page);
  // Two sales wait now, and "New" names one at a time. As "Calls back" is put off again, the next
  // question is about "Asks his wife".
  await answer(page, 'Sale: Calls back', 'Later');
  await enter_sale('Castro Tools');
  // The save has to be through before "New" is pressed, or this sale would count as begun, too.
  await expect.poll(sales).toHaveLength(2);
  await press_new(page);
  await answer(page, 'Sale: Asks his wife', 'Go on');
  await enter_sale('Almeida Bakery');
  // Almeida Bakery, with id 1, was added to the waiting sale, which kept its comment. "Calls back"
  // was never saved, so it isn't here.
  await expect.poll(sales).toEqual([
    [2, ''],
    [3, ''],
    [1, 'Asks his wife'],
  ]);
});
