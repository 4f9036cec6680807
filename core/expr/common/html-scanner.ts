import type { FoundTags, HtmlTag } from './html';

/** The next attribute of a tag, or its end. */
const attribute = /[\s/]*(?:(>)|([^\s/>][^\s/>=]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>][^\s>]*))?)?)/y;
const named: { [name: string]: string } = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: '\u00a0',
};

/** With the signs that its entities stand for. Those that are not known here stay. */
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
  /** Where it stands in the text. */
  from: number;
  to: number;
}

/**
 * The start tags of a text. Comments and the insides of scripts and styles hold none. However odd the text is, each
 * letter is read once or twice: what looks for a whole tag from each "<" on takes minutes for a text full of them.
 */
export function* start_tags(html: string): Generator<StartTag> {
  const opening = /<!--[\s\S]*?(?:-->|$)|<(script|style)\b[\s\S]*?(?:<\/\1\s*>|$)|<([a-z][^\s/>]*)/gi;
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    if (!found[2]) continue;
    const attributes = new Map<string, string>();
    attribute.lastIndex = opening.lastIndex;
    for (;;) {
      const part = attribute.exec(html);
      // The text ends within the tag, which is none then.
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

/** A text that may bring its own html, head and body elements, as the three parts of a page. */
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

/** For hosts without a document: finds the start tags of one name and gives back the page text around them. */
export function scan_html(html: string, tag: string): FoundTags {
  const name = tag.toLowerCase();
  const tags: HtmlTag[] = [];
  const pieces: (string | HtmlTag)[] = [];
  const [head, body] = page_parts(html);
  let at = 0;
  for (const found of start_tags(body)) {
    // Only void elements may lose their closing slash.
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
