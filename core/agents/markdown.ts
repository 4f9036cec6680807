import { Lexer, type Token, Tokenizer, type TokensList } from 'marked';

/** Deeper quotes, lists and emphases stay text: nobody can read them, and thousands of them would end the parser. */
const deepest = 10;

/** Rows are filled up to the width of the table: a page of bars would make millions of cells. */
const most_cells = 2000;

/**
 * An emphasis that nobody closes is looked for up to the end of its paragraph: thousands of them would hold the app for
 * seconds. After so many letters in vain the rest of a text keeps its stars.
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
    // Most letters begin none, and most underscores stand within a name.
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

/** So many characters of a message show at once: drawing megabytes would hold everything up. */
export const shown_at_once = 10_000;

/** The beginning of a text, up to the end of a line or a word where one is near. */
export function beginning_of(text: string, length: number): string {
  if (text.length <= length) return text;
  const part = text.slice(0, length);
  const end = ['\n', ' '].map(sign => part.lastIndexOf(sign)).find(place => place > length - 500);
  return part.slice(0, end).replace(/[\ud800-\udbff]$/, '');
}
