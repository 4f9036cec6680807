/** Measures how many conditions are evaluated in a second, against the same conditions written as plain code. */
import { pyson } from '../core/expr/pyson';
import { marked, moment, type Temporal } from '../core/expr/temporal';

interface Row {
  [name: string]: unknown;
  state: string;
  amount: number;
  paid: boolean;
  day: Temporal;
}

/**
 * Conditions are plain objects tagged with `__class__`, so JSON.stringify turns them into the text
 * that `pyson.decode` takes.
 */
const node = (__class__: string, members: object) => ({ __class__, ...members });
const Eval = (v: string, d: unknown = '') => node('Eval', { v, d });
const Equal = (s1: unknown, s2: unknown) => node('Equal', { s1, s2 });

/**
 * With ids 0 to 99, amounts run from 0 to 693 and days from 50 before today to 49 after it, so
 * each condition holds for some rows and fails for others.
 */
const rows: Row[] = Array.from({ length: 100 }, (_, id) => ({
  active_id: id,
  state: ['draft', 'open', 'done'][id % 3],
  amount: id * 7,
  paid: id % 2 === 0,
  day: marked(
    moment()
      .startOf('day')
      .add(id - 50, 'days'),
    'date',
  ),
}));

/**
 * The plain function must agree with its expression on each of the rows, or the run stops before
 * anything is timed.
 */
const conditions: [name: string, expression: unknown, by_hand: (row: Row) => boolean][] = [
  ['Eval', Eval('paid', false), row => row.paid],
  ['Equal', Equal(Eval('state'), 'done'), row => row.state === 'done'],
  [
    'nested And/Or',
    node('And', {
      s: [
        node('Or', { s: [Equal(Eval('state'), 'open'), Equal(Eval('state'), 'done')] }),
        node('Greater', { s1: Eval('amount', 0), s2: 100, e: true }),
        node('Not', { v: Eval('paid', false) }),
      ],
    }),
    row => (row.state === 'open' || row.state === 'done') && row.amount >= 100 && !row.paid,
  ],
  [
    'date before today',
    node('Less', { s1: Eval('day', null), s2: node('Date', {}), e: false }),
    row => row.day.valueOf() < new Date().setHours(0, 0, 0, 0),
  ],
];

/** Nanoseconds for each evaluation, in the fastest of several runs. */
function measure(ask: (row: Row) => unknown): number {
  const rounds = 3000;
  let best = Number.POSITIVE_INFINITY;
  // Counting the hits uses each result, so the engine cannot drop the calls as dead code.
  let held = 0;
  for (let run = 0; run < 8; run++) {
    const from = performance.now();
    for (let round = 0; round < rounds; round++) for (const row of rows) if (ask(row)) held++;
    // Milliseconds become nanoseconds, shared among 3,000 × 100 evaluations: a run of 60 ms gives
    // 200 ns.
    best = Math.min(best, ((performance.now() - from) * 1e6) / (rounds * rows.length));
  }
  if (!held) throw new Error('no row fits: nothing was measured');
  return best;
}

for (const [name, expression, by_hand] of conditions) {
  const text = JSON.stringify(expression);
  // Only truthiness is compared, since an expression may give a value that is not a boolean.
  if (rows.some(row => !!by_hand(row) !== !!pyson.decode(text, row))) throw new Error(`${name} differs`);
  const ours = measure(row => pyson.decode(text, row));
  const hand = measure(by_hand);
  // 1,000 divided by nanoseconds gives millions a second: 200 ns makes 5.0 million.
  const speed = `${(1e3 / ours).toFixed(1)} million a second`;
  console.log(`${name.padEnd(18)} ${speed.padStart(24)}   ${(ours / hand).toFixed(1)} times by hand`);
}

/**
 * Picked by position: index 2 is the nested And/Or, so a new entry before it would change what is
 * measured here.
 */
const text = JSON.stringify(conditions[2][1]);
const from = performance.now();
// 18,000 is 100 rows × 60 fields × 3 conditions, run once, without taking the best of several
// runs.
for (let question = 0; question < 18_000; question++) pyson.decode(text, rows[question % 100]);
console.log(
  `100 rows of 60 fields with 3 nested conditions each: ${(performance.now() - from).toFixed(1)} ms`,
);
