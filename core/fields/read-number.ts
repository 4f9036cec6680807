/** Numbers with group separators, as in "1.234.567,5", "1,234,567.5" and "1 234 567,5". */
const grouped = [
  /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d*)?$/,
  /^[1-9]\d{0,2}(?:,\d{3})+(?:\.\d*)?$/,
  /^[1-9]\d{0,2}(?:[\s'’]\d{3})+(?:[.,]\d*)?$/,
];
const plain = /^(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[+-]?\d+)?$/i;
const one_mark = /^\d{1,3}[.,]\d{3}$/;

/**
 * Converts a text to a number, whatever separators it uses. Returns undefined if the text is no number. "1.234" is
 * ambiguous: it means 1234 if `whole` is set, otherwise 1.234.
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
 * "1.500" can mean 1500 or 1.5, and a wrong guess could falsify a price. For such a text, returns both unambiguous
 * spellings, so that the user can choose.
 */
export function two_readings(text: string): [whole: string, fraction: string] | undefined {
  const bare = text.trim();
  return /^[+−-]?[1-9]\d{0,2}\.\d{3}$/.test(bare)
    ? [bare.replace('.', ''), bare.replace('.', ',')]
    : undefined;
}
