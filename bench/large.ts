/**
 * Records of large companies in the browser build: how long an order of 800 lines freezes the page when a letter is
 * typed and when it is saved, and how long a record with 60 photos takes to reach the server over a slow line.
 */
import { chromium, type Page } from 'playwright-core';
import { start_server } from '../devserver/server.ts';
import type { World } from '../devserver/world.ts';
import { button, field, open_route, phone, sign_in } from '../e2e/steps.ts';
import { build_app } from '../tools/build.mjs';
import { ensure_chromium } from '../tools/chromium.mjs';
import { median, print } from './common/figures.ts';

const line_count = 800;
const photo_count = 60;
const photo_bytes = 600_000;
/** 10 Mbit/s, in bytes. */
const slow_line = 10_000_000 / 8;

/** Makes an order of the seeded ones large. */
function add_lines({ db }: World, sale: number) {
  const products = db.all('product').filter(({ company }) => company === 1);
  const missing = line_count - db.all('sale.line').filter(line => line.sale === sale).length;
  for (let at = 0; at < missing; at++) {
    const { id, price } = products[at % products.length]!;
    db.insert('sale.line', { sale, product: id, quantity: 1 + (at % 9), price, discount: 0, note: '' });
  }
}

/** Adds large photos: a tiny picture followed by zeros, which browsers ignore. */
function add_photos({ db }: World, sale: number) {
  const pixel =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const data = Buffer.concat([Buffer.from(pixel, 'base64'), Buffer.alloc(photo_bytes)]).toString('base64');
  const documents = Array.from({ length: photo_count }, (_, at) => {
    const filename = `Photo ${at + 1}.png`;
    return db.insert('attachment', { filename, type: 'image/png', data }).id;
  });
  Object.assign(db.get('sale', sale)!, { documents });
}

/** Runs in the page: records each freeze of more than 50 ms. */
function watch_freezes() {
  const freezes: number[] = ((globalThis as any).freezes = []);
  new PerformanceObserver(list => {
    for (const { duration } of list.getEntries()) freezes.push(duration);
  }).observe({ type: 'longtask' });
}

/** Does something, and returns the freezes that follow until the page is quiet. */
async function freezes_after(page: Page, act: () => Promise<unknown>): Promise<number[]> {
  await page.evaluate(() => void ((globalThis as any).freezes.length = 0));
  await act();
  const read = () => page.evaluate(() => [...(globalThis as any).freezes] as number[]);
  for (let before = -1; ; ) {
    await page.waitForTimeout(2000);
    const now = await read();
    if (now.length === before) return now;
    before = now.length;
  }
}

const longest = (freezes: number[]) => Math.max(0, ...freezes);

async function open_sale(page: Page, number: string) {
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText(`${number} -`).click();
  await field(page, 'Comment').waitFor();
}

async function measure_order(page: Page) {
  await open_sale(page, 'S-0001');
  const lines = button(page, `Lines (${line_count})`);
  await freezes_after(page, () => lines.click());
  await field(page, 'Comment').focus();
  const letters: number[] = [];
  for (const letter of 'abcde')
    letters.push(longest(await freezes_after(page, () => page.keyboard.press(letter))));
  print(`a letter typed into an order of ${line_count} lines: longest freeze`, median(letters));

  await button(page, 'Open Coffee beans, dark roast 250 g').first().click();
  await field(page, 'Quantity').fill('30');
  await freezes_after(page, () => button(page, 'Save').last().click());
  // Looking for a button among thousands of elements would count as a freeze.
  const save = (await button(page, 'Save').first().elementHandle())!;
  const freezes = await freezes_after(page, () => save.click());
  print('saving it with a changed line: longest freeze', longest(freezes));
  print(
    'saving it with a changed line: all freezes',
    freezes.reduce((sum, each) => sum + each, 0),
  );
}

async function measure_photos(page: Page) {
  const session = await page.context().newCDPSession(page);
  const line = { offline: false, latency: 40, downloadThroughput: slow_line, uploadThroughput: slow_line };
  await session.send('Network.emulateNetworkConditions', line);
  await open_sale(page, 'S-0002');
  await field(page, 'Comment').press('a');
  const pressed = performance.now();
  await button(page, 'Save').first().click();
  while (!server.world.requests.some(({ path }) => path.endsWith('/data/save')))
    await page.waitForTimeout(20);
  print(
    `"Save" on a record with ${photo_count} photos, 10 Mbit/s: at the server`,
    performance.now() - pressed,
  );
}

const server = await start_server({ dist: await build_app(process.env.DIST ?? 'dist') });
const browser = await chromium.launch({ executablePath: ensure_chromium(), args: ['--no-sandbox'] });
try {
  add_lines(server.world, 1);
  add_photos(server.world, 2);
  for (const measure of [measure_order, measure_photos]) {
    const context = await browser.newContext({ viewport: phone, hasTouch: true, locale: 'en-GB' });
    const page = await context.newPage();
    await page.addInitScript(watch_freezes);
    await page.goto(server.url);
    await sign_in(page, server.url);
    server.world.requests.length = 0;
    await measure(page);
    await context.close();
  }
} finally {
  await browser.close();
  await server.close();
}
