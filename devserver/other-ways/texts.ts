import type { Values } from '../http.ts';
import type { OtherWays } from './index.ts';

/** Some servers send the options of a field as text: as JSON, or one "value:label:colour" in each line. */
function choices(options: Values[], id: number): string {
  const is_plain = options.every(({ value, label }) => /^\w+$/.test(value) && !/[:\n]/.test(label));
  if (!is_plain || id % 2 === 0) return JSON.stringify(options);
  return options.map(({ value, label, color }) => [value, label, color].filter(Boolean).join(':')).join('\n');
}

function field(given: Values): Values {
  const { selection_options } = given;
  const texts = ['style', 'label_style', 'container_style']
    .filter(name => given[name] && typeof given[name] === 'object')
    .map(name => [name, JSON.stringify(given[name])]);
  return {
    ...given,
    ...Object.fromEntries(texts),
    ...(selection_options?.length && { selection_options: choices(selection_options, given.id) }),
  };
}

/** Some servers send the options and styles of a field as text. */
export const texts: OtherWays = {
  'GET /view/fields': fields => fields.map(field),
};
