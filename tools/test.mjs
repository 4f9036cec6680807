// `npm test`: runs every check of the project, as far as possible in parallel. Works on a fresh machine.
import { readFileSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { build_app, build_phone_app, compile_phone_app, ensure_packages, root, run } from './build.mjs';
import { ensure_chromium } from './chromium.mjs';

const started = Date.now();
ensure_packages();
const chromium = ensure_chromium();
/**
 * The process id in the name keeps the reports of two runs at the same time apart.
 */
const scratch = path.join(os.tmpdir(), `bworkspace-test-${process.pid}`);
const counts = { passed: 0, failed: 0 };
let broken = false;

/**
 * Never rejects for failed work: it prints the error, sets `broken` and returns false. So one
 * failed check doesn't cut short the `Promise.all` around it, and later steps still run. Text
 * returned by `work` is added to the ok line; an empty string or undefined adds nothing.
 */
async function step(name, work) {
  const from = Date.now();
  try {
    const said = await work();
    console.log(`ok      ${name}${said ? `: ${said}` : ''} (${((Date.now() - from) / 1000).toFixed(0)} s)`);
    return true;
  } catch (error) {
    broken = true;
    console.error(`FAILED  ${name}\n${error.message}\n`);
    return false;
  }
}

const bin = (...parts) => path.join(root, 'node_modules', ...parts);
const node = (file, ...args) => run(process.execPath, [file, ...args]);

async function vitest(name, ...args) {
  const report = path.join(scratch, `${name}.json`);
  let failure;
  try {
    await run(
      process.execPath,
      [
        bin('vitest', 'vitest.mjs'),
        'run',
        '--reporter=default',
        '--reporter=json',
        `--outputFile.json=${report}`,
        ...args,
      ],
      { env: { CHROMIUM: chromium, DIST: 'dist', NO_COLOR: '1' } },
    );
  } catch (error) {
    // Kept for later, because a run with failing tests still writes a report whose numbers should
    // count.
    failure = error;
  }
  let result;
  try {
    result = JSON.parse(readFileSync(report, 'utf8'));
  } catch {
    // Without a readable report, the error of the run itself tells more than the one from reading
    // the file.
    throw failure ?? new Error(`${name} left no report`);
  }
  // Added before the rethrow: with 40 passed and 2 failed, both numbers reach the totals and the
  // step still fails.
  counts.passed += result.numPassedTests;
  counts.failed += result.numFailedTests;
  if (failure) throw failure;
  if (!result.numPassedTests) throw new Error(`${name} ran no test`);
  return `${result.numPassedTests} tests`;
}

await Promise.all([
  step('format and lint', () => node(bin('@biomejs', 'biome', 'bin', 'biome'), 'ci', '--colors=off', '.')),
  step('import directions', () => node('tools/check-imports.mjs')),
  step('types', () => node(bin('typescript', 'bin', 'tsc'), '--noEmit')),
  step('browser build', () => build_app('dist').then(() => '')),
]);
// Waits for the group above, since the browser build fills `dist`, which the tests get as DIST.
await step('unit tests', () => vitest('unit'));
// The browser journeys leave some processor time unused, which is enough for one bundle at a time.
await Promise.all([
  step('browser journeys', () => vitest('journeys', '--config', 'e2e/vitest.config.ts')),
  (async () => {
    const apps = [];
    // A bundle that fails is never pushed, so its compile step is left out.
    for (const system of ['android', 'ios'])
      await step(`${system} bundle`, async () => void apps.push(await build_phone_app(system)));
    await Promise.all([
      step('phone journeys', () => vitest('phones', '--config', 'phone/vitest.config.ts')),
      (async () => {
        for (const app of apps) await step(`compile ${path.basename(app)}`, () => compile_phone_app(app));
      })(),
    ]);
  })(),
]);

rmSync(scratch, { recursive: true, force: true });
console.log(`${((Date.now() - started) / 1000).toFixed(0)} s`);
console.log(`${counts.passed} passed, ${counts.failed} failed`);
// Follows `broken`, not the counts: a lint error alone gives 0 failed tests but exit code 1.
process.exitCode = broken ? 1 : 0;
