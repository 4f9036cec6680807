/**
 * Measures a form of 150 fields in the browser build: the time from a key press until it is painted, against a bare
 * text input in the same page, the number of components drawn for it, and the steps of the app's start.
 */
import { chromium, type Page } from 'playwright-core';
import { start_server } from '../devserver/server.ts';
import { connect, enter, open_route, the_bell } from '../e2e/steps.ts';
import { build_app } from '../tools/build.mjs';
import { ensure_chromium } from '../tools/chromium.mjs';
import { median, print } from './common/figures.ts';

/**
 * Also the divisor for the components drawn, so the figure stays one for a single key press.
 */
const keys = 60;

/** Runs in the page before the app's own code. */
function watch_page() {
  // The hooks below write into this one object, and `type_into` and `print_start` read it through
  // `window.seen`.
  const seen: any = { paints: [], drawn: 0, store: 0 };
  (window as any).seen = seen;

  // The browser's own method is kept, because the replacement must still call it with the right
  // storage as `this`.
  const read = Storage.prototype.getItem;
  Storage.prototype.getItem = function (name) {
    const value = read.call(this, name);
    // Each read moves the time forward until a request to `/app/v1` is among the resource entries,
    // so `store` ends up as the time of the last read before that.
    if (!performance.getEntriesByType('resource').some(entry => entry.name.includes('/app/v1')))
      seen.store = performance.now();
    return value;
  };

  // The message arrives after the frame that the key press causes, so the key is painted by then.
  const { port1, port2 } = new MessageChannel();
  // Key presses whose paint is still awaited, oldest first. Messages arrive in the order of the
  // presses, so `shift` pairs each paint with its own key even when several are under way.
  const pressed: number[] = [];
  port1.onmessage = () => seen.paints.push(performance.now() - pressed.shift()!);
  addEventListener(
    'keydown',
    event => {
      // The event's own time is on the same clock as `performance.now()` and includes the wait
      // before this listener ran, which a time taken here would miss.
      pressed.push(event.timeStamp);
      requestAnimationFrame(() => port2.postMessage(0));
    },
    true,
  );

  // React reports each commit to this hook, if the hook exists when React starts.
  const is_component = (fiber: any) =>
    typeof (fiber.type?.type ?? fiber.type?.render ?? fiber.type) === 'function';
  // Walks down the committed tree and counts the function components whose lowest flag bit is set.
  // A fiber that shares its child with its alternate has a subtree that React left alone in this
  // commit, so the walk stops there and old flags below it are not counted again.
  const count = (fiber: any) => {
    if (is_component(fiber) && fiber.flags & 1) seen.drawn++;
    if (fiber.child === fiber.alternate?.child) return;
    for (let child = fiber.child; child; child = child.sibling) count(child);
  };
  (window as any).__REACT_DEVTOOLS_GLOBAL_HOOK__ = {
    supportsFiber: true,
    renderers: new Map(),
    // React keeps the returned id and hands it back as the first argument of `onCommitFiberRoot`,
    // which ignores it here.
    inject: () => 1,
    onScheduleFiberRoot() {},
    onCommitFiberUnmount() {},
    onPostCommitFiberRoot() {},
    onCommitFiberRoot: (_id: number, root: any) => count(root.current),
  };
}

async function type_into(page: Page, label: string) {
  await page.getByLabel(label, { exact: true }).focus();
  // Reset after the focus, so that what the focus itself draws does not count. The object is
  // changed rather than replaced, because the hooks hold on to this very one.
  await page.evaluate(() => Object.assign((window as any).seen, { paints: [], drawn: 0 }));
  for (let at = 0; at < keys; at++) {
    await page.keyboard.press('abcdefgh'[at % 8]!);
    // Leaves time for the frame between two keys, and after the last key for its paint to be
    // recorded before the figures are read.
    await page.waitForTimeout(20);
  }
  return page.evaluate(() => (window as any).seen as { paints: number[]; drawn: number });
}

async function print_start(page: Page) {
  // A reload runs the init script again and starts the page's clock at zero, so the figures below
  // count from this load.
  await page.reload();
  await the_bell(page).waitFor();
  const shown = await page.evaluate(() => performance.now());
  const phases = await page.evaluate(() => {
    const entries = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    // The latest end among the matching responses. Without a match, Math.max of nothing gives
    // -Infinity, which is printed as it is.
    const end_of = (part: string) =>
      Math.max(...entries.filter(({ name }) => name.includes(part)).map(e => e.responseEnd));
    return {
      'bundle loaded': end_of('.js'),
      'stored session read': (window as any).seen.store,
      'session answered': end_of('/user/context'),
      'routes answered': end_of('/user/menu'),
    };
  });
  for (const [phase, at] of Object.entries(phases)) print(`start: ${phase} after`, at);
  print('start: first screen drawn after', shown);
}

const server = await start_server({ dist: await build_app(process.env.DIST ?? 'dist') });
const browser = await chromium.launch({ executablePath: ensure_chromium(), args: ['--no-sandbox'] });
try {
  const page = await browser.newPage({ viewport: { width: 360, height: 740 } });
  // Must come before `goto`, since init scripts only run in pages loaded after they are added.
  await page.addInitScript(watch_page);
  await page.goto(server.url);
  await connect(page, server.url);
  await enter(page);
  await the_bell(page).waitFor();
  await open_route(page, 'Inspections', 'Samples');
  await page.getByText('Inspection 1').first().click();
  await page.getByLabel('Title', { exact: true }).waitFor();
  // The bare input lives in the same page, under the same listeners, so the difference between
  // both medians is the form's own share. Its fixed place on top keeps it out of the form's
  // layout.
  await page.evaluate(() => {
    const bare = document.createElement('input');
    bare.setAttribute('aria-label', 'bare input');
    bare.style.cssText = 'position:fixed;top:0;left:100px;z-index:9';
    document.body.append(bare);
  });
  // The result is dropped: this round only warms up the code, so that the first measured keys do
  // not pay for compiling it.
  await type_into(page, 'Title');
  const bare = await type_into(page, 'bare input');
  const field = await type_into(page, 'Title');
  print('key press to paint, bare input', median(bare.paints));
  print('key press to paint, form of 150 fields', median(field.paints));
  print('the form takes longer by (aim: below 16)', median(field.paints) - median(bare.paints));
  // 180 components drawn over 60 keys would print 3.
  print('components drawn for a key press', field.drawn / keys, '');
  // Comes last, because its reload discards the open form and the bare input.
  await print_start(page);
} finally {
  await browser.close();
  await server.close();
}
