// The fixtures of journeys through the browser host.
import type { Page } from 'playwright-core';
import { start_server } from '../devserver/server.ts';
import { build_browser_host } from '../tools/build.mjs';
import { desktop, type Journey, journey } from './harness.ts';

let built: Promise<string> | undefined;
/** Test files run in parallel, so each process builds into its own folder. */
const build = () => (built ??= build_browser_host(`.cache/browser-journeys/${process.env.VITEST_POOL_ID}`));

/** A journey in the browser host, on a desktop screen. */
export const host_journey = journey.extend<Pick<Journey, 'server' | 'page'>>({
  // biome-ignore lint/correctness/noEmptyPattern: the test runner reads which fixtures this one needs.
  server: async ({}, use) => {
    const server = await start_server({ browser_dist: await build() });
    await use({ ...server, url: server.browser_url! });
    await server.close();
  },
  page: async ({ open }, use) => use(await open({ viewport: desktop, hasTouch: false })),
});

export async function sign_in(page: Page, email = 'ana@example.com') {
  await page.getByLabel(/^E-mail/).fill(email);
  await page.getByLabel(/^Password/).fill('demo');
  await page.keyboard.press('Enter');
  await the_bell(page).waitFor();
}
export const the_bell = (page: Page) => page.getByRole('button', { name: 'Notifications', exact: true });

/** Collects the requests to other servers, and answers them. */
export async function watch_outside(page: Page) {
  const asked: string[] = [];
  await page.context().route(/example\.com/, route => {
    asked.push(route.request().url());
    return route.fulfill({ body: 'A website', contentType: 'text/html' });
  });
  return asked;
}

/** Collects the polls for notifications that a tab sends. Only one tab of a browser may poll. */
export function polls_of(page: Page) {
  const polls: string[] = [];
  page.on('request', request => {
    if (request.url().includes('/notifications/unread-count')) polls.push(request.url());
  });
  return polls;
}
