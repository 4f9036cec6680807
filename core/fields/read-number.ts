/** Numbers with group separators, as in "1.234.567,5", "1,234,567.5" and "1 234 567,5". */
const grouped = [
  /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d*)?$/,
  /^[1-9]\d{0,2}(?:,\d{3})+(?:\.\d*)?$/,
  /^[1-9]\d{0,2}(?:[\s'’]\d{3})+(?:[.,]\d*)?$/,
];
const plain = /^(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[+-]?\d+)?$/i;
const one_mark = /^\d{1,3}[.,]\d{3}$/;

/** Splits a text into its sign and the rest, without currency signs. */
function sign_and_digits(text: string): [sign: string, digits: string] {
  const [, sign = '', digits = ''] = /^([+−-]?)\s*(.*)$/s.exec(text.replace(/\p{Sc}/gu, '').trim()) ?? [];
  return [sign, digits];
}

/**
 * Converts a text to a number, whatever separators it uses. Returns undefined if the text is no number. "1.234" is
 * ambiguous: it means 1234 if `whole` is set, otherwise 1.234.
 */
export function read_number(text: string, whole: boolean): number | undefined {
  const [sign, digits] = sign_and_digits(text);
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
 * "1.500" and "1,500" can mean 1500 or 1.5, and a wrong guess could falsify a price. For such a text, returns both
 * unambiguous spellings, so that the user can choose.
 */
export function two_readings(text: string): [whole: string, fraction: string] | undefined {
  const [sign, digits] = sign_and_digits(text);
  if (!one_mark.test(digits) || digits.startsWith('0')) return undefined;
  // "1,500" becomes "1,5", and "5,495" becomes "5,4950", because three decimals could again be thousands.
  const fraction = String(Number(digits.replace(',', '.'))).replace('.', ',');
  return [sign + digits.replace(/\D/, ''), sign + fraction.replace(/,\d{3}$/, '$&0')];
}
