/**
 * Measures a calendar month with 500 events against an empty month, in the browser build with a processor slowed down
 * four times: from the server's answer until the events are painted, and from a press until the next month is painted.
 */
import { chromium, type Page } from 'playwright-core';
import { start_server } from '../devserver/server.ts';
import { open_route, phone, sign_in } from '../e2e/steps.ts';
import { build_app } from '../tools/build.mjs';
import { ensure_chromium } from '../tools/chromium.mjs';
import { median, print } from './common/figures.ts';

const events = 500;
const rounds = 4;

/** The day of the month whose dots show that its events were painted. Not today, whose events are always listed. */
const marked_day = new Date().getDate() === 10 ? 11 : 10;

/** Runs in the page: presses a month button and follows the frames until the dots of its events are painted, if any. */
async function turn([label, marked_day, has_events]: readonly [string, number, boolean]) {
  const frame = () => new Promise<number>(requestAnimationFrame);
  const heading = () => document.querySelector('[aria-live="polite"]')!.textContent;
  const has_dots = () => {
    const day = document.querySelector(`[role="gridcell"][aria-label*=" ${marked_day}, "]`)!;
    return [...day.querySelectorAll<HTMLElement>('div')].some(({ offsetWidth }) => offsetWidth === 5);
  };
  const buttons = [...document.querySelectorAll<HTMLElement>(`[aria-label="${label}"]`)];
  const former_month = heading();
  const start = performance.now();
  buttons.find(button => button.offsetParent)!.click();
  let [former, worst, month] = [start, 0, 0];
  for (;;) {
    const now = await frame();
    worst = Math.max(worst, now - former);
    former = now;
    if (!month && heading() !== former_month) month = now - start;
    const answers = performance.getEntriesByType('resource').filter(({ name }) => name.includes('/data/get'));
    const answered = (answers.at(-1) as PerformanceResourceTiming).responseEnd;
    if (month && answered > start && has_dots() === has_events) {
      return { month, worst, events: now - answered };
    }
  }
}

type Figures = Awaited<ReturnType<typeof turn>>;

function fill(db: Awaited<ReturnType<typeof start_server>>['world']['db']) {
  for (const { id } of db.all('task')) db.remove('task', id);
  const now = new Date();
  for (const months of [0, 1]) {
    const month = new Date(Date.UTC(now.getFullYear(), now.getMonth() + months, 1)).toISOString().slice(0, 8);
    const days = new Date(now.getFullYear(), now.getMonth() + months + 1, 0).getDate();
    for (let index = 0; index < events; index++) {
      const day = String((index % days) + 1).padStart(2, '0');
      const hour = String(8 + (index % 10)).padStart(2, '0');
      const state = ['open', 'blocked', 'done'][index % 3];
      const [start, end] = [`${month}${day} ${hour}:00:00`, `${month}${day} ${hour}:45:00`];
      db.insert('task', { company: 1, title: `Event ${months}-${index}`, state, start, end });
    }
  }
}

async function open_calendar(page: Page, url: string) {
  await page.goto(url);
  await sign_in(page, url);
  const slow = await page.context().newCDPSession(page);
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  await open_route(page, 'Calendar', 'Work');
  await page.getByRole('heading', { name: /, \d{4}$/ }).waitFor();
  // The start page also lists events, and stays in the page, hidden.
  await page.getByText('Event 0-').filter({ visible: true }).first().waitFor();
}

const dist = await build_app(process.env.DIST ?? 'dist');
const server = await start_server({ dist });
const browser = await chromium.launch({ executablePath: ensure_chromium(), args: ['--no-sandbox'] });
try {
  fill(server.world.db);
  const context = await browser.newContext({
    viewport: phone,
    hasTouch: true,
    locale: 'en-GB',
    timezoneId: 'UTC',
  });
  const page = await context.newPage();
  await open_calendar(page, server.url);
  const full: Figures[] = [];
  const empty: Figures[] = [];
  const press = async (figures: Figures[], way: 'Next' | 'Previous') => {
    figures.push(await page.evaluate(turn, [`${way} month`, marked_day, figures === full] as const));
    await page.waitForTimeout(300);
  };
  for (let round = 0; round < rounds; round++) {
    await press(full, 'Next');
    await press(empty, 'Next');
    await press(full, 'Previous');
    await press(full, 'Previous');
  }
  const rows = [
    ['from a press to the next month', 'month'],
    ["from the server's answer to its events", 'events'],
    ['longest frame meanwhile', 'worst'],
  ] as const;
  for (const [what, figure] of rows) {
    print(`calendar, 500 events: ${what}`, median(full.map(each => each[figure])));
    print(`calendar, no events: ${what}`, median(empty.map(each => each[figure])));
  }
} finally {
  await browser.close();
  await server.close();
}
