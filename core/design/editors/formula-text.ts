/** A name in a formula, with its path into related records. */
export interface FormulaToken {
  text: string;
  from: number;
  /** Just past the last character. */
  to: number;
  segments: string[];
  /** Whether it is called. */
  isFunction: boolean;
}

/** The same text, as long, with its quoted parts blank: an open quote reaches to the end. */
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
      // A string in between is no white space.
      isFunction: /^\s*\(/.test(text.slice(to)),
    };
  });
}

/** How many parentheses are open at the end; below zero when too many close. */
export function parenBalance(text: string): number {
  const plain = without_strings(text);
  return plain.split('(').length - plain.split(')').length;
}

export interface FunctionCall {
  name: string;
  argIndex: number;
}

/** The innermost named call around the cursor. */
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
