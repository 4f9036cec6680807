const longest_word = 100;

/**
 * Shortens rows of thousands of accents. Comparing or normalising two of them takes a browser minutes, and no letter has
 * more than a few.
 */
export const with_few_accents = (text: string): string =>
  text.length > longest_word ? text.replace(/(\p{M}{20})\p{M}+/gu, '$1') : text;
