import { read_json } from '../../expr/common/json';
import type { Domain } from '../../expr/types';

/**
 * Fills a template such as [['party', '=', {party}]] with values of a record. Values are inserted as JSON after the
 * template's quotes were converted. So a value can contain apostrophes, but can't add clauses to the search.
 */
export function fill_domain(template: string, value_of: (name: string) => unknown): Domain {
  const text = template
    .replace(/'/g, '"')
    .replace(/\{([^{}]*)\}/g, (_group, name: string) => JSON.stringify(value_of(name.trim()) ?? null));
  const domain = read_json(text);
  return Array.isArray(domain) ? domain : [];
}
