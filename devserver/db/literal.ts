/**
 * Reads a list or an object written as JSON or with 'single quotes', None, True and False. Query arguments
 * and stored domains use both forms, sometimes mixed.
 */
export function read_literal(text: string): unknown {
  // Position shared by all helpers: each reader starts at it and leaves it just after what it has
  // read.
  let at = 0;
  const fail = (): never => {
    throw new SyntaxError(`Unreadable value at ${at}: ${text.slice(0, 80)}`);
  };
  const skip = () => {
    while (/\s/.test(text[at] ?? '')) at++;
  };
  const words: { [name: string]: unknown } = {
    None: null,
    null: null,
    True: true,
    true: true,
    False: false,
    false: false,
  };

  function quoted(quote: string): string {
    let result = '';
    for (at++; at < text.length && text[at] !== quote; at++) {
      if (text[at] !== '\\') {
        result += text[at];
        continue;
      }
      at++;
      const escaped = text[at] ?? fail();
      if (escaped === 'u') {
        result += String.fromCharCode(Number.parseInt(text.slice(at + 1, at + 5), 16));
        // Stops at the last hex digit, since the loop's own `at++` steps past it.
        at += 4;
      } else result += { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f' }[escaped] ?? escaped;
    }
    // At the end of the text `text[at]` is undefined, so a missing closing quote fails here.
    if (text[at++] !== quote) fail();
    return result;
  }

  function sequence(end: string, item: () => void) {
    at++;
    // The end is tested again after each comma, so "(1,)" gives [1] and "[]" an empty list.
    for (skip(); text[at] !== end; skip()) {
      item();
      skip();
      if (text[at] === ',') at++;
      else if (text[at] !== end) fail();
    }
    at++;
  }

  function value(): unknown {
    skip();
    const first = text[at] ?? fail();
    if (first === '"' || first === "'") return quoted(first);
    if (first === '[' || first === '(') {
      const list: unknown[] = [];
      sequence(first === '[' ? ']' : ')', () => list.push(value()));
      return list;
    }
    if (first === '{') {
      const entries: [string, unknown][] = [];
      sequence('}', () => {
        const key = String(value());
        skip();
        if (text[at++] !== ':') fail();
        entries.push([key, value()]);
      });
      return Object.fromEntries(entries);
    }
    const [word = ''] = /^[\w.+-]+/.exec(text.slice(at, at + 64)) ?? [];
    at += word.length;
    // `hasOwn` keeps inherited names such as "constructor" from counting as words.
    if (Object.hasOwn(words, word)) return words[word];
    const number = Number(word);
    // `Number('')` is 0, so without the test of `word` a stray "]" would be read as 0.
    return word && !Number.isNaN(number) ? number : fail();
  }

  const result = value();
  skip();
  // Text left after the first value is an error: "1 2" fails at position 2.
  return at < text.length ? fail() : result;
}
