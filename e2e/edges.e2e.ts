/*
 * Checks the layout where space is tight: under system bars, in landscape, above a keyboard and on
 * small phones. Most journeys resize the window or override the safe area, then measure boxes
 * inside the page. `below_bars` searches the whole screen for covered controls, but passes over
 * those that are scrolled away or lie behind something else. `in_sight` therefore complements it
 * where one particular control has to be reachable. Layouts settle late, so measurements are
 * mostly polled, and a sheet gets a short pause before it is judged.
 */
import type { Locator, Page } from 'playwright-core';
import {
  button,
  choose_file,
  expect,
  field,
  journey,
  open_menu,
  open_route,
  open_sale,
  sign_in,
  tablet,
} from './harness.ts';

/**
 * Thickness of the bar at each edge, in CSS pixels. There is no left edge, so `below_bars` doesn't
 * check that side.
 */
interface Bars {
  top: number;
  right: number;
  bottom: number;
}

/** System bars that cover the edges of the app: the status bar above, and three buttons below. */
const bars = { top: 32, right: 0, bottom: 48 };
/** The bars of the same phone in landscape. */
const side_bars = { top: 24, right: 48, bottom: 0 };

/** Simulates a phone with these bars. The library's types don't know the command yet. */
async function draw_bars(page: Page, insets: Bars) {
  // The command travels over the DevTools protocol, which ties these journeys to a Chromium
  // browser. It changes the safe area insets that the page's CSS can read and draws nothing, so a
  // control under a bar has to be found by measuring.
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setSafeAreaInsetsOverride' as never, { insets } as never);
}

/** The labels of controls that a system bar covers, except those that are scrolled out of sight. */
const below_bars = (page: Page, over: Bars) =>
  page.evaluate(({ top, right, bottom }) => {
    // The selector matches explicit `role` attributes besides native inputs and text areas. A
    // control with another role, or a plain `<button>` without the attribute, isn't examined
    // unless its role is added here.
    const roles = ['button', 'option', 'menuitem', 'tab', 'radio', 'checkbox', 'combobox'];
    const controls = document.querySelectorAll(
      `input,textarea,${roles.map(role => `[role=${role}]`).join()}`,
    );
    return [...controls].flatMap(control => {
      // `toJSON` turns the read-only rectangle into a plain object, whose edges the loop can then
      // narrow.
      const seen = control.getBoundingClientRect().toJSON();
      for (let box = control.parentElement; box; box = box.parentElement) {
        // An ancestor whose overflow is visible cuts nothing off. Any other one limits the control
        // to its own box: a button from 700 to 760 in a list that ends at 720 counts as 700 to
        // 720. Only top and bottom are narrowed, left and right stay as measured.
        if (getComputedStyle(box).overflowY === 'visible') continue;
        const edge = box.getBoundingClientRect();
        seen.top = Math.max(seen.top, edge.top);
        seen.bottom = Math.min(seen.bottom, edge.bottom);
      }
      // Less than a pixel is left, or the edges have even crossed, so the control is scrolled out
      // of sight.
      if (seen.bottom - seen.top < 1) return [];
      // Probes the middle of the part that is left. If a sheet or another element lies in front,
      // or the point is outside the window and yields null, the control can't be pressed there and
      // isn't judged.
      const front = document.elementFromPoint(seen.x + seen.width / 2, (seen.top + seen.bottom) / 2);
      if (!control.contains(front)) return [];
      // Fractional positions get one pixel of tolerance. With a top bar of 32, a bottom bar of 48
      // and a window 800 high, a control has to begin below 31 and end above 753.
      const is_clear =
        seen.top > top - 1 && seen.bottom < innerHeight - bottom + 1 && seen.right < innerWidth - right + 1;
      return is_clear ? [] : [control.getAttribute('aria-label') ?? control.textContent];
    });
  }, over);

const white = 'rgb(255, 255, 255)';

/** The colour at the bottom edge of the screen, which a sheet has to reach. A gap would look broken. */
const ground_at_edge = (page: Page) =>
  page.evaluate(() => {
    // The elements come topmost first, so the first background that isn't fully transparent is the
    // colour the user sees. The pattern skips colours with an alpha of 0, such as `rgba(0, 0, 0,
    // 0)`. If every layer is transparent the result is undefined, which fails the comparison with
    // white.
    const parts = document.elementsFromPoint(innerWidth / 2, innerHeight - 5);
    return parts.map(part => getComputedStyle(part).backgroundColor).find(color => !/, 0\)$/.test(color));
  });

/** Whether a press in the middle of an element reaches it. */
const in_sight = (target: Locator) =>
  target.evaluate(node => {
    // The probe returns null outside the window, so an element whose middle is off the screen
    // counts as out of sight, just like a covered one. The rest of the element isn't tested.
    const { x, y, width, height } = node.getBoundingClientRect();
    return node.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });

journey("no control lies under the phone's status bar or navigation buttons", async ({ page, server }) => {
  // The insets are set before the first screen is examined, and stay in force for the whole
  // journey.
  await draw_bars(page, bars);
  const all_clear = async (place: string) => {
    // Sheets need a moment to slide in, and longer on a slow machine.
    await page.waitForTimeout(350);
    // An empty list means that no control is covered. On failure the labels tell which ones are,
    // and `place` tells on which screen.
    await expect.poll(() => below_bars(page, bars), { message: place }).toEqual([]);
  };
  await all_clear('the choice of server');
  await sign_in(page, server.url);
  await open_menu(page);
  await all_clear('the menu');
  // The menu begins right below the status bar, without a second gap of the same height.
  const menu = page.getByRole('navigation');
  // Measures the nearest ancestor with an inline padding, not the menu itself. Its top has to
  // equal the bar's 32 pixels: 64 would mean that the inset was applied twice.
  const logo = await menu.evaluate(node => node.closest('[style*="padding"]')!.getBoundingClientRect().top);
  expect(logo).toBe(bars.top);

  await open_route(page, 'Sales', 'Sales and customers');
  const last = button(page, 'Next page').filter({ visible: true });
  // `below_bars` ignores what is scrolled out of sight, so the end of the list has to be brought
  // into view before its distance from the lower bar means anything.
  await last.scrollIntoViewIfNeeded();
  await all_clear('the end of a list');
  await page.getByText('S-0001 -').click();
  await button(page, 'Confirm').waitFor();
  await all_clear('the steps of a sale');
  await button(page, 'Delete').click();
  await all_clear('a question');
  await button(page, '< Back').click();
  await button(page, 'New line').click();
  await all_clear('a line');
  await button(page, 'Close').click();
  await page.getByRole('combobox', { name: 'Customer', exact: true }).click();
  await all_clear('a pick list');
  await button(page, 'Close').click();
  await button(page, 'More: Total').click();
  await page.getByRole('menuitem', { name: 'New comment' }).click();
  await all_clear('a comment');
  // The two checks pull in opposite directions: controls have to end above the bar of 48 pixels,
  // while the sheet's white ground has to continue behind it down to the edge.
  await expect.poll(() => ground_at_edge(page)).toBe(white);
  await button(page, 'Cancel').click();

  await button(page, 'More: Total').click();
  await page.getByRole('menuitem', { name: 'New Attachment' }).click();
  await choose_file(page, page.getByRole('option', { name: 'Choose from gallery' }), 'pallet.svg', '<svg/>');
  await button(page, 'Use photo').waitFor();
  await all_clear('a photo');
  await button(page, 'Discard').click();

  await button(page, 'Chat').filter({ visible: true }).last().click();
  await field(page, 'Message').waitFor();
  await all_clear('the chat of a sale');
  await expect.poll(() => ground_at_edge(page)).toBe(white);
  await button(page, 'Back').click();

  await open_route(page, 'Calendar', 'Work');
  await button(page, 'New event').waitFor();
  await all_clear('the calendar');
  await button(page, 'Agent sessions').filter({ visible: true }).click();
  await button(page, 'New session').click();
  await all_clear('the agents');
  await page.getByRole('dialog').getByRole('button', { name: 'Operations' }).click();
  await field(page, 'Message').fill('Hello');
  await all_clear('a conversation');
});

journey("in landscape, no control lies under the phone's navigation buttons", async ({ open, server }) => {
  const page = await open({ viewport: { width: 740, height: 360 } });
  // The navigation buttons now stand at the right. In a window 740 wide, a control has to end
  // before 693, which is 740 - 48 + 1.
  await draw_bars(page, side_bars);
  const all_clear = async (place: string) => {
    await page.waitForTimeout(350);
    await expect.poll(() => below_bars(page, side_bars), { message: place }).toEqual([]);
  };
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  await button(page, 'Confirm').waitFor();
  await all_clear('a sale');
  await button(page, 'New line').click();
  await all_clear('a line');
  await button(page, 'Close').click();
  await button(page, 'More: Total').click();
  await all_clear("a field's menu");
  // A menu item that didn't fit and was scrolled away would pass `all_clear`, so this one is also
  // required to be reachable.
  expect(await in_sight(page.getByRole('menuitem', { name: 'New comment' }))).toBe(true);
  await page.getByRole('menuitem', { name: 'New Attachment' }).click();
  await page.getByRole('option', { name: 'Take photo' }).click();
  await button(page, 'Take photo').waitFor();
  await all_clear('the camera');
});

journey('Escape closes only the menu, and the Tab key skips the closed menu', async ({ open, server }) => {
  const page = await open({ viewport: tablet });
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  const number = field(page, 'Number');
  await number.waitFor();
  await open_menu(page);
  await page.keyboard.press('Escape');
  const menu = page.getByLabel('Menu', { exact: true });
  // Looks from the menu's parent, so that focus on a control beside the labelled element counts
  // too.
  const holds_focus = () => menu.evaluate(node => node.parentElement!.contains(document.activeElement));
  // Focus is checked after every single press. A check at the end alone would miss focus that
  // entered the closed menu and left it again.
  for (let stops = 0; stops < 30; stops++) {
    await page.keyboard.press('Tab');
    expect(await holds_focus()).toBe(false);
  }
  // If Escape had closed more than the menu, the sale and its number would be gone.
  expect(await number.isVisible()).toBe(true);
});

journey('in landscape, the participants of a room can be seen and changed', async ({ open, server }) => {
  const page = await open({ viewport: { width: 740, height: 360 } });
  await draw_bars(page, side_bars);
  await sign_in(page, server.url);
  await button(page, 'Chat').filter({ visible: true }).click();
  await page.getByText('Warehouse desk').click();
  await button(page, 'Manage participants').click();
  const someone = button(page, 'Add Nora Blank');
  await someone.waitFor();
  await page.waitForTimeout(350);
  // One poll tests the three controls together, so a layout that shows them only in turn doesn't
  // pass.
  const all = [button(page, 'Remove Luis Ortega'), field(page, 'Search people to add…'), someone];
  await expect.poll(() => Promise.all(all.map(in_sight))).toEqual([true, true, true]);
});

journey('a formatted text can be edited in landscape, above the keyboard', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Every kind of field', 'Samples');
  await page.getByText('Specimen 1').click();
  await button(page, 'Edit: Formatted text').click();
  // The editor lives in an iframe, so its text box has to be reached through the frame.
  const text = page.frameLocator('iframe[title="Formatted text"]').last().getByRole('textbox');
  // The text is typed before the window turns and shrinks. It is compared again afterwards,
  // because an editor that is rebuilt on resize would lose it.
  await text.fill('Half written');
  await draw_bars(page, side_bars);
  await page.setViewportSize({ width: 740, height: 360 });
  // The open keyboard takes the lower half of the screen.
  await page.setViewportSize({ width: 740, height: 180 });
  // The layout needs a moment to follow the new size.
  await page.waitForTimeout(500);
  const shown_height = async () => {
    const { y, height } = (await text.boundingBox())!;
    // Cuts the box at the window's lower edge of 180. A box at 60 with a height of 200 shows
    // min(260, 180) - 60 = 120 pixels, which is enough: more than half of the window has to remain
    // for the text.
    return Math.min(y + height, 180) - y;
  };
  await expect.poll(shown_height).toBeGreaterThan(90);
  expect(await text.textContent()).toBe('Half written');
  await button(page, 'OK').click();
  await text.waitFor({ state: 'detached' });
});

journey('a read-only value is fully visible on small phones', async ({ open, server }) => {
  const page = await open({ viewport: { width: 390, height: 740 } });
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  const phone_number = field(page, 'Customer phone');
  // Waits for the number itself, since an empty field would have nothing to hide and pass the
  // checks below too early.
  await expect.poll(() => phone_number.inputValue()).toMatch(/\d{4}$/);
  const kind = () => phone_number.evaluate(box => box.tagName);
  // The value fits on one line. A higher field would stand above its neighbours.
  await expect.poll(kind).toBe('INPUT');
  // Content that doesn't fit makes the scroll size exceed the client size. The larger excess of
  // both directions counts, so 0 or less means that nothing is cut off.
  const hidden = () =>
    phone_number.evaluate(box =>
      Math.max(box.scrollWidth - box.clientWidth, box.scrollHeight - box.clientHeight),
    );
  for (const width of [360, 390, 412]) {
    await page.setViewportSize({ width, height: 740 });
    await expect.poll(hidden).toBeLessThanOrEqual(0);
  }
  // On this screen the value needs two lines, however small its letters are.
  await page.setViewportSize({ width: 305, height: 568 });
  // The element has to change its kind here: an `input` holds a single line, and only a `textarea`
  // can wrap the value.
  await expect.poll(kind).toBe('TEXTAREA');
  await expect.poll(hidden).toBeLessThanOrEqual(0);
});

journey('long texts of a sale that is done are shown whole', async ({ page, server }) => {
  const { db } = server.world;
  const sale = db.get('sale', 2)!;
  const comment = 'The customer asks for the rear entrance, where the guard wants to see the papers. '.repeat(
    6,
  );
  // The state, the comment and the long name are written straight into the data before sign-in, so
  // the app reads them on its first load.
  Object.assign(sale, { state: 'done', comment });
  const name = 'Weber & Sons International Industrial Textiles and Supplies of Northern Germany';
  db.get('party', sale.party)!.name = name;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  const hidden = (box: Element) =>
    Math.max(box.scrollWidth - box.clientWidth, box.scrollHeight - box.clientHeight);
  const customer = page.getByText(name).filter({ visible: true });
  for (const text of [customer, field(page, 'Comment')])
    await expect.poll(() => text.evaluate(hidden)).toBeLessThanOrEqual(0);
  // The frame around the text doesn't cut it, either.
  const below = async () => {
    // Measures the gap between the comment and the button under it. A comment at 300 with a height
    // of 120 and a button at 440 leave 20. A negative gap would mean that the text runs on beneath
    // the button, which `hidden` can't notice because it looks at the text's own box.
    const text = (await field(page, 'Comment').boundingBox())!;
    const next = (await button(page, 'Print').boundingBox())!;
    return next.y - text.y - text.height;
  };
  await expect.poll(below).toBeGreaterThan(0);
});

journey('"Save" is fully visible on the smallest phones', async ({ open, server }) => {
  const page = await open({ viewport: { width: 320, height: 568 } });
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  await button(page, 'Next record').waitFor();
  /** Whether a press on the last letter reaches the button. */
  const is_visible = () =>
    button(page, 'Save').evaluate(save => {
      // Takes the last `div` in the button as its word and probes one pixel inside the right end.
      // `in_sight` wouldn't do here: the middle can be free while the last letter is cut off.
      const word = [...save.querySelectorAll('div')].at(-1)!.getBoundingClientRect();
      return save.contains(document.elementFromPoint(word.right - 1, word.top + word.height / 2));
    });
  await expect.poll(is_visible).toBe(true);
});

journey('a long read-only value is level with the field beside it', async ({ page, server }) => {
  const { db } = server.world;
  const sale = db.all('sale').find(({ number }) => number === 'S-0002')!;
  // The app expects two lines, but letters as narrow as these need only one, whatever the font.
  db.get('party', sale.party)!.phone = 'till it is still filled in';
  await sign_in(page, server.url);
  await open_sale(page, 'S-0002');
  // The comparison below is about the tall element, so the journey first makes sure that the value
  // got one although it fills a single line.
  await expect.poll(() => field(page, 'Customer phone').evaluate(box => box.tagName)).toBe('TEXTAREA');
  /** The middle of a field's first line. */
  const middle = (label: string) =>
    field(page, label).evaluate(box => {
      // A text area contributes half a line height and any other field half its full height. A
      // text area at 100 with lines of 20 and an input at 90 with a height of 40 both give 110, so
      // they are level.
      const { top, height } = box.getBoundingClientRect();
      return (
        top + (box.tagName === 'TEXTAREA' ? Number.parseFloat(getComputedStyle(box).lineHeight) : height) / 2
      );
    });
  await expect
    .poll(async () => Math.abs((await middle('Customer phone')) - (await middle('Total'))))
    .toBeLessThan(3);
});

journey('the notice about a required field covers no field, and is gone soon', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Calendar', 'Work');
  await button(page, 'New event').click();
  const form = page.getByRole('dialog');
  const title = form.getByLabel('Title', { exact: true });
  await title.waitFor();
  // The fake clock has to be in place before the press on "Save" starts the notice's timer.
  // Otherwise `runFor` couldn't make that timer run out.
  await page.clock.install();
  await form.getByRole('button', { name: 'Save' }).click();
  const notice = page.getByRole('alert', { name: /complete the required fields/ });
  await notice.waitFor();
  expect(await in_sight(title)).toBe(true);
  // The message disappears although the field is still empty.
  await page.clock.runFor(2500);
  await expect.poll(() => notice.count()).toBe(0);
});

journey('a field and the button that saves it stay in sight above the keyboard', async ({ page, server }) => {
  await sign_in(page, server.url);
  const phone = page.viewportSize()!;
  const turned = { width: 740, height: 360 };
  /** Opens the keyboard at a field, which halves the window. Field and buttons must stay in sight. */
  const typing = async (typed: Locator, size: typeof phone, ...buttons: Locator[]) => {
    // The order matters: the field gets the focus at full size, and the window shrinks afterwards,
    // as it does when a keyboard opens. In landscape the height falls from 360 to 180. The full
    // size returns at the end, ready for the next step.
    await page.setViewportSize(size);
    await typed.click();
    await page.setViewportSize({ ...size, height: size.height / 2 });
    for (const part of [typed, ...buttons]) await expect.poll(() => in_sight(part)).toBe(true);
    await page.setViewportSize(size);
  };
  await open_route(page, 'Calendar', 'Work');
  await button(page, 'New event').click();
  const title = page.getByRole('dialog').getByLabel('Title', { exact: true });
  await title.waitFor();
  const save = page.getByRole('dialog').getByRole('button', { name: 'Save' });
  await typing(page.getByRole('dialog').getByLabel('Progress %', { exact: true }), phone, save);
  await typing(title, turned, save);
  await button(page, 'Close').click();
  // `typing` leaves the window at the size it was given, here landscape, so the portrait size has
  // to be restored.
  await page.setViewportSize(phone);

  await open_sale(page, 'S-0001');
  await button(page, 'More: Total').click();
  await page.getByRole('menuitem', { name: 'New comment' }).click();
  const comment = page.getByRole('dialog').getByRole('textbox', { name: 'Comment' });
  await typing(comment, turned, page.getByRole('dialog').getByRole('button', { name: 'Comment' }));
});

journey('in landscape, the buttons of a plan are fully visible', async ({ open, server }) => {
  const page = await open({ viewport: { width: 740, height: 360 } });
  await draw_bars(page, side_bars);
  server.world.agents.pace = 50;
  await sign_in(page, server.url);
  await button(page, 'Agent sessions').first().click();
  await button(page, 'New session').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Operations' }).click();
  await field(page, 'Message').fill('Make a plan');
  await button(page, 'Send').click();
  const approve = button(page, 'Approve');
  await approve.scrollIntoViewIfNeeded();
  const messages = (await page.getByLabel('Messages').boundingBox())!;
  const whole = (await approve.boundingBox())!;
  // `boundingBox` ignores what a scrolling ancestor cuts off, so both edges of the button are
  // compared with the box of the message list.
  expect(whole.y).toBeGreaterThanOrEqual(messages.y);
  expect(whole.y + whole.height).toBeLessThanOrEqual(messages.y + messages.height);
  // The list itself has to keep more than a quarter of the 360 pixels, so the button can't pass in
  // a strip that just fits it.
  expect(messages.height).toBeGreaterThan(90);
});
