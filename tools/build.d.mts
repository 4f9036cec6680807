/**
 * Types three exports of build.mjs for importers in TypeScript.
 */
export const root: string;
/** Answers the folder. */
export function build_app(folder: string): Promise<string>;
/**
 * Answers the absolute path, resolved against the root.
 */
export function build_browser_host(folder: string): Promise<string>;
