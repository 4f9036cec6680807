import type { OtherWays } from './index.ts';

/** Lists of files need not tell more than their names. */
export const attachments: OtherWays = {
  'GET /attachment/list/:view/:ids': (rows: { id: number; filename: string }[]) =>
    rows.map(({ id, filename }) => ({ id, filename })),
};
