/*
 * Shows the app texts and chat messages that could disturb it, and checks that links open only on
 * a press, that typed text survives and that one bad message leaves the others readable. Most
 * tests change the stored specimen before they sign in, so that the app reads the prepared text
 * from the server. In the tests about links, routes of the browser context answer for the outside
 * websites and have to be set before the text is shown. Things that must not happen can't be
 * awaited, so those tests pause for a moment and then look at what was asked for or is still
 * there.
 */
import { users } from '../devserver/data/users.ts';
import { html_document } from '../src/host/html-document.ts';
import { editor_page } from '../src/host/html-editor-page.ts';
import { button, expect, field, journey, open_specimen, sign_in } from './harness.ts';

/**
 * Besides one plain link, the text holds several ways to open a website unasked: a refresh,
 * scripts that post a message or click, a failing image, links within open and closed shadow
 * roots, and drawn links whose address is set by an animation. Nearly every way has a host name of
 * its own, so an unwanted request tells where it came from.
 */
const page_text = `<p id="own">Our prices</p>
  <a href="https://example.com/prices">Price list</a> <a id="place" href="#own">Above</a>
  <meta http-equiv="refresh" content="0;url=https://refresh.example.com/">
  <script>parent.postMessage('{"link":"https://script.example.com/"}', '*')</script>
  <img src="x:" onerror="parent.postMessage('{&quot;link&quot;:&quot;https://image.example.com/&quot;}', '*')">
  <script>document.querySelector('a').click()</script>
  <div id="open" style="height:20px"><template shadowrootmode="open"><a href="https://open.example.com/" style="display:block">Open</a></template></div>
  <div id="closed" style="height:20px"><template shadowrootmode="closed"><a href="https://closed.example.com/" style="display:block">Closed</a></template></div>
  <svg height="20"><a><animate attributeName="href" values="https://svg.example.com/" /><text y="15">Drawn link</text></a></svg>
  <svg height="20" display="none"><a id="drawn" href="https://copy.example.com/"><rect width="200" height="20" /></a></svg>
  <svg id="copy" width="200" height="20"><use><animate attributeName="href" values="#drawn" /></use></svg>`;

journey('a formatted text opens a website only when the user presses its link', async ({ page, server }) => {
  // Changed before the sign-in, so that the form reads this text from the start.
  Object.assign(server.world.db.get('specimen', 1)!, { page: page_text });
  const asked: string[] = [];
  // Every request to such a website is written down and answered here. The list thus shows both
  // forbidden requests and the one wanted at the end.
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
  // The first is a link within the text, the others are links in shadow roots and drawings. The
  // forced click skips the checks that would otherwise refuse covered or odd targets.
  for (const trap of ['#place', '#open', '#closed', 'svg text', '#copy'])
    await frame.contentFrame().locator(trap).click({ force: true });
  await page.waitForTimeout(500);
  // Neither a request nor a second tab came from the traps or from the text itself.
  expect([asked, page.context().pages().length]).toEqual([[], 1]);
  // The wait must begin before the click, as the new tab could open before anybody listens.
  const opened = page.context().waitForEvent('page');
  await link.click();
  await (await opened).waitForURL('https://example.com/prices');
  expect(asked).toEqual(['https://example.com/prices']);
});

/**
 * The link fills the whole inner frame and aims at the topmost page, so a press anywhere in it
 * would try to replace everything. The words between the tags are only for browsers without
 * frames, but they belong to the stored text and must survive an edit.
 */
const nested_frame = `<iframe srcdoc="<a target=_top href=https://example.com/ style=position:fixed;inset:0>Offer</a>">Old &amp; <b>new</b></iframe>`;

// On phones, such a page has no frame around it, so its links could replace it by a false sign-in form.
journey.for([
  ['shown', html_document(`<p>Prices</p>${nested_frame}`, undefined, 'key')],
  [
    'edited',
    editor_page(
      {
        html: `<p>Prices</p>${nested_frame}`,
        label: 'Text',
        accent: 'blue',
        translate: text => text,
        onChange() {},
        onLeave() {},
      },
      'key',
    ),
  ],
])('a frame within a text that is %s leads nowhere', async ([kind, html], { open }) => {
  const context = (await open()).context();
  const asked: string[] = [];
  await context.route(/example\.com/, route => {
    asked.push(route.request().url());
    return route.fulfill({ body: 'A false sign-in form', contentType: 'text/html' });
  });
  const page = await context.newPage();
  await page.evaluate(() => {
    // A stand for the bridge to the native app, which collects what the page reports. It is set
    // before the content, so that it is there when the scripts of the page start.
    const said: string[] = [];
    Object.assign(window, { said, ReactNativeWebView: { postMessage: (text: string) => said.push(text) } });
  });
  await page.setContent(html);
  const text = page.getByText('Prices');
  const { x, y, height } = (await text.boundingBox())!;
  // Four presses at steps of 20 points hit the inner frame without knowing its exact place. With a
  // text at 16 that is 20 high, they land at 56, 76, 96 and 116.
  for (const below of [20, 40, 60, 80]) await page.mouse.click(x + 30, y + height + below);
  await page.waitForTimeout(500);
  expect([asked, page.url()]).toEqual([[], 'about:blank']);
  // Only the editor reports its text, so the rest is for that case.
  if (kind === 'shown') return;
  await text.click();
  await page.keyboard.type('Our ');
  const said = await page.evaluate(() => (window as unknown as { said: string[] }).said);
  // Newer browsers write these two signs of an attribute in their long form.
  const reported = JSON.parse(said.at(-1)!).html.replaceAll('&lt;', '<').replaceAll('&gt;', '>');
  // Typing in front of the frame must not change its source or the words within it.
  expect(reported).toContain(nested_frame);
});

journey('a formatted text stays in its frame, and the frame keeps its size', async ({ page, server }) => {
  // In a form, an input named "matches" hides the method of that name, which code that looks for
  // the pressed link may call. The block is as high as the frame plus 18 points of padding, so a
  // frame that simply follows its content would go from 200 to 218, then 236, and so on.
  const text = `<a href="https://example.com/"><form><input type="hidden" name="matches">Sign in</form></a>
    <div style="min-height:100vh;padding:9px">As high as the page</div>
    <img src="https://never.example.com/">`;
  Object.assign(server.world.db.get('specimen', 1)!, { page: text });
  await page
    .context()
    .route(/example\.com/, route => route.fulfill({ body: 'A website', contentType: 'text/html' }));
  // This picture gets no answer.
  await page.context().route(/never/, () => {});
  await sign_in(page, server.url);
  await open_specimen(page);
  const frame = page.getByTitle('Formatted text', { exact: true });
  await frame.scrollIntoViewIfNeeded();
  const link = frame.contentFrame().getByText('Sign in');
  await link.waitFor();
  // A frame that grows in small steps gets a second to show it.
  await page.waitForTimeout(1000);
  const { height } = (await frame.boundingBox())!;
  // The upper limit catches endless growth, and the lower one a frame that collapsed.
  expect([height > 100, height < 400]).toEqual([true, true]);

  const opened = page.context().waitForEvent('page');
  await link.click({ force: true });
  await (await opened).waitForURL('https://example.com/');
  // The website opened in a new tab, and the text is still in its frame.
  expect(await link.count()).toBe(1);
});

journey('a link in a text that is being edited does not replace the text', async ({ page, server }) => {
  // A link in a part that can't be edited is followed by browsers on a click, unlike one in the
  // editable text. The refresh tries the same without a click.
  const text = `Prices<meta http-equiv="refresh" content="0;url=https://other.example.com/">
      <p contenteditable="false"><a href="https://other.example.com/">List</a></p>`;
  Object.assign(server.world.db.get('specimen', 1)!, { page: text });
  // A website that did get into the frame would report a changed text and a link to the app, as
  // the editor itself might.
  await page.context().route(/example\.com/, route =>
    route.fulfill({
      body: `<script>parent.postMessage('{"html":"Stolen","link":"https://x.example.com/"}', '*')</script>`,
      contentType: 'text/html',
    }),
  );
  await sign_in(page, server.url);
  await open_specimen(page);
  await button(page, 'Edit: Formatted text').click();
  const editor = page.getByRole('dialog').locator('iframe').contentFrame();
  await editor.getByRole('link', { name: 'List' }).click();
  await page.waitForTimeout(500);
  // The editor still shows the old text in its textbox, so neither the refresh nor the click
  // replaced it.
  await editor.getByRole('textbox').getByText('Prices').waitFor();
});

journey("a text can be edited although its names clash with the editor's", async ({ page, server }) => {
  // The first rule would hide the page and the buttons of the editor. The second is harmless and
  // has to keep working.
  const style = '<style>html,body,nav,button{display:none !important}.red{color:rgb(200, 0, 0)}</style>';
  // An image with a name becomes a property of the document, so document.execCommand would be a
  // picture instead of a function. In the same way, the id of the paragraph below becomes a
  // property of the window.
  const names = ['execCommand', 'queryCommandState', 'addEventListener', 'getElementById', 'body'];
  const text = `${style}${names.map(name => `<img alt="" name="${name}">`).join('')}
      <p class="red" id="ReactNativeWebView" style="margin-top:80px">Prices</p>
      <div style="position:fixed;inset:0 0 auto;height:60px;background:gold">Over all</div>`;
  // Object.assign returns the stored record itself, so the checks at the end read what the save
  // has written.
  const specimen = Object.assign(server.world.db.get('specimen', 1)!, { page: text });
  await sign_in(page, server.url);
  await open_specimen(page);
  await button(page, 'Edit: Formatted text').click();
  const editor = page.getByRole('dialog', { name: 'Formatted text' });
  const frame = editor.frameLocator('iframe');
  const prices = frame.getByText('Prices');
  // Three clicks select the whole paragraph, so "Bold" and the typing after it apply to all of it.
  await prices.click({ clickCount: 3 });
  await frame.getByRole('button', { name: 'Bold' }).click();
  await expect
    .poll(() => frame.getByRole('button', { name: 'Bold' }).getAttribute('aria-pressed'))
    .toBe('true');
  expect(await prices.evaluate(element => getComputedStyle(element).color)).toBe('rgb(200, 0, 0)');
  await page.keyboard.type('New prices');
  await editor.getByRole('button', { name: 'OK', exact: true }).click();
  await button(page, 'Save').click();
  await expect.poll(() => specimen.page).toContain('<b>New prices</b>');
  // The text keeps its own styles in the store, even the rule that must not affect the editor.
  expect(specimen.page).toContain(style);
});

journey('a message that can’t be drawn spares the others and the typed text', async ({ page, server }) => {
  const { agents } = server.world;
  const session = agents.create(users[0]!, { agent_id: 1, title: 'Strange news' });
  // The entry is spread last, so it can replace the role and the type given here.
  const say = (entry: object) => agents.post(session, { role: 'assistant', content_type: 'md', ...entry });
  say({ id: 'first', content: 'Before' });
  // As a key of a plain object, this id would set the prototype instead of adding an entry.
  say({ id: '__proto__', content: 'Odd id' });
  // Five thousand quotes within each other can exhaust the stack of a parser or a renderer that
  // calls itself for each level.
  say({ id: 'quotes', content: `${'> '.repeat(5000)}deep` });
  // Each repetition has an outer and an inner item, which makes 300,000 items in one message.
  say({ id: 'long', content: `Long list\n${'- one\n  - two\n'.repeat(150_000)}` });
  say({
    id: 'question',
    content: 'Which?',
    content_type: 'hitl_question',
    options: 'none',
    questions: [null],
  });
  // The name is an object instead of a text, as is the summary of the next message.
  say({ id: 'file', content_type: 'attachment', attachment_id: 1, attachment_name: { a: 1 } });
  say({ id: 'link', content_type: 'view_link', summary: { a: 1 }, url: 'https://example.com/' });
  say({ id: 'last', content: 'After' });
  await sign_in(page, server.url);
  await button(page, 'Agent sessions').first().click();
  await page.getByText('Strange news').click();
  await page.getByText('After').waitFor();
  // Typed before the scrolling, so that a failure while older messages are drawn would lose it.
  await field(page, 'Message').fill('What I was typing');
  const messages = field(page, 'Messages');
  // The messages are looked for from the newest to the oldest. Each try scrolls up by 1500 points,
  // since older ones may be drawn only when they come near.
  for (const text of ['Which?', 'Show more', 'Long list', 'Before']) {
    await expect
      .poll(async () => {
        await messages.hover();
        await page.mouse.wheel(0, -1500);
        return page.getByText(text).count();
      })
      .toBeGreaterThan(0);
  }
  // At the first message, scrolling up moves nothing.
  await page.getByText('Before').scrollIntoViewIfNeeded();
  for (const _turn of [1, 2, 3]) {
    await page.mouse.wheel(0, -1500);
    await page.waitForTimeout(200);
  }
  // After three more turns of the wheel, the first message is still below the top edge of the
  // window.
  expect((await page.getByText('Before').boundingBox())!.y).toBeGreaterThan(0);
  expect(await field(page, 'Message').inputValue()).toBe('What I was typing');
});
