/**
 * Measures a list of 5,000 records with 12 fields in the browser build, against a bare FlatList with the same rows: the
 * time from the server's answer until the first rows are painted, how smoothly they scroll, and the memory they take.
 */
import path from 'node:path';
import { build } from 'esbuild';
import { type CDPSession, chromium, type Page, type Request } from 'playwright-core';
import { start_server } from '../devserver/server.ts';
import { connect, enter, open_route, phone, the_bell } from '../e2e/steps.ts';
import { build_app, root } from '../tools/build.mjs';
import { ensure_chromium } from '../tools/chromium.mjs';
import { median, print } from './common/figures.ts';

const first_row = 'M-00001';
const fields =
  'reference date time product quantity direction shelf employee cost weight checked remark'.split(' ');
const runs = 7;

/** Runs in the page: resolves `painted` with the page's time when the text appears below the element. */
function watch_for([text, selector]: readonly [string, string]) {
  const host = document.querySelector(selector)!;
  (globalThis as any).painted = new Promise<number>(done => {
    const observer = new MutationObserver(() => {
      if (!host.textContent?.includes(text)) return;
      observer.disconnect();
      requestAnimationFrame(() => setTimeout(() => done(performance.now())));
    });
    observer.observe(host, { childList: true, subtree: true });
  });
}

/** Milliseconds from the last byte of the answer until the rows were painted. */
async function time_since_answer(page: Page, address: string): Promise<number> {
  return page.evaluate(async url => {
    const painted = await (globalThis as any).painted;
    return painted - (performance.getEntriesByName(url).at(-1) as PerformanceResourceTiming).responseEnd;
  }, address);
}

/** Runs in the page: flings the tallest scroller and counts the frames that came late or blank. */
async function fling(seconds: number) {
  // The list draws the rows below the window a little later.
  await new Promise(done => setTimeout(done, 1000));
  const scrollers = [...document.querySelectorAll('*')].filter(
    each => each.clientHeight > 300 && each.scrollHeight > 2 * each.clientHeight,
  );
  const list = scrollers.sort((one, other) => other.scrollHeight - one.scrollHeight)[0]!;
  const box = list.getBoundingClientRect();
  const frame = () => new Promise<number>(requestAnimationFrame);
  // A gap between two cards must not count as a blank row.
  const row_at = (below: number) => {
    const seen = document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2 + below);
    return !!seen?.textContent && seen.clientHeight <= 1000;
  };
  const start = await frame();
  let [former, frames, dropped, blank, worst] = [start, 0, 0, 0, 0];
  while (former - start < seconds * 1000) {
    // A strong fling: 3,000 pixels in a second.
    list.scrollTop = ((former - start) / 1000) * 3000;
    const now = await frame();
    frames++;
    dropped += Math.max(0, Math.round((now - former) / (1000 / 60)) - 1);
    worst = Math.max(worst, now - former);
    if (!row_at(0) && !row_at(12)) blank++;
    former = now;
  }
  return { frames, dropped, blank, worst };
}

function print_fling(what: string, { frames, dropped, blank, worst }: Awaited<ReturnType<typeof fling>>) {
  print(`${what}: frames dropped in a fling of 5 s`, dropped, `of ${frames + dropped}`);
  print(`${what}: longest frame`, worst, 'ms');
  print(`${what}: frames without a row in the middle`, blank, '');
}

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

async function open_list(page: Page, url: string): Promise<Request> {
  await page.goto(url);
  await connect(page, url);
  await enter(page);
  await the_bell(page).waitFor();
  await page.evaluate(watch_for, [first_row, 'body'] as const);
  const asked = page.waitForRequest(request => /\/data\/get.*view_id=50(?!.*count=)/.test(request.url()));
  await open_route(page, 'Stock movements', 'Warehouse');
  return asked;
}

/** Hides the app, and shows the rows of the same request in a bare FlatList. */
async function open_bare_list(page: Page, request: Request, bundle: string) {
  await page.evaluate(() => {
    document.getElementById('root')!.style.display = 'none';
    const host = document.body.appendChild(document.createElement('div'));
    host.id = 'bare';
    host.style.cssText = 'display: flex; flex-direction: column; height: 100vh';
  });
  await page.addScriptTag({ content: bundle });
  await page.evaluate(watch_for, [first_row, '#bare'] as const);
  const { authorization = '' } = await request.allHeaders();
  const question = { address: request.url(), headers: { authorization }, fields, first_rows: 3 };
  await page.evaluate(asked => {
    (globalThis as any).show_bare_list(document.getElementById('bare'), asked);
  }, question);
}

const dist = await build_app(process.env.DIST ?? 'dist');
const server = await start_server({ dist });
const browser = await chromium.launch({ executablePath: ensure_chromium(), args: ['--no-sandbox'] });
try {
  const bundle = await bare_list();
  const times = { app: [] as number[], bare: [] as number[] };
  for (let run = 1; run <= runs; run++) {
    const context = await browser.newContext({ viewport: phone, hasTouch: true, locale: 'en-GB' });
    const page = await context.newPage();
    const request = await open_list(page, server.url);
    times.app.push(await time_since_answer(page, request.url()));
    if (run === runs) {
      print_fling('list', await page.evaluate(fling, 5));
      print('list: memory of the whole app', await megabytes(await context.newCDPSession(page)), 'MB');
    }
    await open_bare_list(page, request, bundle);
    times.bare.push(await time_since_answer(page, request.url()));
    if (run === runs) print_fling('bare FlatList', await page.evaluate(fling, 5));
    await context.close();
  }
  const [app, bare] = [median(times.app), median(times.bare)];
  print("list: from the server's answer to the first rows", app, 'ms (aim: below 100)');
  print('bare FlatList: the same', bare, 'ms');
  print('list / bare FlatList (aim: below 2)', app / bare, '×');
} finally {
  await browser.close();
  await server.close();
}
