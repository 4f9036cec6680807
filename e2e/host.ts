// Journeys through the core's own pages for a browser.
import type { Page } from 'playwright-core';
import { startServer } from '../devserver/server.ts';
import { build_browser_host } from '../tools/build.mjs';
import { desktop, type Journey, journey } from './harness.ts';

let built: Promise<string> | undefined;
/** Test files run side by side: each process builds into a folder of its own. */
const build = () => (built ??= build_browser_host(`.cache/browser-journeys/${process.env.VITEST_POOL_ID}`));

/** The core's own pages, at the size of a desk's screen. */
export const host_journey = journey.extend<Pick<Journey, 'server' | 'page'>>({
  // biome-ignore lint/correctness/noEmptyPattern: the test runner reads which fixtures this one needs.
  server: async ({}, use) => {
    const server = await startServer({ browser_dist: await build() });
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

/** What is asked of other servers. */
export async function watch_outside(page: Page) {
  const asked: string[] = [];
  await page.context().route(/example\.com/, route => {
    asked.push(route.request().url());
    return route.fulfill({ body: 'A website', contentType: 'text/html' });
  });
  return asked;
}

/** Only one tab asks the server; what it hears shows in all. */
export function polls_of(page: Page) {
  const polls: string[] = [];
  page.on('request', request => {
    if (request.url().includes('/notifications/unread-count')) polls.push(request.url());
  });
  return polls;
}
