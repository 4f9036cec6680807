import type { OtherWays } from './index.ts';

/** Some servers list files with nothing but their ids and names. */
export const attachments: OtherWays = {
  'GET /attachment/list/:view/:ids': (rows: { id: number; filename: string }[]) =>
    rows.map(({ id, filename }) => ({ id, filename })),
};
