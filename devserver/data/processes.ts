import type { Model } from '../db/model.ts';
import * as f from './seeding.ts';

/** The steps in which goods come in, each with the steps before it. Returned goods close the circle. */
const steps: [name: string, after: number[], people: number[]][] = [
  ['Announced', [], []],
  ['Unloading', [1, 6], [3]],
  ['Count', [2], [3, 4]],
  ['Quality check', [2], [5]],
  ['In stock', [3, 4], []],
  ['Returned to the supplier', [4], [2]],
];

/** A way from one step to the next. The step that it leads to lists it in `moves`. */
const move: Model = {
  name: 'process.move',
  label: 'Move',
  rec_name: 'name',
  fields: {
    name: f.char('Name'),
    from_step: f.integer('From'),
    to_step: f.integer('To'),
  },
  seed: () =>
    steps.flatMap(([name, after], index) =>
      after.map(from_step => ({ name: `to ${name}`, from_step, to_step: index + 1 })),
    ),
};

const step: Model = {
  name: 'process.step',
  label: 'Step',
  rec_name: 'name',
  fields: {
    name: f.char('Name', { required: true }),
    after: f.links('After', 'process.step'),
    moves: f.links('Moves', 'process.move', { read_fields: 'from_step,to_step' }),
    people: f.links('Done by', 'employee'),
  },
  seed: db =>
    steps.map(([name, after, people], index) => ({
      name,
      after,
      people,
      moves: db
        .all('process.move')
        .filter(each => each.to_step === index + 1)
        .map(({ id }) => id),
    })),
};

export const process_models: Model[] = [move, step];
