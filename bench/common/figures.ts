/**
 * Takes the middle of the sorted timings, the upper one for an even count and NaN for none, and
 * prints figures in aligned columns.
 */
export const median = (numbers: readonly number[]) =>
  [...numbers].sort((one, other) => one - other)[numbers.length >> 1] ?? Number.NaN;

export function print(what: string, value: number, unit = 'ms') {
  const figure = Number.isInteger(value) ? String(value) : value.toFixed(value < 1 ? 3 : 1);
  console.log(`${what.padEnd(58)} ${figure.padStart(9)} ${unit}`);
}
