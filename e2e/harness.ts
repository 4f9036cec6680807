// The fixtures of all journeys: a browser at phone size, and a server of its own that serves the app.
import { existsSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import { type Browser, type BrowserContextOptions, chromium, type Locator, type Page } from 'playwright-core';
import { test as base, expect } from 'vitest';
import { type DevServer, start_server } from '../devserver/server.ts';
import { find_chromium } from '../tools/chromium.mjs';
import { phone } from './steps.ts';

export { expect } from 'vitest';
export * from './steps.ts';

const dist = path.resolve(process.env.DIST ?? 'dist');
/** High enough for a busy machine. */
const step_timeout = 60_000;

let browser: Promise<Browser> | undefined;

/** Starts one browser for each test file. It ends with the file's process. */
function the_browser() {
  const executablePath = find_chromium();
  if (!executablePath)
    throw new Error('The journeys need Chromium: install it, or set CHROMIUM to its path.');
  if (!existsSync(path.join(dist, 'index.html'))) throw new Error(`The app is not built in ${dist}`);
  browser ??= chromium.launch({
    executablePath,
    // The browser's camera shows a test picture, and needs no permission.
    args: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
  });
  return browser;
}

/** Two frames with the work between them. */
const two_frames = () =>
  new Promise<void>(done => {
    const frame = (next: () => void) => requestAnimationFrame(() => setTimeout(next));
    frame(() => frame(done));
  });

let presses_wait = false;

/**
 * Makes each press of a journey wait until its result is drawn. The app shows a press that is shorter than a frame
 * before it begins its work. The next step would come sooner than any finger, and find the screen as it was.
 */
function let_presses_wait(page: Page) {
  if (presses_wait) return;
  presses_wait = true;
  const all_locators: Locator = Object.getPrototypeOf(page.locator('html'));
  for (const name of ['click', 'tap', 'press'] as const) {
    const press = all_locators[name] as (...args: unknown[]) => Promise<void>;
    all_locators[name] = async function (this: Locator, ...args: unknown[]) {
      await press.apply(this, args);
      // A press can close the page, or leave it.
      await this.page()
        .evaluate(two_frames)
        .catch(() => undefined);
    };
  }
}

/**
 * Runs in the page. Journeys click sooner than any hand, and the app ignores clicks on what has only just moved there.
 * Without the sign of a mouse, their clicks count like the presses of a screen reader.
 */
function click_without_mouse() {
  const hide_mouse = (event: MouseEvent) => {
    if ((event as PointerEvent).pointerType === 'mouse')
      Object.defineProperty(event, 'pointerType', { value: '' });
  };
  addEventListener('click', hide_mouse, true);
}

export interface Journey {
  /** The date for the server and all browsers, whose clocks stand still in UTC. Default: the real time. */
  today?: string;
  /** The journey's own server with the sample data. Failures: `server.world.faults.add(...)`. */
  server: DevServer;
  page: Page;
  /** Opens another browser profile on the same server, as another person or device. */
  open(options?: BrowserContextOptions): Promise<Page>;
}

export const journey = base.extend<Journey>({
  today: undefined,
  server: async ({ today }, use) => {
    const server = await start_server({ dist, today });
    // Steps in the background end when the journey calls `settle`.
    server.world.workflows.pace = { check: 1e9, reserve: 1e9 };
    await use(server);
    await server.close();
  },
  open: async ({ server, task, today }, use) => {
    const pages: Page[] = [];
    const faults: Error[] = [];
    await use(async options => {
      const context = await (await the_browser()).newContext({
        viewport: phone,
        hasTouch: true,
        locale: 'en-GB',
        timezoneId: today && 'UTC',
        ...options,
      });
      context.setDefaultTimeout(step_timeout);
      await context.addInitScript(click_without_mouse);
      if (today) await context.clock.setFixedTime(new Date(`${today}T12:00Z`));
      const page = await context.newPage();
      let_presses_wait(page);
      page.on('pageerror', error => faults.push(error));
      pages.push(page);
      await page.goto(server.url);
      return page;
    });
    const failed = task.result?.state === 'fail';
    for (const [i, page] of pages.entries()) {
      if (failed) {
        const folder = path.resolve('.cache', 'failed-journeys');
        mkdirSync(folder, { recursive: true });
        const name = `${task.name.replace(/\W+/g, '-')}${i || ''}.png`;
        await page.screenshot({ path: path.join(folder, name) }).catch(() => undefined);
      }
      // Closing the page would fail while a route handler of the test still runs.
      if (!page.isClosed()) await page.unrouteAll({ behavior: 'ignoreErrors' });
      await page.context().close();
    }
    expect(faults, 'uncaught errors in the page').toEqual([]);
  },
  page: async ({ open }, use) => use(await open()),
});

/**
 * For journeys through calendars: June 2026 begins on a Monday, and can't end during the test. The browser's
 * clock stands still, so the app can't recognise double presses.
 */
export const june_journey = journey.extend({ today: '2026-06-10' });
