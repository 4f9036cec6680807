import { present } from '../api/rows.ts';
import type { OtherWays } from './index.ts';

/** Rows of a list of several models are answered as the real records' own rows. */
export const lists: OtherWays = {
  'POST /actions/classmethod': (answer, { world }) => {
    if (!Array.isArray(answer)) return answer;
    return answer.map(entry => {
      const [[id, row]] = Object.entries<any>(entry) as [[string, any]];
      const form = row.real_id && world.designs.view(row.type);
      return form
        ? { [id]: present(world, form, form.model, world.db.get(form.model, row.real_id)!) }
        : entry;
    });
  },
};
