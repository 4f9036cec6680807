/*
 * Runs the application in its plain browser host and checks what that host adds around it:
 * notices, dialogs, desktop notifications, several tabs, chat, agent sessions and forms. Journeys
 * work through the visible page, but also reach into window.portal_bridge to trigger what is hard
 * to cause by hand, and into the server's world to send messages or end sessions. Listeners and
 * routes are set up before the step that they observe, since an event that has passed can't be
 * caught later. One journey bundles a small React page of its own to embed the core.
 */
import { build as esbuild } from 'esbuild';
import type { Page } from 'playwright-core';
import { users } from '../devserver/data/users.ts';
import { root } from '../tools/build.mjs';
import { button, expect, phone } from './harness.ts';
import { host_journey, polls_of, sign_in, the_bell, watch_outside } from './host.ts';

/**
 * Collects desktop notifications in a list, and lets the page think that it has no focus. Automated browsers
 * show none, and always report the focus.
 */
async function play_desktop(page: Page) {
  await page.context().addInitScript(() => {
    const shown: any[] = [];
    class DesktopNotification {
      /**
       * Each document gets a fresh class, so a granted permission doesn't carry over by itself as
       * it does in a browser.
       */
      static permission = 'default';
      static async requestPermission() {
        return (DesktopNotification.permission = 'granted');
      }
      /**
       * The page assigns its handler here. A journey calls it to act out a click on the
       * notification.
       */
      onclick?: () => void;
      constructor(
        readonly title: string,
        readonly options: any,
      ) {
        shown.push(this);
      }
      /**
       * Closing has no effect, so the notification stays in the list and can still be compared.
       */
      close() {}
    }
    // Anything in the storage counts as permission given earlier. That lets a second tab announce
    // notifications without asking the user again.
    if (localStorage.length) DesktopNotification.permission = 'granted';
    Object.assign(window, { Notification: DesktopNotification, shown });
    document.hasFocus = () => false;
  });
  await page.reload();
}
/**
 * Only titles leave the page, because the results of evaluate are serialized and handlers would be
 * lost.
 */
const shown_on_desktop = (page: Page): Promise<string[]> =>
  page.evaluate(() => (window as any).shown.map(({ title }: any) => title));

host_journey('a browser host without components of its own shows notices and dialogs', async ({ page }) => {
  const asked = await watch_outside(page);
  await page.waitForFunction(() => 'portal_bridge' in window);
  // Timers that are already running wouldn't obey the test's clock, so it is installed before the
  // first notice starts its timeout.
  await page.clock.install();
  await page.evaluate(() => {
    const notices = (window as any).portal_bridge.connection.notifications;
    // The two equal messages merge into one notice marked ×2, which leaves four notices. Three of
    // them show, and 'One' waits until 'Three' has gone. 'Three' is the only one that its timeout
    // removes, and 'Four' is an error and so gets the role of an alert.
    for (const message of ['One', 'Two', 'Two', 'Three', 'Four'])
      notices.addSnack({
        message,
        level: message === 'Four' ? 'error' : 'ok',
        persistant: message !== 'Three',
        timeout: 30_000,
      });
  });
  const stack = page.getByRole('region', { name: 'Notifications' });
  await expect.poll(() => stack.getByRole('alert').textContent()).toBe('Four');
  await stack.getByText('×2').waitFor();
  expect(await stack.getByText('One').count()).toBe(0);

  // A notice stays while the mouse is over it, and disappears soon after.
  await stack.hover();
  // 40 seconds are more than the timeout of 30, so only the mouse can be keeping the notice.
  await page.clock.runFor(40_000);
  expect(await stack.getByText('Three').count()).toBe(1);
  await page.mouse.move(5, 5);
  await page.clock.runFor(30_000);
  await expect.poll(() => stack.getByText('Three').count()).toBe(0);
  await stack.getByText('One').waitFor();
  // The first button belongs to the alert, which was added last: the newest notice comes first.
  await stack.getByRole('button', { name: 'Dismiss' }).first().click();
  await expect.poll(() => stack.getByRole('alert').count()).toBe(0);

  await page.evaluate(() => {
    const notices = (window as any).portal_bridge.connection.notifications;
    // A callback that returns false keeps its dialog open. An action without a callback just
    // closes it.
    const actions = [
      { name: 'Stay', color: 'off', callback: () => false },
      { name: 'OK', color: 'primary' },
    ];
    notices.addDialog({ message: 'First\nquestion', actions });
    // The message carries a script, an image and a frame. The script would leave a mark on the
    // window around it, and the other two would send requests, so the checks below can tell if any
    // of them took effect.
    notices.addDialog(
      {
        message: `<b>Second</b><script>parent.escaped = true</script><img src="https://example.com/a.png">
            <iframe src="https://example.com/b"></iframe><a href="https://example.com/">Read more</a>`,
        html: true,
        actions,
      },
      true,
    );
  });
  const dialogs = page.getByRole('dialog');
  const message = dialogs.last().frameLocator('iframe');
  await message.getByText('Second').waitFor();
  // Nothing outside has been requested up to here. The link is the exception, as the user opens it
  // on purpose.
  expect(asked).toEqual([]);
  // The wait starts before the click, or the new tab could open unnoticed. It is awaited
  // afterwards.
  const opened = page.context().waitForEvent('page');
  await message.getByRole('link', { name: 'Read more' }).click();
  await (await opened).waitForURL('https://example.com/');
  await (await opened).close();
  await dialogs.last().getByRole('button', { name: 'Stay' }).click();
  expect(await dialogs.count()).toBe(2);
  // Escape closes one dialog, not the whole stack.
  await page.keyboard.press('Escape');
  await expect.poll(() => dialogs.count()).toBe(1);
  await dialogs.getByRole('button', { name: 'OK' }).click();
  await expect.poll(() => dialogs.count()).toBe(0);
  expect(await page.evaluate(() => 'escaped' in window)).toBe(false);
});

host_journey('only one tab polls, and another takes over when it closes', async ({ page, server }) => {
  await play_desktop(page);
  await sign_in(page);
  await the_bell(page).click();
  await button(page, 'Desktop notifications Off').click();
  await button(page, 'Desktop notifications On').waitFor();
  await page.keyboard.press('Escape');

  const second = await page.context().newPage();
  // Recording starts before the tab loads, so that its very first requests count too.
  const polls = polls_of(second);
  await second.goto(server.url);
  await the_bell(second).waitFor();
  // The bell must show one more than the unread notifications of the user: with 3 before, it shows
  // 4.
  const before = server.world.notifications.filter(({ user, is_read }) => user === 1 && !is_read).length;
  const session = server.world.agents.create(users[0]!, { agent_id: 1, title: 'Late deliveries' });
  server.world.notify(1, { title: 'An agent asks', reference: `agent_session:${session.record.uuid}` });
  await the_bell(second)
    .getByText(String(before + 1))
    .waitFor();
  // The second tab shows the new count without a poll of its own, so it must have learned it from
  // the first tab.
  expect(polls).toEqual([]);
  await expect.poll(() => shown_on_desktop(page)).toEqual(['An agent asks']);
  // Only the tab that polls announces. Otherwise the user would see each notification once per
  // tab.
  expect(await shown_on_desktop(second)).toEqual([]);

  await page.evaluate(() => (window as any).shown[0].onclick());
  await page.getByRole('region', { name: 'Session' }).getByText('Late deliveries').waitFor();
  // Opening the session leaves no parameters behind in the address.
  expect(new URL(page.url()).search).toBe('');

  // A tab that takes over must not announce the notifications that are already there.
  const known = second.waitForResponse(/\/notifications\?.*limit=10/);
  await page.close();
  // The tab has to receive the existing notifications completely before a new one is sent. If both
  // came in the same answer, the new one would pass as already known.
  await (await known).finished();
  expect(polls.length).toBeGreaterThan(0);
  server.world.notify(1, { title: 'Another one' });
  // The exact list proves that 'An agent asks' wasn't announced a second time.
  await expect.poll(() => shown_on_desktop(second)).toEqual(['Another one']);
});

host_journey('the user starts, answers and archives an agent session', async ({ page, server }) => {
  server.world.agents.pace = 100;
  await sign_in(page);
  const column = page.getByRole('region', { name: 'Session' });
  await button(page, 'New session').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Operations' }).click();
  await column.getByLabel('Message').fill('Ask me about the stock');
  await page.keyboard.press('Enter');
  await column.getByRole('button', { name: 'Southfield' }).click();
  await column.getByText('has 40 products in stock').waitFor();

  // The list shows the new session as the current one, and the conversation is still open.
  const row = page.getByRole('navigation').getByRole('button', { name: 'Ask me about the stock' });
  expect(await row.getAttribute('aria-current')).toBe('true');
  // Pressing the row of the session that is already open must not empty the conversation.
  await row.click();
  await column.getByText('has 40 products in stock').waitFor();

  await column.getByLabel('Message').fill('Make a plan');
  await page.keyboard.press('Enter');
  await button(page, 'Open plan').click();
  await page.getByRole('region', { name: 'Plan' }).getByText('Deliver what is late').waitFor();
  await button(page, 'Approve').click();
  await column.getByText('Done: the truck is booked').waitFor();

  // The handler is registered before the press, because Playwright dismisses a browser dialog that
  // nobody handles, and the session would not be archived.
  page.once('dialog', question => void question.accept());
  await button(page, 'Archive').click();
  await page.getByText('Pick a session on the left').waitFor();
  await button(page, 'Archived').click();
  // The same row is found again, now in the list of archived sessions.
  await row.waitFor();
});

/** A page of another application. It embeds the core and gives it the user's session. */
const embedding = `
  import { createRoot } from 'react-dom/client';
  import { AppRoot, InjectContext } from './core/web';
  const info = { api_path: '/app/v1' };
  createRoot(document.getElementById('root')).render(
    <AppRoot connection_info={info}><InjectContext {...window.given_session} /></AppRoot>,
  );`;

host_journey('a page that embeds the core provides its session', async ({ page, server }) => {
  // The bundle stays in memory. Imports resolve from the root as if the source lay there, and
  // NODE_ENV is replaced by a constant because a browser has no process object.
  const { outputFiles } = await esbuild({
    stdin: { contents: embedding, resolveDir: root, loader: 'tsx' },
    bundle: true,
    write: false,
    format: 'iife',
    target: 'es2022',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'error',
  });
  const [ana] = users;
  const session = { token: server.world.sign_in(ana!), context: server.world.context(ana!) };
  // The inline script comes before the bundle, which reads given_session from the window as soon
  // as it runs.
  const body = `<!doctype html><div id="root"></div><script>given_session = ${JSON.stringify(session)}</script><script src="/embedding.js"></script>`;
  // Both answers come from the test but under the server's own origin, so the embedded core calls
  // the API without crossing origins. The first pattern doesn't match the script, whose path goes
  // on with ".js".
  await page.route('**/embedding', route => route.fulfill({ contentType: 'text/html', body }));
  await page.route('**/embedding.js', route =>
    route.fulfill({ contentType: 'text/javascript; charset=utf-8', body: outputFiles[0]!.text }),
  );
  await page.goto(`${server.url}/embedding`);
  // The routes load although the page has no menu.
  await page.waitForFunction(() => (window as any).portal_bridge?.connection.router.routes.length);

  server.world.sign_out(ana!.id);
  await page.waitForFunction(() => (window as any).portal_bridge.connection.status === false);
  // Requests that were under way when the session ended may still be answered.
  await page.waitForLoadState('networkidle');
  const asked = server.world.requests.length;
  await page.waitForTimeout(1000);
  // A few late requests are tolerated. A page that kept retrying without a session would go past
  // five within the second.
  expect(server.world.requests.length - asked).toBeLessThan(5);
});

host_journey('a form asks before it discards edits, and runs a workflow', async ({ page, server }) => {
  server.world.workflows.pace.check = 100;
  await sign_in(page);
  await page.goto(`${server.url}/Sales`);
  await page.getByText(/^\d+ records$/).waitFor();
  await button(page, 'Next page').click();
  await page.getByText('2 of ').waitFor();
  await button(page, 'Previous page').click();
  await button(page, 'S-0001').click();
  // The request carries its condition encoded in the query, so the text to look for is encoded the
  // same way.
  const search = encodeURIComponent('[["id","=",1]]');
  const has_id = ({ path, query }: { path: string; query: string }) =>
    path === '/data/get' && query.includes(search);
  await expect.poll(() => server.world.requests.some(has_id)).toBe(true);

  // Going back neither saves nor discards an edit without a question.
  const comment = page.getByLabel('Comment', { exact: true });
  await comment.fill('Ring twice');
  await page.goBack();
  const question = page.getByRole('dialog');
  await question.getByRole('button', { name: 'Cancel' }).click();
  // After Cancel the form is still there with the unsaved text.
  expect(await comment.inputValue()).toBe('Ring twice');
  await button(page, 'Save').click();
  await expect.poll(() => server.world.db.get('sale', 1)!.comment).toBe('Ring twice');
  await comment.fill('Or not');
  await page.goBack();
  await question.getByRole('button', { name: 'Discard' }).click();
  await button(page, 'S-0001').click();
  // The discarded 'Or not' must not return: the form opened again shows the value last saved.
  await expect.poll(() => comment.inputValue()).toBe('Ring twice');

  // The form offers only the steps that the state of the sale allows.
  expect(await button(page, 'Approve').count()).toBe(0);
  await button(page, 'Confirm').click();
  await question.getByLabel('Reason').fill('A good customer');
  await page.keyboard.press('Enter');
  await question.getByRole('button', { name: 'Approve', exact: true }).click();
  // The page is checked only after the dialog has gone, so its text can't be taken for the new
  // state of the sale.
  await question.waitFor({ state: 'detached' });
  await page.getByText('Confirmed').waitFor();
});

host_journey('a notification opens its room, and a half written message stays', async ({ page, server }) => {
  const { rooms } = server.world;
  const ben = users.find(user => user.email.startsWith('ben'))!;
  // The mention of user 1, who signs in below, is what produces the notification.
  const call = (room: any) => rooms.send(ben, room.uuid, { content: 'Look here', mentions: { users: [1] } });
  const inbox = rooms.inbox(ben, false);
  // This message is sent before the sign-in, so the notification is already waiting when the page
  // opens.
  call(inbox.find(room => room.name === 'Warehouse desk'));
  await sign_in(page);
  await the_bell(page).click();
  await page.getByRole('button', { name: /mentioned you/ }).click();
  await page.getByText('Look here').waitFor();
  await page.getByLabel('Message').fill('Half a sentence');

  // The second room belongs to a record, so its notification opens the record with the chat beside
  // it. Leaving the first room this way must keep the unsent text.
  call(inbox.find(room => room.record_link));
  await the_bell(page).click();
  await page.getByRole('button', { name: /mentioned you/ }).click();
  const chat = page.getByRole('complementary', { name: 'Chat' });
  await chat.getByText('Look here').waitFor();
  await page.getByText('S-0003').waitFor();

  await button(page, 'Chat rooms').click();
  await page.getByRole('button', { name: /Warehouse desk/ }).click();
  await expect.poll(() => page.getByLabel('Message').inputValue()).toBe('Half a sentence');
});

host_journey('signing out in one tab signs out all tabs', async ({ page, server }) => {
  await sign_in(page);
  const second = await page.context().newPage();
  await second.goto(server.url);
  // The second tab must be signed in before the first one signs out, or its password field would
  // prove nothing.
  await the_bell(second).waitFor();
  await button(page, 'Sign out').click();
  await second.getByLabel(/^Password/).waitFor();
  await page.getByLabel(/^Password/).waitFor();
});

host_journey('a dialog takes the focus, and a notice moves nothing', async ({ page, server }) => {
  await sign_in(page);
  await page.goto(`${server.url}/Sales`);
  await button(page, 'S-0003').click();
  // The unsaved edit is what makes signing out ask a question.
  await page.getByLabel('Comment', { exact: true }).fill('Ring twice');
  const dialogs = page.getByRole('dialog');
  await button(page, 'Sign out').click();
  await dialogs.waitFor();
  // The dialog takes the focus away from the button. Had it stayed there, Enter would press Sign
  // out again and could open a second dialog.
  await page.keyboard.press('Enter');
  expect(await dialogs.count()).toBe(1);
  await page.keyboard.press('Escape');
  await expect.poll(() => dialogs.count()).toBe(0);
  // Once the dialog is closed, the focus returns to the button that opened it.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Sign out');

  const save = button(page, 'Save');
  const place = await save.boundingBox();
  await save.click();
  await page.getByRole('region', { name: 'Notifications' }).waitFor();
  expect(await save.boundingBox()).toEqual(place);

  await page.setViewportSize(phone);
  await button(page, 'Chat').click();
  await page.getByRole('complementary', { name: 'Chat' }).getByLabel('Message').click();
  await button(page, 'Chat rooms').click();
  const room = page.getByRole('button', { name: /Warehouse desk/ });
  await room.waitFor();
  // A row above the top edge would have a negative position, so this shows that the list of rooms
  // starts within the screen.
  expect((await room.boundingBox())!.y).toBeGreaterThan(0);
});

host_journey('dialogs close when the user leaves their record', async ({ page, server }) => {
  await sign_in(page);
  await page.goto(`${server.url}/Sales`);
  const dialogs = page.getByRole('dialog');
  await button(page, 'S-0001').click();
  await button(page, 'Cancel sale').click();
  await dialogs.getByLabel('Why is it cancelled?').waitFor();
  // The dialog is left open on purpose. Going back has to close it along with its record.
  await page.goBack();
  await button(page, 'S-0002').click();
  await page.getByLabel('Comment', { exact: true }).fill('Ring twice');
  expect(await dialogs.count()).toBe(0);

  // Going back twice with an unsaved edit may ask twice, so first() and last() allow for more than
  // one dialog. A single Discard must then close them all.
  for (const _press of [1, 2]) {
    await page.goBack();
    await dialogs.first().waitFor();
  }
  await dialogs.last().getByRole('button', { name: 'Discard' }).click();
  await button(page, 'S-0001').waitFor();
  expect(await dialogs.count()).toBe(0);
});

host_journey('text that is typed while a form reloads its record is saved', async ({ page, server }) => {
  await sign_in(page);
  await page.goto(`${server.url}/Sales`);
  await button(page, 'S-0001').click();
  const comment = page.getByLabel('Comment', { exact: true });
  await comment.waitFor();
  // All steps run in one synchronous call, so the page gets no chance to draw between the exchange
  // of the record and the input.
  await comment.evaluate(box => {
    const { screens } = (window as any).portal_bridge.connection.main_screen_group;
    const screen = [...screens.values()].find(({ type }: any) => type === 'form') as any;
    const { active_record: former, data } = screen;
    // The new object gets a copy of the values, so an edit that still went to the former one would
    // not show up in it and would be missing from the save.
    const read_anew = new former.constructor({ ...former._values }, screen, data);
    // The list gets the new object first, so the screen is never given a record that its data
    // doesn't hold.
    data.replaceRecord(former, read_anew);
    screen.set_active_record(read_anew);
    // The text arrives before the page is drawn with the new record object.
    const { set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!;
    // React keeps track of values set on the element itself and would ignore the event as no
    // change. The setter of the prototype goes around that.
    set!.call(box, 'Ring twice');
    // React listens at the root of the page, so the event has to bubble up to reach it.
    box.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await button(page, 'Save').click();
  await expect.poll(() => server.world.db.get('sale', 1)!.comment).toBe('Ring twice');
});
