import { apostrophes, with_apostrophe } from '../expr/common/accents';
import { add_days, read_stored, server_formats, starts_day, type Temporal } from '../expr/temporal';
import type { Clause, Domain } from '../expr/types';

/**
 * The server compares exact values. But users mean a whole day, and can't tell which apostrophe a name was stored with:
 * an iPhone types another one than a computer. So the server is asked for other clauses than the filter bar shows.
 */

function asked_for_text([name, operator, value]: Clause): Domain {
  const spellings = apostrophes.map(each => with_apostrophe(String(value), each));
  const clauses = [...new Set([value, ...spellings])].map((text): Clause => [name, operator, text]);
  return /^(!=|not )/.test(operator) ? clauses : [['OR', ...clauses]];
}

const stored = (time: Temporal) => time.clone().utc().format(server_formats.datetime);

/** A time at the start of a day stands for the whole day, and any other for its minute. */
const end_of = (time: Temporal) =>
  starts_day(time) ? add_days(time, 1) : (time.clone().add(1, 'minute') as Temporal);
const before = (time: Temporal) =>
  starts_day(time) ? add_days(time, -1) : (time.clone().subtract(1, 'minute') as Temporal);

function asked_for_time(clause: Clause): Domain {
  const [name, operator, value] = clause;
  const time = read_stored(value, 'datetime');
  if (!time || time.seconds()) return [clause];
  const [from, to] = [stored(time), stored(end_of(time))];
  const asked = new Map<string, Clause[]>([
    [
      '=',
      [
        [name, '>=', from],
        [name, '<', to],
      ],
    ],
    ['>', [[name, '>=', to]]],
    ['<=', [[name, '<', to]]],
  ]);
  return asked.get(operator) ?? [clause];
}

/** What the server is asked for a clause of the filter bar. `has_time` is true for fields with a date and time. */
export function asked_for(clause: Clause, has_time: boolean): Domain {
  if (has_time) return asked_for_time(clause);
  const [, , value] = clause;
  const has_apostrophe = typeof value === 'string' && apostrophes.some(each => value.includes(each));
  return has_apostrophe ? asked_for_text(clause) : [clause];
}

/** A clause of the filter bar, and the parts of the search that stand for it. */
export interface ShownClause {
  clause: Clause;
  parts: Domain;
}

/** The reverse of `asked_for`, for the first parts of a search. Times are shown with the first operator that fits. */
export function shown_for(search: Domain, has_time: boolean, operators: readonly string[]): ShownClause {
  const [first] = search;
  const given = (first![0] === 'OR' && Array.isArray(first![1]) ? first![1] : first) as Clause;
  const [name, , value] = given;
  const time = has_time && read_stored(value, 'datetime');
  const guesses = time
    ? operators.flatMap(each => [time, before(time)].map((at): Clause => [name, each, stored(at)]))
    : [given];
  for (const clause of guesses) {
    const asked = asked_for(clause, has_time);
    const parts = search.slice(0, asked.length);
    if (JSON.stringify(parts) === JSON.stringify(asked)) return { clause, parts };
  }
  return { clause: first as Clause, parts: [first!] };
}
