/**
 * 5,000 records of 12 fields in the browser build: how long after the server's answer the first rows are there,
 * how smoothly they scroll, and what they keep in memory; beside the same rows in a bare FlatList in the same page.
 */
import path from 'node:path';
import { build } from 'esbuild';
import { type CDPSession, chromium, type Page } from 'playwright-core';
import { startServer } from '../devserver/server.ts';
import { connect, enter, open_route, phone, the_bell } from '../e2e/steps.ts';
import { build_app, root } from '../tools/build.mjs';
import { ensure_chromium } from '../tools/chromium.mjs';

const first_row = 'M-00001';
const runs = 7;

/** Runs in the page: when the first row has been painted, in the page's own time. */
function watch_for(text: string) {
  const page = globalThis as any;
  page.painted = new Promise<number>(done => {
    const observer = new MutationObserver(() => {
      if (!document.body.textContent?.includes(text)) return;
      observer.disconnect();
      requestAnimationFrame(() => setTimeout(() => done(performance.now())));
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
}

/** Runs in the page: flings the tallest scroller and counts the frames that came late or blank. */
async function fling(seconds: number) {
  const scrollers = [...document.querySelectorAll('*')].filter(
    each => each.clientHeight > 300 && each.scrollHeight > 2 * each.clientHeight,
  );
  const list = scrollers.sort((one, other) => other.scrollHeight - one.scrollHeight)[0]!;
  const box = list.getBoundingClientRect();
  const frame = () => new Promise<number>(requestAnimationFrame);
  const start = await frame();
  let [former, frames, dropped, blank, worst] = [start, 0, 0, 0, 0];
  while (former - start < seconds * 1000) {
    // A strong fling: 3,000 pixels in a second.
    list.scrollTop = ((former - start) / 1000) * 3000;
    const now = await frame();
    frames++;
    dropped += Math.max(0, Math.round((now - former) / (1000 / 60)) - 1);
    worst = Math.max(worst, now - former);
    const seen = document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2);
    if (!seen?.textContent || seen.clientHeight > 1000) blank++;
    former = now;
  }
  return { frames, dropped, blank, worst };
}

const middle = (numbers: number[]) => numbers.sort((one, other) => one - other)[numbers.length >> 1]!;
const print = (what: string, value: number, unit: string) =>
  console.log(`${what.padEnd(52)} ${value.toFixed(value < 10 ? 1 : 0).padStart(7)} ${unit}`);

async function megabytes(session: CDPSession) {
  await session.send('HeapProfiler.collectGarbage');
  return (await session.send('Runtime.getHeapUsage')).usedSize / 2 ** 20;
}

async function bare_list(): Promise<string> {
  const built = await build({
    entryPoints: [path.join(root, 'bench', 'list', 'bare.tsx')],
    bundle: true,
    minify: true,
    write: false,
    format: 'iife',
    jsx: 'automatic',
    alias: { 'react-native': 'react-native-web' },
    define: { 'process.env.NODE_ENV': '"production"', __DEV__: 'false', global: 'globalThis' },
  });
  return built.outputFiles[0]!.text;
}

async function app_list(page: Page, url: string) {
  await page.goto(url);
  await connect(page, url);
  await enter(page);
  await the_bell(page).waitFor();
  await page.evaluate(watch_for, first_row);
  const asked = page.waitForRequest(
    request =>
      request.url().includes('/data/get') &&
      request.url().includes('view_id=50') &&
      !request.url().includes('count'),
  );
  await open_route(page, 'Stock movements', 'Warehouse');
  const request = await asked;
  const painted: number = await page.evaluate(() => (globalThis as any).painted);
  const answered = await page.evaluate(
    address => performance.getEntriesByName(address).at(-1)!.toJSON().responseEnd as number,
    request.url(),
  );
  return { took: painted - answered, request };
}

const dist = await build_app(process.env.DIST ?? 'dist');
const server = await startServer({ dist });
const browser = await chromium.launch({ executablePath: ensure_chromium(), args: ['--no-sandbox'] });
try {
  const bundle = await bare_list();
  const times = { app: [] as number[], bare: [] as number[] };
  for (let run = 0; run < runs; run++) {
    const context = await browser.newContext({ viewport: phone, hasTouch: true, locale: 'en-GB' });
    const page = await context.newPage();
    const session = await context.newCDPSession(page);
    const { took, request } = await app_list(page, server.url);
    times.app.push(took);
    const last = run === runs - 1;
    if (last) {
      const app = await page.evaluate(fling, 5);
      print('list: frames dropped in a fling of 5 s', app.dropped, `of ${app.frames + app.dropped}`);
      print('list: longest frame', app.worst, 'ms');
      print('list: frames without a row in the middle', app.blank, '');
      print('list: memory of the whole app', await megabytes(session), 'MB');
    }

    const answer = await (await fetch(request.url(), { headers: await request.allHeaders() })).text();
    const fields = 'reference date time product quantity direction shelf employee cost weight checked remark'
      .split(' ')
      .map(name => ({ name, description: name }));
    await page.evaluate(() => {
      document.body.innerHTML =
        '<div id="bare" style="display:flex;flex-direction:column;height:100vh"></div>';
    });
    await page.addScriptTag({ content: bundle });
    await page.evaluate(watch_for, first_row);
    const bare = await page.evaluate(
      async ([text, columns]) => {
        const start = performance.now();
        (globalThis as any).show_bare_list(document.getElementById('bare'), text, columns, 3);
        return (await (globalThis as any).painted) - start;
      },
      [answer, fields] as const,
    );
    times.bare.push(bare);
    if (last) {
      const plain = await page.evaluate(fling, 5);
      print(
        'bare FlatList: frames dropped in the same fling',
        plain.dropped,
        `of ${plain.frames + plain.dropped}`,
      );
    }
    await context.close();
  }
  const [app, bare] = [middle(times.app), middle(times.bare)];
  print("list: from the server's answer to the first rows", app, 'ms (aim: below 100)');
  print('bare FlatList: the same', bare, 'ms');
  print('list / bare FlatList (aim: below 2)', app / bare, '×');
} finally {
  await browser.close();
  await server.close();
}
