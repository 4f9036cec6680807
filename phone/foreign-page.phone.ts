// Pages with HTML from outside. Their web views have a stand-in that shows nothing, so the test plays the page's part.
import { expect, journey, sign_in } from './harness.ts';
import type { NativeView } from './native/views.ts';
import type { Phone } from './phone.ts';

const page_of = (phone: Phone) => phone.until(() => phone.find(({ name }) => name === 'RNCWebView'), 'page');

/** What the page of a web view reports to the app. */
function report(phone: Phone, page: NativeView, message: object) {
  const { html } = page.props.newSource as { html: string };
  const key = /m\.key='(\w+)'/.exec(html)![1];
  phone.send(page, 'topMessage', { data: JSON.stringify({ ...message, key }) });
}

journey('a long page in a tile scrolls, and keeps the cookies of the app', async ({ phone, server }) => {
  await sign_in({ phone, server });
  const page = () => page_of(phone);
  // Android deletes all cookies of the app for an incognito page.
  if (phone.system === 'android') expect((await page()).props.incognito).toBe(false);
  report(phone, await page(), { height: 100 });
  expect((await page()).props.nestedScrollEnabled).toBe(false);
  report(phone, await page(), { height: 2000 });
  await expect.poll(async () => (await page()).props.nestedScrollEnabled).toBe(true);
});

journey('a page that the system ended in the background is loaded again', async ({ phone, server }) => {
  await sign_in({ phone, server });
  const page = () => page_of(phone);
  const ended = await page();
  phone.send(ended, phone.system === 'ios' ? 'topContentProcessDidTerminate' : 'topRenderProcessGone');
  await expect.poll(async () => (await page()).tag).not.toBe(ended.tag);
});
