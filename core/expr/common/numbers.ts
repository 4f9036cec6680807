/** A number from typed text, where a comma may stand for the decimal point. */
export function validateNumber(text: string | number): number {
  return Number.parseFloat(String(text).replace(',', '.'));
}

const sizes: [at_least: number, suffix: string][] = [
  [1e12, 'T'],
  [1e9, 'B'],
  [1e6, 'M'],
  [1e3, 'K'],
];

const writers = new Map<string | undefined, Intl.NumberFormat>();

/** Keeps one formatter for each language, because creating one is far slower than formatting. */
function formatter_of(language: string | undefined): Intl.NumberFormat {
  let found = writers.get(language);
  if (!found) {
    const style = { maximumFractionDigits: 1 };
    try {
      found = new Intl.NumberFormat(language?.replace('_', '-'), style);
    } catch {
      found = new Intl.NumberFormat(undefined, style); // not a language tag
    }
    writers.set(language, found);
  }
  return found;
}

/** Writes 1500 as "1.5K". A value that isn't a number is returned as it is. */
export function formatCompactNumber(value: unknown, language?: string | null): unknown {
  if (value === null || value === undefined || (typeof value === 'string' && !value.trim())) return value;
  const number = Number(value);
  if (!Number.isFinite(number)) return value;
  const [divisor, suffix] = sizes.find(([at_least]) => Math.abs(number) >= at_least) ?? [1, ''];
  return formatter_of(language || undefined).format(number / divisor) + suffix;
}
