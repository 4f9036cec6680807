import { expect, journey, open_specimen, sign_in } from './harness.ts';

const page_text = `<p id="own">Our prices</p>
  <a href="https://example.com/prices">Price list</a>
  <meta http-equiv="refresh" content="0;url=https://refresh.example.com/">
  <script>parent.postMessage('{"link":"https://script.example.com/"}', '*')</script>
  <img src="x:" onerror="parent.postMessage('{&quot;link&quot;:&quot;https://image.example.com/&quot;}', '*')">
  <script>document.querySelector('a').click()</script>`;

journey(
  'a text from outside opens a website only when a person presses its link',
  async ({ page, server }) => {
    Object.assign(server.world.db.get('specimen', 1)!, { page: page_text });
    const asked: string[] = [];
    await page.context().route(/example\.com/, route => {
      asked.push(route.request().url());
      return route.fulfill({ body: 'A website', contentType: 'text/html' });
    });
    await sign_in(page, server.url);
    await open_specimen(page);
    const frame = page.getByTitle('Formatted text', { exact: true });
    await frame.scrollIntoViewIfNeeded();
    const link = frame.contentFrame().getByRole('link', { name: 'Price list' });
    await link.waitFor();
    expect(asked).toEqual([]);
    const opened = page.context().waitForEvent('page');
    await link.click();
    await (await opened).waitForURL('https://example.com/prices');
    expect(asked).toEqual(['https://example.com/prices']);
  },
);
