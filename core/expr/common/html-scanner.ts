import type { FoundTags, HtmlTag } from './html';

const attribute = /([^\s"'<>/=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>][^\s>]*)))?/g;
const named: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: '\u00a0' };

function decoded(text: string): string {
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
  private readonly attributes = new Map<string, string>();

  constructor(
    private readonly name: string,
    text: string,
  ) {
    for (const [, key, double, single, bare] of text.matchAll(attribute)) {
      const lower = key.toLowerCase();
      if (!this.attributes.has(lower)) this.attributes.set(lower, decoded(double ?? single ?? bare ?? ''));
    }
  }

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

/** A text that may bring its own html, head and body elements, as the three parts of a page. */
function page_parts(html: string): [head: string, body: string] {
  const text = html.replace(/^\s*<!doctype[^>]*>/i, '').replace(/<\/?html(?:\s[^>]*)?>/gi, '');
  const head = /<head(?:\s[^>]*)?>([\s\S]*?)<\/head\s*>/i.exec(text);
  const rest = head ? text.replace(head[0], () => '') : text;
  return [head?.[1] ?? '', rest.replace(/<\/?body(?:\s[^>]*)?>/gi, '')];
}

/**
 * For hosts without a document: finds the start tags of one name and gives back the page text around them.
 * Comments and the insides of scripts and styles hold no tags.
 */
export function scan_html(html: string, tag: string): FoundTags {
  const name = tag.toLowerCase();
  const tags: HtmlTag[] = [];
  const pieces: (string | HtmlTag)[] = [];
  const [head, body] = page_parts(html);
  const token =
    /<!--[\s\S]*?(?:-->|$)|<(script|style)\b[\s\S]*?(?:<\/\1\s*>|$)|<([a-z][^\s/>]*)((?:"[^"]*"|'[^']*'|[^"'>])*)>/gi;
  let from = 0;
  for (const found of body.matchAll(token)) {
    const found_name = found[2]?.toLowerCase();
    // Only void elements may lose their closing slash.
    if (!found_name || (found_name !== name && found[3].endsWith('/'))) continue;
    const element = new ScannedTag(found_name, found[3]);
    if (found_name === name) tags.push(element);
    pieces.push(body.slice(from, found.index), element);
    from = found.index + found[0].length;
  }
  pieces.push(body.slice(from));
  const html_tree = {
    get outerHTML() {
      return `<html><head>${head}</head><body>${pieces.join('')}</body></html>`;
    },
  };
  return { tags, html_tree };
}
