/*
 * Checks how an HTML screen shows the server's page, adds its pictures and behaves when requests
 * fail or overlap. The tests open view 71 on a shared connection, and many plant the server's
 * answer in `server.world.faults` or replace the attachment handler's `get_by_id`. Opening the
 * view already starts a render in the background, so some tests wait for its content before they
 * start the next one.
 */
import { expect, test, vi } from 'vitest';
import { setImgPlaceholders } from '../expr/common/html';
import { connection, open_view, server, until, with_server } from '../screens/testing';
import { quiet } from '../testing';
import type { HTMLScreen } from './html';

with_server();

test('a page shows at once, and later with the pictures that could be read', async () => {
  // Only the first tag may get a picture: its real id follows a misleading `data-id`. The second
  // tag mentions an id only inside its alt text, and the third has an id whose picture can't be
  // read.
  const content = [
    `<img class="a" data-id="2" id='1' src="old.png">`,
    `<img alt="see id='2'" src="own.png">`,
    '<img id="999">',
  ].join('');
  server.world.faults.add({ path: '/view/render_html_content', status: 200, body: { content } });
  const page = await open_view<HTMLScreen>(connection, 71);
  await until(() => page.content === content);
  page.attachment_handler.get_by_id = async id => {
    if (id !== '1') throw new TypeError('fetch failed');
    return 'data:image/png;base64,AAAA';
  };
  await page.render_template();
  // The lookahead splits before each `<img` without removing it, so the three tags give three
  // pieces.
  const [first, ...others] = page.content.split(/(?=<img)/);
  expect(first).toMatch(
    /^<img src="data:image\/png;base64,[^"]+" class="a" data-id="2" id='1' src="old.png">$/,
  );
  expect(others).toEqual([`<img alt="see id='2'" src="own.png">`, '<img id="999">']);
  expect(page.processing).toBe(false);
});

test('a page that is read again keeps its pictures in the meantime', async () => {
  server.world.faults.add({ path: '/view/render_html_content', body: { content: '<img id="1">' } });
  const page = await open_view<HTMLScreen>(connection, 71);
  page.attachment_handler.get_by_id = async () => 'data:,';
  await page.render_template();
  // This promise never settles, which holds the page between the server's answer and its pictures.
  // The answer equals the former one, so the filled page must stay.
  page.attachment_handler.get_by_id = () => new Promise(() => {});
  page.catch_up();
  await quiet(server);
  expect(page.content).toBe('<img src="data:," id="1">');
  server.world.faults.clear();
  server.world.faults.add({ path: '/view/render_html_content', body: { content: 'The new day' } });
  page.catch_up();
  await until(() => page.content === 'The new day');
});

test('an empty page is no failure', async () => {
  const page = await open_view<HTMLScreen>(connection, 71);
  await until(() => page.content);
  // The empty text still counts as an answer and replaces the page, since `render_template` treats
  // only undefined as a failure.
  server.world.faults.add({ path: '/view/render_html_content', body: { content: null } });
  await page.render_template();
  expect([page.content, page.load_failed]).toEqual(['', false]);
});

test('broken HTML is read as quickly as any other', async () => {
  const page = await open_view<HTMLScreen>(connection, 71);
  const picture = vi.fn(async () => 'data:,');
  page.attachment_handler.get_by_id = picture;
  const many = 100_000;
  for (const odd of [
    '<img ',
    '<img a="',
    "<img id='1 ",
    '<a b= ',
    '<!-- ',
    '<script ',
    '<html ',
    '<head>',
    '< ',
  ]) {
    // '<img ' alone gives 500,000 characters here. A reader that searched to the end of the text
    // again from each '<' would need quadratic time.
    const html = odd.repeat(many);
    const began = process.cpuUsage();
    // Apart from '<head>', these pieces never close a tag, so no picture may be added and the
    // length must stay the same.
    expect(await page.render_mobile_images(html)).toHaveLength(html.length);
    setImgPlaceholders(html);
    // `cpuUsage` counts microseconds, so the limit is two seconds of the process's own time.
    // Waiting for other programs doesn't count.
    expect(process.cpuUsage(began).user, odd).toBeLessThan(2e6);
  }
  // A quote in the middle of a value is part of it.
  expect(await page.render_mobile_images(`<p class=it's>One</p><img id="1"><img id=2>`)).toBe(
    `<p class=it's>One</p><img src="data:," id="1"><img src="data:," id=2>`,
  );
});

test('a late older page does not replace the newest, and a shown page survives a failure', async () => {
  const page = await open_view<HTMLScreen>(connection, 71);
  await until(() => page.content);
  // Each request stays open until its entry here is called, so the test decides the order of the
  // answers. Both renders must send their request before they first pause, or `answers[1]` would
  // not exist yet.
  const answers: ((answer: unknown) => void)[] = [];
  const { dispatch } = connection;
  connection.dispatch = vi.fn(() => new Promise(done => answers.push(done))) as typeof dispatch;
  const [old, latest] = [page.render_template(), page.render_template()];
  answers[1]!({ content: 'new' });
  answers[0]!({ content: 'old' });
  await Promise.all([old, latest]);
  expect(page.content).toBe('new');
  const failed = page.render_template();
  // An answer that isn't a page counts as a failure, but 'new' is on the screen and stays.
  answers[2]!(false);
  await failed;
  expect([page.content, page.load_failed]).toEqual(['new', false]);
  // With the shown page emptied, the same kind of failure must now be reported.
  page.setViewTemplate('');
  const again = page.render_template();
  answers[3]!([]);
  await again;
  expect(page.load_failed).toBe(true);
  // The connection is shared with the other tests, so it gets its own method back.
  connection.dispatch = dispatch;
});

test('a page can come from a field of the first record', async () => {
  const html = { template_source: 'view_field', template_field: 'number' };
  const page = await open_view<HTMLScreen>(connection, 71, [], { html });
  expect(page.content).toBe(server.world.db.all('sale')[0]!.number);
});
