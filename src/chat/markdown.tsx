/*
 * Turns Markdown into native views. The text first passes through LongText, so that only the shown
 * beginning is parsed; Blocks then reads it into tokens, and Drawing walks the token tree, with
 * one pair of methods for blocks and one for the text inside them. The styles come from a cache
 * with one sheet per set of design tokens. Showing more parses the longer beginning again from its
 * start.
 */
import type { Token, Tokens } from 'marked';
import { memo, type ReactNode, useMemo } from 'react';
import { StyleSheet, Text, type TextStyle, View } from 'react-native';
import { read_markdown } from '../../core/agents/markdown';
import { type Tokens as DesignTokens, ScrollView, useTokens } from '../ui';
import { PressableText } from '../ui/pressable';
import { LongText } from './long-text';
import { mono } from './parts';
import { useOpenLink } from './use-open-link';

/**
 * The keys must be lower case, because the name is lowered before the lookup. A name that isn't
 * listed stays in the text as it was written.
 */
const entities: { [name: string]: string } = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: '\u00a0',
};

/** Replaces HTML entities such as "&amp;". The Markdown parser leaves them to a browser. */
function plain(text: string): string {
  // One of the three groups is set for each match: "&#65;" fills decimal and "&#x41;" fills hex,
  // and both give code 65, the letter A. "&AMP;" fills name and gives "&".
  return text.replace(/&(?:#(\d{1,6})|#x([\da-f]{1,5})|(\w{2,5}));/gi, (all, decimal, hex, name) => {
    if (name) return entities[name.toLowerCase()] ?? all;
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
    // String.fromCodePoint throws above 0x10ffff. The digit limits of the pattern already stay
    // below that (999999 and 0xfffff), so the upper bound matters once they are widened. Code 0
    // leaves the entity as text.
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : all;
  });
}

function style_sheet({ colors, typography, spacing, radii }: DesignTokens) {
  return StyleSheet.create({
    body: { ...typography.body, color: colors.text.primary },
    h1: { ...typography.heading, color: colors.text.primary },
    h2: { ...typography.title, color: colors.text.primary },
    h3: { ...typography.titleSmall, color: colors.text.primary },
    h4: { ...typography.label, color: colors.text.primary },
    strong: { fontWeight: '700' },
    em: { fontStyle: 'italic' },
    del: { textDecorationLine: 'line-through' },
    link: { color: colors.text.link, textDecorationLine: 'underline' },
    code: {
      fontFamily: mono,
      fontSize: 13,
      color: colors.text.secondary,
      backgroundColor: colors.surface.readonly,
      borderRadius: radii.sm,
    },
    blocks: { gap: spacing.sm },
    heading: { marginTop: spacing.xs },
    quote: {
      gap: spacing.sm,
      backgroundColor: colors.surface.muted,
      borderLeftWidth: 3,
      borderColor: colors.border.default,
      paddingVertical: spacing.sm,
      paddingHorizontal: spacing.md,
    },
    list: { gap: spacing.xs },
    item: { flexDirection: 'row', gap: spacing.sm },
    mark: { ...typography.body, color: colors.text.muted, minWidth: 14, textAlign: 'right' },
    item_content: { flex: 1, gap: spacing.xs },
    fence: { backgroundColor: colors.palette.gray900, borderRadius: radii.md, flexGrow: 0 },
    fence_content: { padding: spacing.md },
    fence_text: { fontFamily: mono, fontSize: 13, lineHeight: 18, color: colors.palette.gray100 },
    table: { borderWidth: 1, borderColor: colors.border.default, borderRadius: radii.sm, overflow: 'hidden' },
    row: { flexDirection: 'row' },
    next_row: { borderTopWidth: 1, borderColor: colors.border.subtle },
    header: { backgroundColor: colors.surface.muted },
    cell: { paddingVertical: spacing.sm, paddingHorizontal: spacing.md },
    header_text: { ...typography.label, color: colors.text.primary },
    cell_text: { ...typography.bodySmall, color: colors.text.secondary },
    rule: { height: 1, backgroundColor: colors.border.subtle, marginVertical: spacing.xs },
  });
}

type Styles = ReturnType<typeof style_sheet>;

/**
 * Keyed by the identity of the tokens object, so messages that share a theme share one sheet. The
 * weak key lets a sheet go together with its theme.
 */
const sheets = new WeakMap<DesignTokens, Styles>();

function sheet_for(tokens: DesignTokens): Styles {
  let sheet = sheets.get(tokens);
  if (!sheet) sheets.set(tokens, (sheet = style_sheet(tokens)));
  return sheet;
}

/** Draws parsed Markdown. HTML stays text and images are links, so a message never loads anything. */
class Drawing {
  constructor(
    private readonly styles: Styles,
    private readonly open: (url: string) => void,
  ) {}

  /**
   * Calls inline_token for each token, which calls back here for nested ones: bold text with
   * italics inside gives a Text within a Text. Missing tokens give an empty list. The place in the
   * list serves as the key.
   */
  inline(tokens: Token[] | undefined): ReactNode[] {
    return (tokens ?? []).map((token, key) => this.inline_token(token, key));
  }

  private inline_token(token: Token, key: number): ReactNode {
    const { styles } = this;
    // Nested Text elements inherit the style of the outer one, so each style needs to hold only
    // what it adds, such as the weight or the slant.
    const styled = (style: TextStyle) => (
      <Text key={key} style={style}>
        {this.inline((token as Tokens.Strong).tokens)}
      </Text>
    );
    switch (token.type) {
      case 'strong':
        return styled(styles.strong);
      case 'em':
        return styled(styles.em);
      case 'del':
        return styled(styles.del);
      // Doesn't go through plain, so "&amp;" inside code is shown as the parser hands it over,
      // without being turned into "&".
      case 'codespan':
        return (
          <Text key={key} style={styles.code}>
            {token.text}
          </Text>
        );
      case 'br':
        return '\n';
      case 'link':
      case 'image':
        // A link draws its nested tokens, so its label can be bold or contain code. An image shows
        // its alternative text, or its address if that is empty. A press without an address does
        // nothing.
        return (
          <PressableText
            key={key}
            role="link"
            style={styles.link}
            onPress={() => token.href && this.open(token.href)}
          >
            {token.type === 'link' ? this.inline(token.tokens) : plain(token.text || token.href)}
          </PressableText>
        );
      case 'html':
        // A line break is the one tag that takes effect: "<br>", "<br/>" and "<BR />" become a new
        // line. Other tags appear as they were written.
        return /^<br\s*\/?>$/i.test(token.raw.trim()) ? '\n' : token.raw;
      case 'checkbox':
        // The list draws the box itself from the item's task and checked fields; drawing this
        // token as well would show it twice.
        return null;
      case 'escape':
        // The text is the character without its backslash, which raw would still contain.
        return token.text;
      case 'text':
        // A text token can have children, for instance in a list item. They must be drawn one by
        // one, or their emphasis and links would show as Markdown source.
        return token.tokens ? this.inline(token.tokens) : plain(token.text);
      default:
        // An unknown kind of token shows its source, so that no words of a message get lost.
        return plain(token.raw);
    }
  }

  /**
   * The counterpart of inline for whole blocks. Quotes and list items call it again for their
   * content, so blocks can be nested.
   */
  blocks(tokens: Token[] | undefined): ReactNode[] {
    return (tokens ?? []).map((token, key) => this.block(token, key));
  }

  private block(token: Token, key: number): ReactNode {
    const { styles } = this;
    switch (token.type) {
      case 'space':
      case 'def':
      case 'checkbox':
        // These tokens have nothing of their own to show: blank lines, link definitions, and boxes
        // that the list draws.
        return null;
      case 'heading':
        // Depths start at 1, so depth 2 picks h2, and depths 4 to 6 fall outside the array and get
        // h4. The first block has key 0 and therefore no extra space above it.
        return (
          <Text
            key={key}
            role="heading"
            selectable
            style={[
              [styles.h1, styles.h2, styles.h3][token.depth - 1] ?? styles.h4,
              key > 0 && styles.heading,
            ]}
          >
            {this.inline(token.tokens)}
          </Text>
        );
      case 'blockquote':
        return (
          <View key={key} style={styles.quote}>
            {this.blocks(token.tokens)}
          </View>
        );
      case 'list':
        return this.list(token as Tokens.List, key);
      case 'code':
        return (
          <ScrollView key={key} horizontal style={styles.fence} contentContainerStyle={styles.fence_content}>
            <Text selectable style={styles.fence_text}>
              {token.text}
            </Text>
          </ScrollView>
        );
      case 'table':
        return this.table(token as Tokens.Table, key);
      case 'hr':
        return <View key={key} style={styles.rule} />;
      default:
        // Paragraphs, loose text and HTML blocks end up here. Without inline tokens the source is
        // shown, trimmed so that its line ends don't add empty lines.
        return (
          <Text key={key} selectable style={styles.body}>
            {'tokens' in token && token.tokens ? this.inline(token.tokens) : plain(token.raw.trim())}
          </Text>
        );
    }
  }

  private list({ ordered, start, items }: Tokens.List, key: number) {
    const { styles } = this;
    // A task shows its box even in an ordered list. Otherwise the number counts on from the list's
    // start: with start 3, the second item has place 1 and gets "4.".
    const mark = ({ task, checked }: Tokens.ListItem, place: number) =>
      task ? (checked ? '☑' : '☐') : ordered ? `${Number(start || 1) + place}.` : '•';
    return (
      <View key={key} style={styles.list}>
        {items.map((item, place) => (
          <View key={place} style={styles.item}>
            <Text style={styles.mark}>{mark(item, place)}</Text>
            <View style={styles.item_content}>{this.blocks(item.tokens)}</View>
          </View>
        ))}
      </View>
    );
  }

  /** Cells of one column share a width that follows the longest of them; a wide table scrolls sideways. */
  private table({ header, rows }: Tokens.Table, key: number) {
    const { styles } = this;
    const widths = header.map((cell, column) => {
      // A row without a cell in this column counts as 0. The width is estimated from the number of
      // characters and kept between 56 and 220: 10 characters give 101, 3 give 48.5 and so 56, and
      // 40 give 326 and so 220, where the text wraps.
      const longest = Math.max(cell.text.length, ...rows.map(row => row[column]?.text.length ?? 0));
      return Math.min(220, Math.max(56, longest * 7.5 + 26));
    });
    // The header is drawn with place -1, which selects its styles and can't collide with the keys
    // of the other rows, which count from 0. Each of those has a line above it, the first one
    // included.
    const row = (cells: Tokens.TableCell[], place: number) => (
      <View key={place} style={[styles.row, place < 0 ? styles.header : styles.next_row]}>
        {cells.map((cell, column) => (
          <View key={column} style={[styles.cell, { width: widths[column] }]}>
            <Text
              selectable
              style={[place < 0 ? styles.header_text : styles.cell_text, { textAlign: cell.align ?? 'left' }]}
            >
              {this.inline(cell.tokens)}
            </Text>
          </View>
        ))}
      </View>
    );
    return (
      <ScrollView key={key} horizontal style={{ flexGrow: 0 }}>
        <View style={styles.table}>
          {row(header, -1)}
          {rows.map(row)}
        </View>
      </ScrollView>
    );
  }
}

function Blocks({ text }: { text: string }) {
  const styles = sheet_for(useTokens());
  const open = useOpenLink();
  // Parsing depends on the text alone, so a change of theme draws the same tokens again with
  // another sheet.
  const tokens = useMemo(() => read_markdown(text), [text]);
  return <View style={styles.blocks}>{new Drawing(styles, open).blocks(tokens)}</View>;
}

/** Markdown in the app's own type and colours. */
export const Markdown = memo(({ content }: { content?: unknown }) => {
  // Only null and undefined count as missing; the number 0 is shown as "0". An empty string draws
  // nothing at all, not even an empty container.
  const text = content == null ? '' : String(content);
  return text ? <LongText text={text}>{part => <Blocks text={part} />}</LongText> : null;
});

export const MarkdownChatEntry = Markdown;
