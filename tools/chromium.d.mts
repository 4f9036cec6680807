/**
 * Types the browser lookup of chromium.mjs for importers in TypeScript.
 */
export function find_chromium(): string | undefined;
/**
 * Ends the process when no browser can be had.
 */
export function ensure_chromium(): string;
