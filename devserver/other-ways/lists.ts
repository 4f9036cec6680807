import { present } from '../api/rows.ts';
import type { OtherWays } from './index.ts';

/** After an action on a list that joins several models, some servers answer with the real records. */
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
