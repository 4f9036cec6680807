import { Lexer, type Token, Tokenizer, type TokensList } from 'marked';

/**
 * Levels of nested quotes, lists and emphases that are parsed. Deeper ones stay plain text, as thousands of levels
 * would overflow the parser's stack.
 */
const deepest = 10;

/**
 * Tables with more cells stay plain text. The parser fills every row up to the width of the header, so one page of "|"
 * signs would give millions of cells.
 */
const most_cells = 2000;

/**
 * For each "*", the parser searches the rest of the paragraph for the closing one. Thousands of stars without a partner
 * would block the app for seconds. After this many letters were searched in vain, the remaining stars stay plain text.
 */
const most_searched = 200_000;

class BoundedTokenizer extends Tokenizer {
  private searched = 0;

  private search<T>(text: string, look: () => T | undefined): T | undefined {
    if (this.searched > most_searched) return undefined;
    const found = look();
    if (!found) this.searched += text.length;
    return found;
  }
  override emStrong(text: string, masked: string, before?: string) {
    // Only "*" and "_" begin an emphasis, and an underscore inside a word doesn't.
    if (!/^[*_]/.test(text) || (text[0] === '_' && /[^\W_]/.test(before ?? ''))) return undefined;
    return this.search(text, () => super.emStrong(text, masked, before));
  }
  override del(text: string, masked: string, before?: string) {
    if (!text.startsWith('~')) return undefined;
    return this.search(text, () => super.del(text, masked, before));
  }
  override table(text: string) {
    const [, , columns = '', rows = ''] = this.rules.block.table.exec(text) ?? [];
    const cells = columns.split('|').length * rows.split('\n').length;
    return cells > most_cells ? undefined : super.table(text);
  }
}

class BoundedLexer extends Lexer {
  private depth = 0;

  private within<T extends Token[]>(tokens: T, text: string, read: () => T): T {
    if (this.depth === deepest) {
      tokens.push({ type: 'text', raw: text, text });
      return tokens;
    }
    this.depth++;
    const found = read();
    this.depth--;
    return found;
  }
  override blockTokens(text: string, tokens: Token[] = [], clipped?: boolean) {
    return this.within(tokens, text, () => super.blockTokens(text, tokens, clipped)) as TokensList;
  }
  override inlineTokens(text: string, tokens: Token[] = []) {
    return this.within(tokens, text, () => super.inlineTokens(text, tokens));
  }
}

export const read_markdown = (text: string, breaks = false): Token[] =>
  new BoundedLexer({ breaks, gfm: true, tokenizer: new BoundedTokenizer() }).lex(text);

/** Characters of a message that show before the user asks for the rest: drawing megabytes would block the app. */
export const shown_at_once = 10_000;

/** The first `length` characters of a text, or a little less, to end with a whole line or word. */
export function beginning_of(text: string, length: number): string {
  if (text.length <= length) return text;
  const part = text.slice(0, length);
  const end = ['\n', ' '].map(sign => part.lastIndexOf(sign)).find(place => place > length - 500);
  return part.slice(0, end).replace(/[\ud800-\udbff]$/, '');
}
