/*
 * Feeds raw outside values (links, file names, media types and messages of a frame) to the
 * functions that must tame them. Each case is one input and one expected result, with no shared
 * state, so a new case is just another row.
 */
import { expect, test } from 'vitest';
import { extension_of, extension_of_type, safe_file_name } from './file-names';
import { read_message } from './html-document';
import { may_open } from './safe-links';

// `may_open` removes characters up to the blank before it looks at the scheme: "
// java\nscript:alert(1)" becomes "javascript:alert(1)" and is refused. "/Sales?id==;3" has no
// scheme at all, so it fails the first pattern.
test.each([
  ['https://example.com/a?b=c', true],
  ['mailto:ana@example.com', true],
  ['/Sales?id==;3', false],
  ['javascript:alert(1)', false],
  [' java\nscript:alert(1)', false],
  ['DATA:text/html,<script>', false],
  ['vbscript:x', false],
  ['file:///etc/passwd', false],
  [undefined, false],
])('may %j open outside the app: %s', (url, allowed) => {
  expect(may_open(url)).toBe(allowed);
});

// The last row has 99 emoji of two UTF-16 units each. Sixty whole ones must remain, so a cut must
// not split a pair, and the final extension must survive the cut.
test.each([
  ['Invoice 7.pdf', 'Invoice 7.pdf'],
  ['../../etc/passwd', 'passwd'],
  ['C:\\temp\\..\\a.txt', 'a.txt'],
  ['..', 'Download'],
  ['', 'Download'],
  [`${'🚲'.repeat(99)}.v2.pdf`, `${'🚲'.repeat(60)}.pdf`],
])('a file that the server names %j is saved as %j', (given, name) => {
  expect(safe_file_name(given)).toBe(name);
});

test('an extension from outside keeps letters and digits only', () => {
  expect(extension_of('Offer.v2.pdf')).toBe('pdf');
  expect(extension_of('a./../../x')).toBe('x');
  expect(extension_of('README')).toBe('README');
});

test.each([
  ['application/pdf; charset=binary', 'pdf'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'xlsx'],
  ['application/vnd.oasis.opendocument.text', 'odt'],
  ['application/msword', 'doc'],
  ['text/plain;charset=utf-8', 'txt'],
])('a file of the type %s gets an extension that apps know: %s', (type, extension) => {
  expect(extension_of_type(type)).toBe(extension);
});

test('a frame can report only a height or a link, and only with its key', () => {
  const hear = (message: object) => read_message(JSON.stringify(message), 'k');
  expect(hear({ key: 'k', height: 120 })).toEqual({ height: 120 });
  expect(hear({ key: 'k', height: 1e99 })).toEqual({ height: 50_000 });
  expect(hear({ key: 'k', link: 'https://example.com', run: 'x' })).toEqual({ link: 'https://example.com' });
  expect(hear({ key: 'k', height: '100%' })).toBeUndefined();
  // Wrong or missing keys, JSON without an object, broken JSON and a message that isn't text must
  // all give undefined rather than throw.
  for (const noise of [
    '{"height":120}',
    '{"key":"x","link":"https://example.com"}',
    'null',
    '<',
    { key: 'k' },
  ])
    expect(read_message(noise, 'k')).toBeUndefined();
});
