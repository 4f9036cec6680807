/** False for null, undefined and an empty text, which all mean "no value". 0 and false are values. */
export const is_set = (value: unknown): boolean => value !== null && value !== undefined && value !== '';
