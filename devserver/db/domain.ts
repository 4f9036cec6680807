import { read_literal } from './literal.ts';

export type Domain = unknown[];
/** Reads a record's value. `as_text` gives what the user sees, such as the name of a linked record. */
export type Read = (path: string, as_text?: boolean) => unknown;

const plain = (value: unknown) => (value === undefined || value === '' ? null : value);

/** Text without upper case and accents: searches ignore both. */
export const folded = (value: unknown) =>
  String(value ?? '')
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();

function same(value: unknown, wanted: unknown): boolean {
  const [a, b] = [plain(value), plain(wanted)];
  if (Array.isArray(a)) return Array.isArray(b) ? String(a) === String(b) : a.some(item => same(item, b));
  if (typeof a === 'boolean' || typeof b === 'boolean') return truth(a) === truth(b); // filters send "1" and "0" for a flag
  return a === b || (a !== null && b !== null && String(a) === String(b));
}
const truth = (value: unknown) => value === true || value === 1 || value === '1' || value === 'true';

function before(value: unknown, wanted: unknown): number | undefined {
  const [a, b] = [plain(value), plain(wanted)];
  if (a === null || b === null) return;
  if (typeof a === 'number') return a - Number(b);
  return String(a) < String(b) ? -1 : String(a) === String(b) ? 0 : 1;
}

/** Compares texts. "%" in the pattern stands for any text. A pattern without it may match anywhere. */
function like(value: unknown, pattern: unknown): boolean {
  const wanted = folded(pattern);
  const text = folded(value);
  if (!wanted.includes('%')) return text.includes(wanted);
  const source = wanted.split('%').map(part => part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
  return new RegExp(`^${source.join('.*')}$`, 's').test(text);
}

const list = (value: unknown) => (Array.isArray(value) ? value : [value]);
const operators: { [name: string]: (value: unknown, wanted: unknown) => boolean } = {
  '=': same,
  '!=': (value, wanted) => !same(value, wanted),
  in: (value, wanted) => list(wanted).some(item => same(value, item)),
  'not in': (value, wanted) => !list(wanted).some(item => same(value, item)),
  '<': (value, wanted) => (before(value, wanted) ?? 1) < 0,
  '<=': (value, wanted) => (before(value, wanted) ?? 1) <= 0,
  '>': (value, wanted) => (before(value, wanted) ?? -1) > 0,
  '>=': (value, wanted) => (before(value, wanted) ?? -1) >= 0,
  ilike: like,
  'not ilike': (value, wanted) => !like(value, wanted),
  like,
  'not like': (value, wanted) => !like(value, wanted),
};

/** Smart filters name days as "today", "today-7" or "today+30". */
function day(wanted: unknown, today: string): unknown {
  const named = typeof wanted === 'string' && /^today([+-]\d+)?$/.exec(wanted);
  return named ? add_days(today, Number(named[1] ?? 0)) : wanted;
}

export function add_days(date: string, days: number): string {
  const moved = new Date(`${date.slice(0, 10)}T00:00:00Z`);
  moved.setUTCDate(moved.getUTCDate() + days);
  return moved.toISOString().slice(0, 10);
}

/** Turns a domain into a test for records. Its names may be paths such as "party.country". */
export function matcher(domain: unknown, today: string): (read: Read) => boolean {
  if (!Array.isArray(domain) || !domain.length) return () => true;
  const [first, operator] = domain;
  if (typeof first === 'string' && first !== 'OR' && first !== 'AND') {
    const test = operators[String(operator).toLowerCase()];
    if (!test) throw new SyntaxError(`Unknown operator: ${operator}`);
    const wanted = day(domain[2], today);
    const as_text = String(operator).toLowerCase().endsWith('like');
    return read => test(read(first, as_text), wanted);
  }
  const headed = first === 'OR' || first === 'AND';
  const parts = (headed ? domain.slice(1) : domain).map(part => matcher(part, today));
  if (first === 'OR') return read => parts.some(part => part(read));
  return read => parts.every(part => part(read));
}

/** Reads a domain from a request, where it may be a list, a text or missing. */
export function read_domain(value: unknown): Domain {
  if (Array.isArray(value)) return value;
  if (typeof value !== 'string' || !value.trim()) return [];
  const domain = read_literal(value);
  return Array.isArray(domain) ? domain : [];
}
