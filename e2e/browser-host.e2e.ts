import { build as esbuild } from 'esbuild';
import type { Page } from 'playwright-core';
import { users } from '../devserver/data/users.ts';
import { startServer } from '../devserver/server.ts';
import { build_browser_host, root } from '../tools/build.mjs';
import { button, desktop, expect, type Journey, journey } from './harness.ts';

let built: Promise<string> | undefined;
const build = () => (built ??= build_browser_host('.cache/browser-journeys'));

/** The core's own pages, at the size of a desk's screen. */
const host_journey = journey.extend<Pick<Journey, 'server' | 'page'>>({
  // biome-ignore lint/correctness/noEmptyPattern: the test runner reads which fixtures this one needs.
  server: async ({}, use) => {
    const server = await startServer({ browser_dist: await build() });
    await use({ ...server, url: server.browser_url! });
    await server.close();
  },
  page: async ({ open }, use) => use(await open({ viewport: desktop, hasTouch: false })),
});

async function sign_in(page: Page, email = 'ana@example.com') {
  await page.getByLabel(/^E-mail/).fill(email);
  await page.getByLabel(/^Password/).fill('demo');
  await page.keyboard.press('Enter');
  await the_bell(page).waitFor();
}
const the_bell = (page: Page) => page.getByRole('button', { name: 'Notifications', exact: true });

/** Every automated tab says that it has the focus, and none may show anything on the desktop: both are played. */
async function play_desktop(page: Page) {
  await page.context().addInitScript(() => {
    const shown: any[] = [];
    class DesktopNotification {
      static permission = 'default';
      static async requestPermission() {
        return (DesktopNotification.permission = 'granted');
      }
      onclick?: () => void;
      constructor(
        readonly title: string,
        readonly options: any,
      ) {
        shown.push(this);
      }
      close() {}
    }
    if (localStorage.length) DesktopNotification.permission = 'granted';
    Object.assign(window, { Notification: DesktopNotification, shown });
    document.hasFocus = () => false;
  });
  await page.reload();
}
const shown_on_desktop = (page: Page): Promise<string[]> =>
  page.evaluate(() => (window as any).shown.map(({ title }: any) => title));

/** Only one tab asks the server; what it hears shows in all. */
function polls_of(page: Page) {
  const polls: string[] = [];
  page.on('request', request => {
    if (request.url().includes('/notifications/unread-count')) polls.push(request.url());
  });
  return polls;
}

host_journey(
  'a browser host shows messages and questions without components of its own',
  async ({ page }) => {
    await page.waitForFunction(() => 'portal_bridge' in window);
    await page.evaluate(() => {
      const notices = (window as any).portal_bridge.connection.notifications;
      for (const message of ['One', 'Two', 'Two', 'Three', 'Four'])
        notices.addSnack({
          message,
          level: message === 'Four' ? 'error' : 'ok',
          persistant: message !== 'Three',
          timeout: 4000,
        });
    });
    const stack = page.getByRole('region', { name: 'Notifications' });
    await expect.poll(() => stack.getByRole('alert').textContent()).toBe('Four');
    await stack.getByText('×2').waitFor();
    expect(await stack.getByText('One').count()).toBe(0);

    // Held while somebody reads, gone soon after.
    await stack.hover();
    await page.waitForTimeout(4500);
    expect(await stack.getByText('Three').count()).toBe(1);
    await page.mouse.move(5, 5);
    await expect.poll(() => stack.getByText('Three').count(), { timeout: 8000 }).toBe(0);
    await stack.getByText('One').waitFor();
    await stack.getByRole('button', { name: 'Dismiss' }).first().click();
    await expect.poll(() => stack.getByRole('alert').count()).toBe(0);

    await page.evaluate(() => {
      const notices = (window as any).portal_bridge.connection.notifications;
      const actions = [
        { name: 'Stay', color: 'off', callback: () => false },
        { name: 'OK', color: 'primary' },
      ];
      notices.addDialog({ message: 'First\nquestion', actions });
      notices.addDialog(
        { message: '<b>Second</b><script>parent.escaped = true</script>', html: true, actions },
        true,
      );
    });
    const dialogs = page.getByRole('dialog');
    await dialogs.last().frameLocator('iframe').getByText('Second').waitFor();
    await dialogs.last().getByRole('button', { name: 'Stay' }).click();
    expect(await dialogs.count()).toBe(2);
    await page.keyboard.press('Escape');
    await expect.poll(() => dialogs.count()).toBe(1);
    await dialogs.getByRole('button', { name: 'OK' }).click();
    await expect.poll(() => dialogs.count()).toBe(0);
    expect(await page.evaluate(() => 'escaped' in window)).toBe(false);
  },
);

host_journey('one tab asks for all, and another takes over when it is closed', async ({ page, server }) => {
  await play_desktop(page);
  await sign_in(page);
  await the_bell(page).click();
  await button(page, 'Desktop notifications Off').click();
  await button(page, 'Desktop notifications On').waitFor();
  await page.keyboard.press('Escape');

  const second = await page.context().newPage();
  const polls = polls_of(second);
  await second.goto(server.url);
  await the_bell(second).waitFor();
  const before = server.world.notifications.filter(({ user, is_read }) => user === 1 && !is_read).length;
  const session = server.world.agents.create(users[0]!, { agent_id: 1, title: 'Late deliveries' });
  server.world.notify(1, { title: 'An agent asks', reference: `agent_session:${session.record.uuid}` });
  await the_bell(second)
    .getByText(String(before + 1))
    .waitFor();
  expect(polls).toEqual([]);
  await expect.poll(() => shown_on_desktop(page)).toEqual(['An agent asks']);
  expect(await shown_on_desktop(second)).toEqual([]);

  await page.evaluate(() => (window as any).shown[0].onclick());
  await page.getByRole('region', { name: 'Session' }).getByText('Late deliveries').waitFor();
  expect(new URL(page.url()).search).toBe('');

  await page.close();
  await expect.poll(() => polls.length, { timeout: 10_000 }).toBeGreaterThan(0);
  server.world.notify(1, { title: 'Another one' });
  await expect.poll(() => shown_on_desktop(second), { timeout: 10_000 }).toEqual(['Another one']);
});

host_journey('a session is started, followed, answered and archived', async ({ page, server }) => {
  server.world.agents.pace = 100;
  await sign_in(page);
  const column = page.getByRole('region', { name: 'Session' });
  await button(page, 'New session').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Operations' }).click();
  await column.getByLabel('Message').fill('Ask me about the stock');
  await page.keyboard.press('Enter');
  await column.getByRole('button', { name: 'Southfield' }).click();
  await column.getByText('has 40 products in stock').waitFor();

  // The draft has become the session that the list shows, and nobody has lost their place.
  const row = page.getByRole('navigation').getByRole('button', { name: 'Ask me about the stock' });
  expect(await row.getAttribute('aria-current')).toBe('true');
  await row.click();
  await column.getByText('has 40 products in stock').waitFor();

  await column.getByLabel('Message').fill('Make a plan');
  await page.keyboard.press('Enter');
  await button(page, 'Open plan').click();
  await page.getByRole('region', { name: 'Plan' }).getByText('Deliver what is late').waitFor();
  await button(page, 'Approve').click();
  await column.getByText('Done: the truck is booked').waitFor();

  await button(page, 'Archive').click();
  await page.getByText('Pick a session on the left').waitFor();
  await button(page, 'Archived').click();
  await row.waitFor();
});

host_journey(
  'a custom view is built, published and drawn, and a rebuilt one replaces it',
  async ({ page, server }) => {
    await sign_in(page);
    /** Writes the view in its editor, which has no page of its own here. */
    const publish = (source: string) =>
      page.evaluate(async source => {
        const { connection, app } = (window as any).portal_bridge;
        const until = async (done: () => unknown) => {
          while (!done()) await new Promise(resolve => setTimeout(resolve, 20));
        };
        const view = await connection.ensureRouteDefinition(307);
        const editor = app.addScreen(view, undefined, { current_search: [['id', '=', 1]] });
        await until(() => editor.canEdit?.(editor.activeTab));
        if (!editor.previewView) await editor.createPreviewView();
        editor.onCodeChange(source);
        await editor.preview();
        if (editor.previewError) throw new Error(editor.previewError);
        const answer = await editor.publish('From the journey');
        return { view: editor.previewView, status: answer.status };
      }, source);
    const source = (title: string) => `
    import './styles.css';
    import { useState } from 'react';
    export default function CustomView({ screen }) {
      const [count, set_count] = useState(0);
      return <section><h1>${title}</h1>
        <button onClick={() => set_count(count + 1)}>Pressed {count}</button>
        <ul>{screen.data.records.map(record => <li key={record.id}>{record.get_value('name')}</li>)}</ul></section>;
    }`;

    const { view, status } = await publish(source('Cards'));
    expect(status).toBe('ok');
    await page.goto(`${server.url}/${view}`);
    await page.getByRole('heading', { name: 'Cards' }).waitFor();
    await button(page, 'Pressed 0').click();
    await button(page, 'Pressed 1').waitFor();
    await page.getByText('Almeida Bakery').waitFor();

    await publish('export default function Broken() { throw new Error("no cards"); }');
    await page.getByText('This view has failed: no cards').waitFor();
    await publish(source('Better cards'));
    await page.getByRole('heading', { name: 'Better cards' }).waitFor();
  },
);

/** A page of somebody else, who has the person's session already. */
const embedding = `
  import { createRoot } from 'react-dom/client';
  import { AppRoot, InjectContext } from './core/web';
  const info = { api_path: '/app/v1' };
  createRoot(document.getElementById('root')).render(
    <AppRoot connection_info={info}><InjectContext {...window.given_session} /></AppRoot>,
  );`;

host_journey(
  'a page that embeds the core opens a session, which ends when the server ends it',
  async ({ page, server }) => {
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
    const body = `<!doctype html><div id="root"></div><script>given_session = ${JSON.stringify(session)}</script><script src="/embedding.js"></script>`;
    await page.route('**/embedding', route => route.fulfill({ contentType: 'text/html', body }));
    await page.route('**/embedding.js', route =>
      route.fulfill({ contentType: 'text/javascript; charset=utf-8', body: outputFiles[0]!.text }),
    );
    await page.goto(`${server.url}/embedding`);
    // Routes are found without a navigation of the host's own.
    await page.waitForFunction(() => (window as any).portal_bridge?.connection.router.routes.length);

    server.world.sign_out(ana!.id);
    await page.waitForFunction(() => (window as any).portal_bridge.connection.status === false);
    const asked = server.world.requests.length;
    await page.waitForTimeout(1000);
    expect(server.world.requests.length - asked).toBeLessThan(5);
  },
);
