/*
 * Lists, checks and evaluates the formulas of views. `work_out` parses and calculates in one pass,
 * without building a tree, and gets the value of a name from the `read` function it is given. That
 * lets `check` and `evaluate` share it: the first notes which names are asked for, the second
 * looks up or computes their values. Errors thrown on the way become the `error` text of the
 * answer.
 */
import { type Call, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { view_of } from '../views/index.ts';

/**
 * Keys must be in capitals, since a name is put in capitals before the lookup. Arguments arrive
 * already evaluated, so names in the branch that IF does not take are read too.
 */
const functions = new Map<string, { signature: string; doc: string; run(...args: any[]): unknown }>([
  [
    'SUM',
    { signature: 'SUM(a, b, ...)', doc: 'Adds numbers.', run: (...all) => all.reduce((a, b) => a + b, 0) },
  ],
  ['ROUND', { signature: 'ROUND(number, digits)', doc: 'Rounds.', run: (n, d = 0) => Number(n.toFixed(d)) }],
  [
    'IF',
    { signature: 'IF(test, then, else)', doc: 'One of two values.', run: (test, a, b) => (test ? a : b) },
  ],
  ['CONCAT', { signature: 'CONCAT(a, b, ...)', doc: 'Joins texts.', run: (...all) => all.join('') }],
]);

type Read = (name: string) => unknown;

/**
 * From the loosest to the tightest binding. A sign added here needs an entry in `operations` as
 * well.
 */
const precedence = [
  ['=', '<', '>', '<=', '>=', '<>'],
  ['+', '-'],
  ['*', '/'],
];
const operations: { [name: string]: (a: any, b: any) => unknown } = {
  '=': (a, b) => a === b,
  '<>': (a, b) => a !== b,
  '<': (a, b) => a < b,
  '>': (a, b) => a > b,
  '<=': (a, b) => a <= b,
  '>=': (a, b) => a >= b,
  '+': (a, b) => a + b,
  '-': (a, b) => a - b,
  '*': (a, b) => a * b,
  '/': (a, b) => a / b,
};

/** Evaluates a formula. `read` gives the value of each name in it. */
function work_out(text: string, read: Read): unknown {
  // Two-character signs stand before the single-character fallback, or `<=` would fall into two
  // parts. A dotted name such as party.name stays one part, and an odd character is kept as a part
  // of its own, not dropped.
  const parts = text.match(/"[^"]*"|'[^']*'|\d+(?:\.\d+)?|[A-Za-z_][\w.]*|<=|>=|<>|[^\s]/g) ?? [];
  let at = 0;
  const expect = (sign: string) => {
    if (parts[at++] !== sign) throw new Error(`"${sign}" is missing`);
  };
  function operand(): unknown {
    const part = parts[at++];
    if (part === undefined) throw new Error('The formula ends too early');
    // Takes just the next operand, so -2 + 5 is 3 and not -7.
    if (part === '-') return -(operand() as number);
    if (part === '(') {
      const value = level(0);
      expect(')');
      return value;
    }
    if (/^\d/.test(part)) return Number(part);
    if (/^["']/.test(part)) return part.slice(1, -1);
    if (!/^[A-Za-z_]/.test(part)) throw new Error(`"${part}" is not expected here`);
    const constant = new Map<string, unknown>([
      ['TRUE', true],
      ['FALSE', false],
      ['NULL', null],
    ]);
    if (constant.has(part.toUpperCase())) return constant.get(part.toUpperCase());
    if (parts[at] !== '(') return read(part);
    at++;
    const args: unknown[] = [];
    while (parts[at] !== ')') {
      args.push(level(0));
      if (parts[at] !== ')') expect(',');
    }
    at++;
    const known = functions.get(part.toUpperCase());
    if (!known) throw new Error(`Unknown function ${part}`);
    return known.run(...args);
  }
  // Reads a value from the tighter level, then joins further ones from left to right while a sign
  // of this level follows. For 2 + 3 * 4, depth 1 reads 2, sees + and gets 12 from depth 2, which
  // makes 14. In the same way 10 - 4 - 3 is 3.
  function level(depth: number): unknown {
    const signs = precedence[depth];
    if (!signs) return operand();
    let value = level(depth + 1);
    while (signs.includes(parts[at] ?? '')) value = operations[parts[at++]!]!(value, level(depth + 1));
    return value;
  }
  const value = level(0);
  // Without this, `1 2` would pass as 1.
  if (at < parts.length) throw new Error(`"${parts[at]}" is not expected here`);
  return value;
}

function check({ args }: Call) {
  const expression = String(args.expression ?? '');
  const known =
    view_of(args.view_id)?.fields.map(({ name }) => name) ?? structured(args.available_fields, []);
  const used = new Set<string>();
  let error: string | null = null;
  try {
    work_out(expression, name => {
      // A path such as party.name depends on the field party.
      used.add(name.split('.')[0]!);
      // Any number would do for finding the names, but it has to be a number: ROUND calls
      // `toFixed` on it.
      return 1;
    });
  } catch (failure) {
    error = (failure as Error).message;
  }
  const missing = [...used].filter(name => !known.includes(name));
  return {
    expression,
    valid: !error && !missing.length,
    error,
    errors: error ? [error] : [],
    dependencies: [...used].filter(name => known.includes(name)),
    missing_fields: missing,
  };
}

function evaluate({ world, args }: Call) {
  const inputs = structured<Values>(args.inputs, {});
  const model = world.db.model(view_of(args.view_id)?.model);
  const intermediate: Values = {};
  try {
    const value = work_out(String(args.expression ?? ''), name => {
      const compute = model?.fields[name]?.compute;
      if (compute) intermediate[name] = compute(inputs, world.db);
      // A computed field wins over an input of the same name. A name with neither, or with null as
      // its input, counts as 0.
      return compute ? intermediate[name] : (inputs[name] ?? 0);
    });
    return { value, error: null, intermediate };
  } catch (failure) {
    return { value: null, error: (failure as Error).message, intermediate };
  }
}

export const formula_routes = routes({
  'GET /view_handler/formula_functions': () =>
    [...functions].map(([name, { signature, doc }]) => ({ name, signature, doc })),
  'POST /view_handler/validate_formula': check,
  'POST /view_handler/evaluate_formula': evaluate,
});
