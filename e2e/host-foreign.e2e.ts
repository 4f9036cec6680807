/*
 * Drives the browser host with content the app doesn't control: malformed messages, scripts of
 * custom views, a script from another server and a tab that isn't the app's. Journeys put their
 * material into `server.world` or the open page, then wait for visible text to show that the app
 * is still usable. Views are published through the real editor, or written straight into the world
 * when a script must arrive exactly as it is. Requests to example.com are recorded and answered
 * locally, so an empty list means that nothing was fetched. The inherited `open` fixture also
 * fails a journey at its end if the page had an uncaught error.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { users } from '../devserver/data/users.ts';
import type { DevServer } from '../devserver/server.ts';
import { button, expect } from './harness.ts';
import { host_journey, polls_of, sign_in, the_bell, watch_outside } from './host.ts';

host_journey('messages and notifications load nothing from outside', async ({ page, server }) => {
  const { agents } = server.world;
  // `entry` is spread last, so it can replace the role and content type: the message `own` becomes
  // a user's, and `question` gets its own type.
  const asked = await watch_outside(page);
  const session = agents.create(users[0]!, { agent_id: 1, title: 'Strange news' });
  const say = (entry: object) => agents.post(session, { role: 'assistant', content_type: 'md', ...entry });
  // 5000 nested quotes in 10,000 characters. Code that calls itself once for each level could run
  // out of stack here.
  say({ id: 'deep', content: `${'> '.repeat(5000)}deep` });
  say({ id: 'own', role: 'user', content: `${'> '.repeat(5000)}own` });
  // Browsers load a table's `background` as an image, so drawing this attribute unchanged would
  // send a request that `asked` records.
  say({ id: 'table', content: '<table background="https://example.com/?secret"><td>Prices</td></table>' });
  say({ id: 'dialog', content: '<dialog open>Sign in again</dialog>' });
  say({
    id: 'question',
    content: 'Which?',
    content_type: 'hitl_question',
    options: 'none',
    questions: [null],
  });
  say({ id: 'file', content_type: 'attachment', attachment_name: { a: 1 } });
  server.world.notify(1, { title: 'Strange notice', body: { a: 1 } as never });
  // A route that starts with two slashes names another host when it is used as a link. The click
  // below must end on the app's own page for unknown addresses.
  server.world.notify(1, {
    title: 'A lost route',
    reference: 'chat:record:x',
    metadata: { route: '//example.com/Sales', record_id: 1 },
  });
  await sign_in(page);
  await button(page, 'Strange news')
    .or(page.getByRole('button', { name: /^Strange news/ }))
    .click();
  await page.getByText('Prices').waitFor();
  await page.getByText('Which?').waitFor();
  // This check has to follow the two waits. Before the messages are drawn, an empty list and a
  // count of 0 would prove nothing.
  expect([asked, await page.locator('dialog').count()]).toEqual([[], 0]);

  await the_bell(page).click();
  await page.getByRole('button', { name: /Strange notice/ }).waitFor();
  await page.getByRole('button', { name: /A lost route/ }).click();
  await page.getByText('There is nothing at this address.').waitFor();
});

host_journey(
  'the page runs the scripts of views, and no code that is put into it',
  async ({ page, server }) => {
    await sign_in(page);
    await page.goto(`${server.url}/11`);
    await page.getByLabel('Name').waitFor();
    const ran = await page.evaluate(async () => {
      const screen = (window as any).portal_bridge.app.active_screen;
      const script = { on_change: "record.set_value('code', 'by a script')" };
      // The replacement field keeps the attributes of `name` and gains this handler. Calling the
      // handler directly below must change another field, `code`, of the same record.
      const { new_field } = screen.replace_field(screen.get_field_by_name('name'), {
        ...screen.get_field_by_name('name').attributes,
        ...script,
      });
      new_field.custom_on_change({ value: 'x', record: screen.active_record });
      document.body.append(Object.assign(document.createElement('script'), { text: 'window.injected = 1' }));
      // `void` makes the address yield undefined, so the document would stay in place even if the
      // link ran.
      const link = Object.assign(document.createElement('a'), {
        href: 'javascript:void (window.injected = 2)',
      });
      document.body.append(link);
      link.click();
      // A click on a `javascript:` link takes effect in a later task, so the result is read after
      // a pause. It would be 1 or 2 if either the script element or the link had run.
      await new Promise(done => setTimeout(done, 100));
      return (window as any).injected;
    });
    expect(ran).toBeUndefined();
    await expect.poll(() => page.getByLabel('Code').inputValue()).toBe('by a script');
  },
);

host_journey('a custom view is drawn, and replaced when it is published again', async ({ page, server }) => {
  await sign_in(page);
  /** Publishes the view through its editor. The editor has no page here, so a script calls it. */
  const publish = (source: string) =>
    page.evaluate(async source => {
      const { connection, app } = (window as any).portal_bridge;
      // This has no limit of its own. If the condition never comes true, only the time limit of
      // the test ends the wait.
      const until = async (done: () => unknown) => {
        while (!done()) await new Promise(resolve => setTimeout(resolve, 20));
      };
      const view = await connection.ensureRouteDefinition(307);
      const editor = app.addScreen(view, undefined, { current_search: [['id', '=', 1]] });
      // The optional call gives undefined as long as the screen has no `canEdit`, so this also
      // waits for the method to appear.
      await until(() => editor.canEdit?.(editor.activeTab));
      if (!editor.previewView) await editor.createPreviewView();
      editor.onCodeChange(source);
      await editor.preview();
      // A failed preview is read from a property of the editor. Throwing it here makes `evaluate`
      // reject, so the journey stops with the message instead of publishing.
      if (editor.previewError) throw new Error(editor.previewError);
      const answer = await editor.publish('From the journey');
      return { view: editor.previewView, status: answer.status };
    }, source);
  // Only `title` is filled in here. The other braces belong to the JSX of the view, such as
  // `{count}`, which turns "Pressed 0" into "Pressed 1" after one click.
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

  // From here on the view stays open and nothing reloads it. Each wait therefore shows that the
  // open page took over the new build, and the last one that it recovers from two failed builds.
  await publish('export default function Broken() { throw new Error("no cards"); }');
  await page.getByText('This view has failed: no cards').waitFor();
  // React reports error 130 when an element's type is neither a component nor a tag name, like
  // this plain object.
  await publish('export default { no: "component" };');
  await page.getByText('This view has failed: Minified React error #130').waitFor();
  await publish(source('Better cards'));
  await page.getByRole('heading', { name: 'Better cards' }).waitFor();
});

/** Publishes a script as it is, without a build. Returns the id of its view. */
function publish_script(server: DevServer, js: string, served = js) {
  const view = 9010;
  // Every call uses the same view id and overwrites the bundle before it, so only the script
  // published last can be opened.
  server.world.db.get('portal.custom.view', 1)!.views = [view];
  const bundle = { status: 'ok', hash: js, js: served, css: '' };
  server.world.packages.find('custom-view', '1')!.extra.published = bundle;
  return view;
}

/**
 * The text lands unescaped between single quotes, so it must not contain one. The script takes
 * React from `globalThis` because no build resolves imports for it.
 */
const draws = (text: string) => `export default () => globalThis.React.createElement('h1', null, '${text}');`;

host_journey('a custom view shows the records that come after its code', async ({ page, server }) => {
  await sign_in(page);
  // `Names` is a component of its own that gets only `screen`. It must be drawn again when the
  // records arrive, although its caller passes the same prop.
  const view = publish_script(
    server,
    `const { createElement } = globalThis.React;
     const Names = ({ screen }) => screen.data.records.map(record => record.get_value('name')).join();
     export default ({ screen }) => createElement('h1', null, 'Names: ', createElement(Names, { screen }));`,
  );
  // The hold begins after signing in and before the view opens, so that it catches the view's
  // read. The heading must appear without names first, and gain them after the release.
  const read = server.world.faults.hold('/data/get');
  await page.goto(`${server.url}/${view}`);
  await read.ready;
  await page.getByRole('heading', { name: 'Names:' }).waitFor();
  read.release();
  await page.getByRole('heading', { name: 'Almeida Bakery' }).waitFor();
});

host_journey('messages of a script that can not be drawn leave the page as it is', async ({ page }) => {
  await sign_in(page);
  await page.evaluate(() => {
    const { notifications } = (window as any).portal_bridge.connection;
    // The two malformed messages go first. The valid dialog after them must still open and close,
    // and the bell must still be there.
    notifications.addDialog({ message: 'No button', actions: [null] });
    notifications.addSnack({ message: { no: 'text' }, persistant: true });
    notifications.addDialog({ message: 'Go on?', actions: [{ name: 'OK' }] });
  });
  await page.getByRole('dialog').getByRole('button', { name: 'OK' }).click();
  await the_bell(page).waitFor();
});

host_journey('a custom view uses WebAssembly and a map of another server', async ({ page, server }) => {
  const maps = createServer((_request, answer) => {
    answer.setHeader('Content-Type', 'text/javascript');
    answer.end("globalThis.map = { name: 'Map of Porto' }");
  });
  // Port 0 lets the system choose a free port, so the address can be put together only once the
  // server listens.
  await new Promise<void>(done => maps.listen(0, '127.0.0.1', done));
  const address = `http://127.0.0.1:${(maps.address() as AddressInfo).port}/map.js`;
  try {
    await sign_in(page);
    // The module awaits both steps before its export is ready. If WebAssembly or the map's script
    // is refused, evaluation fails and the heading never appears.
    const view = publish_script(
      server,
      `await WebAssembly.instantiate(new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0]));
       const script = Object.assign(document.createElement('script'), { src: '${address}' });
       await new Promise((done, failed) => {
         Object.assign(script, { onload: done, onerror: () => failed(new Error('no map')) });
         document.head.append(script);
       });
       export default () => globalThis.React.createElement('h1', null, map.name);`,
    );
    await page.goto(`${server.url}/${view}`);
    await page.getByRole('heading', { name: 'Map of Porto' }).waitFor();
  } finally {
    maps.close();
  }
});

host_journey('the user can always leave a custom view that fails', async ({ page, server }) => {
  const asked = await watch_outside(page);
  await sign_in(page);
  const open = (js: string) => page.goto(`${server.url}/${publish_script(server, js)}`);
  /** Leaves for another page, which must appear. */
  async function leave() {
    await button(page, 'Chat rooms').click();
    await page.getByText('Pick a room.').waitFor();
  }

  // The cases fail at different moments: while the module is evaluated, in the constructor of its
  // screen, with a class that isn't a usable screen, and by never finishing. The last one shows no
  // error, so the user has to leave while it loads.
  for (const [js, message] of [
    ['throw new Error("no module")', 'Bundle failed to evaluate: no module'],
    [
      `${draws('Cards')} export class CustomScreen { constructor() { throw new Error('no screen') } }`,
      'no screen',
    ],
    [`${draws('Cards')} export class CustomScreen {}`, 'This view has failed'],
    [`await new Promise(() => 0); ${draws('Cards')}`, 'Loading…'],
  ] as const) {
    await open(js);
    await page.getByRole('main').getByText(message).waitFor();
    await leave();
  }

  // A script that differs from the announced one never runs.
  const bundle = { status: 'ok', hash: 'other', js: 'import "https://example.com/other.js"' };
  // The world announces the text of the script as its hash, while this answer carries `other`. Its
  // import would show up in `asked` if the script ran.
  server.world.faults.add({ path: '/custom-view/1/bundle', body: bundle });
  await open(draws('Cards'));
  await page.getByText('The bundle does not match the announced build').waitFor();
  expect(asked).toEqual([]);
  // Without this, the next view would get the mismatched bundle too.
  server.world.faults.clear();

  // This view fails while it is being removed.
  await open(`export default () => {
    globalThis.React.useEffect(() => () => { throw new Error('no end') }, []);
    return globalThis.React.createElement('h1', null, 'Endless');
  }`);
  // The cleanup of the effect throws when the view is removed, so the failure happens during
  // `leave` and not before.
  await page.getByRole('heading', { name: 'Endless' }).waitFor();
  await leave();

  // The page can't find out whether this view has unsaved edits, so it asks the user.
  await page.goto(`${server.url}/Sales`);
  // The sealed view extends the class of the active screen, so a list must be open before its
  // module is evaluated.
  await page.getByText(/^\d+ records$/).waitFor();
  const view = publish_script(
    server,
    `${draws('Sealed')}
    const { constructor: List } = globalThis.portal_bridge.app.active_screen;
    export class CustomScreen extends List { get has_drafts() { throw new Error('sealed') } }`,
  );
  // A full page load would drop the open list. Changing the history and announcing it moves to the
  // view inside the running app.
  await page.evaluate(view => {
    window.history.pushState({ position: 1 }, '', `/${view}`);
    window.dispatchEvent(new PopStateEvent('popstate'));
  }, view);
  await page.getByRole('heading', { name: 'Sealed' }).waitFor();
  await button(page, 'Chat rooms').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click();
  await page.getByText('Pick a room.').waitFor();
  await button(page, 'Sign out').click();
  await page.getByLabel(/^Password/).waitFor();
});

/** Opens a page of the same origin that doesn't belong to the app. */
async function open_stranger(page: Page, url: string) {
  // The route belongs to the whole context, so it also covers the new tab. The shared origin lets
  // that tab reach the app's locks and broadcast channels.
  await page
    .context()
    .route('**/stranger', route => route.fulfill({ contentType: 'text/html', body: 'Hello' }));
  const stranger = await page.context().newPage();
  await stranger.goto(`${url}/stranger`);
  return stranger;
}

host_journey('a foreign tab can only delay notifications', async ({ page, server }) => {
  const stranger = await open_stranger(page, server.url);
  const name = 'brimora-portal-notifications';
  const whose = '/app/v1:1:1';
  // The promise never resolves, so the tab keeps the lock until it closes. `void` lets `evaluate`
  // return at once instead of waiting for it. The lock must be taken before the app signs in and
  // asks for it.
  await stranger.evaluate(
    lock => void navigator.locks.request(lock, () => new Promise(() => undefined)),
    `${name}-poller:${whose}`,
  );
  // Listening starts before the sign-in, so that no early poll is missed.
  const polls = polls_of(page);
  await sign_in(page);
  const say = (channel: string, ...messages: object[]) =>
    stranger.evaluate(
      ([channel, messages]) => {
        const sender = new BroadcastChannel(channel);
        for (const message of messages) sender.postMessage(message);
      },
      [channel, messages] as const,
    );
  const count = (count: unknown) => ({ type: 'unread_count', payload: { count } });
  // Gives 1 while the bell shows exactly 7, otherwise 0. The poll below sends the count again on
  // each try, because a broadcast reaches only those who already listen.
  const shows_seven = () => the_bell(page).getByText('7', { exact: true }).count();

  // The tab begins to listen a moment after its bell appears.
  await expect.poll(() => say(`${name}:${whose}`, count(7)).then(shows_seven)).toBe(1);
  // Counts for another user, another server and no user at all, then too many messages.
  await say(`${name}:/app/v1:2:1`, count(41));
  await say(`${name}:https://example.com/app/v1:1:1`, count(42));
  await say(name, count(43));
  await say(`${name}:${whose}`, ...Array.from({ length: 5000 }, () => ({ type: 'request_focus_state' })));

  await the_bell(page).click();
  await page.getByRole('button', { name: /A sale waits/ }).waitFor();
  const script = { id: 5, title: 'Run', metadata: { link: 'javascript:document.title="ran"' } };
  // The list holds an empty entry and a notice whose link is a script. The notice must still be
  // shown, and clicking it must not change the title.
  await say(`${name}:${whose}`, { type: 'unread_list', payload: { notifications: [null, script] } });
  const run = page.getByRole('button', { name: 'Run' });
  await run.waitFor();
  // The counts 41, 42 and 43 were sent before this list, and the bell must still show 7.
  expect(await shows_seven()).toBe(1);
  await run.click();
  expect(await page.title()).not.toBe('ran');

  expect(polls).toEqual([]);
  // Closing the tab gives up its lock. The app sent no polls until now and must begin by itself,
  // so the other tab can only delay it.
  await stranger.close();
  await expect.poll(() => polls.length).toBeGreaterThan(0);
});
