/** How people, spreadsheets and the app itself write groups: "1.234.567,5", "1,234,567.5", "1 234 567,5". */
const grouped = [
  /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d*)?$/,
  /^[1-9]\d{0,2}(?:,\d{3})+(?:\.\d*)?$/,
  /^[1-9]\d{0,2}(?:[\s'’]\d{3})+(?:[.,]\d*)?$/,
];
const plain = /^(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[+-]?\d+)?$/i;
const one_mark = /^\d{1,3}[.,]\d{3}$/;

/**
 * The number that a text means, whatever marks it has; nothing when it can't be told. "1.234" can mean two numbers: it
 * has thousands where `whole`, else a fraction.
 */
export function read_number(text: string, whole: boolean): number | undefined {
  const [, sign, digits = ''] = /^([+−-]?)\s*(.*)$/s.exec(text.replace(/\p{Sc}/gu, '').trim()) ?? [];
  let bare = digits;
  const form = grouped.find(each => each.test(digits));
  if (form && (whole || !one_mark.test(digits))) {
    const fraction = form === grouped[0] ? /,\d*$/ : form === grouped[1] ? /\.\d*$/ : /[.,]\d*$/;
    const end = fraction.exec(digits)?.[0] ?? '';
    bare = digits.slice(0, digits.length - end.length).replace(/\D/g, '') + end;
  } else if (!plain.test(digits)) {
    return undefined;
  }
  const value = Number(bare.replace(',', '.'));
  if (!Number.isFinite(value)) return undefined;
  return sign === '-' || sign === '−' ? -value : value;
}

/**
 * "1.500" is 1500 to most who read "12.345,50" in the app, and 1.5 to others: nobody guesses about a price. Answers the
 * two ways to write what was meant.
 */
export function two_readings(text: string): [whole: string, fraction: string] | undefined {
  const bare = text.trim();
  return /^[+−-]?[1-9]\d{0,2}\.\d{3}$/.test(bare)
    ? [bare.replace('.', ''), bare.replace('.', ',')]
    : undefined;
}
