import type { FoundTags, HtmlTag } from './html';

/** Matches the next attribute of a tag, or the tag's closing bracket. */
const attribute = /[\s/]*(?:(>)|([^\s/>][^\s/>=]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>][^\s>]*))?)?)/y;
const named: { [name: string]: string } = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: '\u00a0',
};

/** Replaces HTML entities by their characters. Unknown entities stay as they are. */
export function decoded(text: string): string {
  return text.replace(
    /&(?:#x([\da-f]{1,6})|#(\d{1,7})|(amp|lt|gt|quot|apos|nbsp));/gi,
    (span, hex, decimal, name) => {
      if (name) return named[name.toLowerCase()];
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : span;
    },
  );
}
export const escape_text = (text: string) =>
  text
    .replace(/&/g, '&amp;')
    .replace(/\u00a0/g, '&nbsp;')
    .replace(/"/g, '&quot;')
    .replace(/</g, '&lt;')
    .replace(/>/g, '&gt;');

class ScannedTag implements HtmlTag {
  constructor(
    private readonly name: string,
    private readonly attributes: Map<string, string>,
  ) {}

  get id() {
    return this.attributes.get('id') ?? '';
  }
  getAttribute(name: string) {
    return this.attributes.get(name) ?? null;
  }
  setAttribute(name: string, value: string) {
    this.attributes.set(name, value);
  }
  toString() {
    return `<${this.name}${[...this.attributes].map(([key, value]) => ` ${key}="${escape_text(value)}"`).join('')}>`;
  }
}

interface StartTag {
  name: string;
  attributes: Map<string, string>;
  /** Start and end position in the text. */
  from: number;
  to: number;
}

/**
 * Yields the start tags of a text, except those inside comments, scripts and styles. It reads each letter once or
 * twice, also in malformed text: a search for a complete tag from each "<" takes minutes on a text full of them.
 */
export function* start_tags(html: string): Generator<StartTag> {
  const opening = /<!--[\s\S]*?(?:-->|$)|<(script|style)\b[\s\S]*?(?:<\/\1\s*>|$)|<([a-z][^\s/>]*)/gi;
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    if (!found[2]) continue;
    const attributes = new Map<string, string>();
    attribute.lastIndex = opening.lastIndex;
    for (;;) {
      const part = attribute.exec(html);
      // The text ends inside this tag, so the tag doesn't count.
      if (!part) return;
      const [, end, key, double, single, bare] = part;
      if (end) break;
      const name = key.toLowerCase();
      if (!attributes.has(name)) attributes.set(name, decoded(double ?? single ?? bare ?? ''));
    }
    opening.lastIndex = attribute.lastIndex;
    yield { name: found[2].toLowerCase(), attributes, from: found.index, to: opening.lastIndex };
  }
}

/** Splits a text, which may bring its own html, head and body elements, into the contents of head and body. */
function page_parts(html: string): [head: string, body: string] {
  const text = html.replace(/^\s*<!doctype[^>]*>/i, '').replace(/<\/?html(?:\s[^<>]*)?>/gi, '');
  const without_body = (rest: string) => rest.replace(/<\/?body(?:\s[^<>]*)?>/gi, '');
  const start = /<head(?:\s[^<>]*)?>/i.exec(text);
  const after = start ? text.slice(start.index + start[0].length) : '';
  const end = /<\/head\s*>/i.exec(after);
  if (!start || !end) return ['', without_body(text)];
  const rest = text.slice(0, start.index) + after.slice(end.index + end[0].length);
  return [after.slice(0, end.index), without_body(rest)];
}

/** Finds the start tags of one name without a DOM. `html_tree` gives back the whole page with the changed tags. */
export function scan_html(html: string, tag: string): FoundTags {
  const name = tag.toLowerCase();
  const tags: HtmlTag[] = [];
  const pieces: (string | HtmlTag)[] = [];
  const [head, body] = page_parts(html);
  let at = 0;
  for (const found of start_tags(body)) {
    // Copy other self-closing tags as they are, because `ScannedTag` writes no closing slash.
    if (found.name !== name && body[found.to - 2] === '/') continue;
    const element = new ScannedTag(found.name, found.attributes);
    if (found.name === name) tags.push(element);
    pieces.push(body.slice(at, found.from), element);
    at = found.to;
  }
  pieces.push(body.slice(at));
  const html_tree = {
    get outerHTML() {
      return `<html><head>${head}</head><body>${pieces.join('')}</body></html>`;
    },
  };
  return { tags, html_tree };
}
