export const root: string;
/** Answers the folder. */
export function build_app(folder: string): Promise<string>;
