const longest_word = 100;

/**
 * Shortens rows of thousands of accents. Comparing or normalising two of them takes a browser minutes, and no letter has
 * more than a few.
 */
export const with_few_accents = (text: string): string =>
  text.length > longest_word ? text.replace(/(\p{M}{20})\p{M}+/gu, '$1') : text;

/** The apostrophes that keyboards type. Users can't tell which one a text was stored with. */
export const apostrophes = ["'", '’', '‘'] as const;
export const with_apostrophe = (text: string, apostrophe: string): string =>
  text.replace(/['’‘]/g, apostrophe);

/** Text as searches on the device compare it: without case and accents, and with one kind of apostrophe. */
export const folded = (value: unknown): string =>
  with_apostrophe(with_few_accents(String(value ?? '')), apostrophes[0])
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();
