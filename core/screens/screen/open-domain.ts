import { read_json } from '../../expr/common/json';
import type { Domain } from '../../expr/types';

/**
 * Fills a template such as [['party', '=', {party}]]. Its own quotes become double ones first; the values go
 * in as JSON afterwards, so that an apostrophe in a name stays one and no value can add a clause.
 */
export function fill_domain(template: string, value_of: (name: string) => unknown): Domain {
  const text = template
    .replace(/'/g, '"')
    .replace(/\{([^{}]*)\}/g, (_group, name: string) => JSON.stringify(value_of(name.trim()) ?? null));
  const domain = read_json(text);
  return Array.isArray(domain) ? domain : [];
}
