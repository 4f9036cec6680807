/*
 * Checks which HTML can be drawn as text and how it is split into paragraphs; `undefined` stands
 * for HTML that is left to a frame.
 */
import { expect, test } from 'vitest';
import { escape_text } from '../../../core/expr/common/html-scanner';
import { read_plain_html } from './plain-html';

/**
 * Must come back unchanged: the escaped tag stays text, and the no-break space is not collapsed
 * like ordinary white space.
 */
const name = `Rossi & "Sons" <b>\u00a0it's`;

test.each([
  ['a text', 'Delete for good?', ['Delete for good?']],
  ['paragraphs', '<p>Delete\n  for good?</p>\n<p><b>S-1</b></p>', ['Delete for good?', '*S-1*']],
  [
    'bold words and a line break',
    '<P>Mark as <strong>urgent</strong>?<br/>Now</P>',
    ['Mark as *urgent*?', 'Now'],
  ],
  ['an escaped name', `<p><b>${escape_text(name)}</b></p>`, [`*${name}*`]],
  ['nothing', '', []],
  ['styles', '<p style="color:red">Delete?</p>', undefined],
  ['a list', 'Delete <ul><li>one</li></ul>', undefined],
  ['an unknown entity', '5 &euro;', undefined],
])('reads the HTML of a question as paragraphs, or leaves it to a frame: %s', (_case, html, shown) => {
  // Bold parts are put between asterisks, so one string shows both text and weight.
  const paragraphs = read_plain_html(html)?.map(parts =>
    parts.map(({ text, bold }) => (bold ? `*${text}*` : text)).join(''),
  );
  expect(paragraphs).toEqual(shown);
});
