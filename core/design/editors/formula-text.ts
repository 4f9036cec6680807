/** A name in a formula, such as "total", "SUM" or "party.name". */
export interface FormulaToken {
  text: string;
  from: number;
  /** The position after the last character. */
  to: number;
  segments: string[];
  /** True if "(" follows the name. */
  isFunction: boolean;
}

/**
 * Replaces quoted parts by spaces, so that positions stay the same. A quote that is never closed reaches to the end.
 */
const without_strings = (text: string) =>
  text.replace(/"[^"]*(?:"|$)|'[^']*(?:'|$)/g, part => ' '.repeat(part.length));

export function scanTokens(text: string): FormulaToken[] {
  const plain = without_strings(text);
  return [...plain.matchAll(/[A-Za-z_]\w*(?:\.[A-Za-z_]\w*)*/g)].map(({ 0: name, index }) => {
    const to = index + name.length;
    return {
      text: name,
      from: index,
      to,
      segments: name.split('.'),
      // Look in `text`, not in `plain`: there, a string before the "(" would look like spaces.
      isFunction: /^\s*\(/.test(text.slice(to)),
    };
  });
}

/** The number of parentheses that are still open at the end. Negative if too many are closed. */
export function parenBalance(text: string): number {
  const plain = without_strings(text);
  return plain.split('(').length - plain.split(')').length;
}

export interface FunctionCall {
  name: string;
  argIndex: number;
}

/** The innermost function call around the cursor, and which argument the cursor is in. */
export function enclosing_call(text: string, cursor = text.length): FunctionCall | null {
  const before = without_strings(text.slice(0, Math.max(0, cursor)));
  const open: FunctionCall[] = [];
  for (const { 0: sign, index } of before.matchAll(/[(),]/g)) {
    const top = open.at(-1);
    if (sign === '(') {
      const name = /(\w+)\s*$/.exec(before.slice(0, index))?.[1] ?? '';
      open.push({ name, argIndex: 0 });
    } else if (sign === ')') open.pop();
    else if (top?.name) top.argIndex++;
  }
  return open.findLast(({ name }) => name) ?? null;
}
