import { decoded } from '../../../core/expr/common/html-scanner';

/** The parts of a paragraph. */
export type Paragraph = readonly { text: string; bold: boolean }[];

const tag = /<(\/?)(p|div|br|b|strong)\s*\/?>/i;

/**
 * Reads HTML that consists only of paragraphs and bold text, so that it can be drawn as text. A frame would appear
 * later than the dialog around it, and move its buttons. Returns undefined for all other HTML.
 */
export function read_plain_html(html: string): Paragraph[] | undefined {
  // `split` also returns the two groups of the pattern, so each text is followed by the slash and the name of a tag.
  const parts = html.split(new RegExp(tag, 'gi'));
  const paragraphs: { text: string; bold: boolean }[][] = [[]];
  let bold = false;
  for (let place = 0; place < parts.length; place += 3) {
    let is_known = !parts[place]!.includes('<');
    const text = parts[place]!.replace(/[ \t\r\n]+/g, ' ').replace(/&[^;\s]*;?/g, entity => {
      const sign = decoded(entity);
      is_known &&= sign !== entity;
      return sign;
    });
    if (!is_known) return undefined;
    const paragraph = paragraphs.at(-1)!;
    if (text.trim() || (text && paragraph.length)) paragraph.push({ text, bold });
    const [closes, name = ''] = parts.slice(place + 1, place + 3);
    if (/^(b|strong)$/i.test(name)) bold = !closes;
    else if (paragraph.length) paragraphs.push([]);
  }
  return paragraphs.filter(paragraph => paragraph.length);
}
