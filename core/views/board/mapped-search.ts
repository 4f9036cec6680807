import { and_domains, searched_field } from '../../expr/domain/join';
import { parse_literal } from '../../expr/domain/text';
import type { Clause, Domain } from '../../expr/types';
import type { FilterDomain } from '../../screens/types';

/**
 * Reads a filter from the server or a link. Undefined if it can't be read: its fields can't be renamed for the tiles
 * then.
 */
export function filter_domain(filter: FilterDomain | undefined): Domain | undefined {
  if (typeof filter !== 'string') return filter ?? [];
  try {
    const domain = parse_literal(filter);
    if (Array.isArray(domain)) return domain as Domain;
  } catch {
    // Reported below.
  }
  console.warn("A board's filter can't be read");
  return undefined;
}

export type FiltersMap = { [board_field: string]: string };

type Part = Domain[number];

/**
 * Gives the clause, or the nested clauses, with the field names of the tile. Undefined if the tile lacks one of the
 * fields.
 */
function whole(part: Part, map: FiltersMap): Part | undefined {
  const field = searched_field(part);
  if (field !== undefined) {
    return Object.hasOwn(map, field) ? ([map[field], ...part.slice(1)] as Clause) : undefined;
  }
  const mapped = (part as Domain).map(each => (typeof each === 'string' ? each : whole(each, map)));
  return mapped.includes(undefined) ? undefined : (mapped as Domain);
}

/**
 * Translates a board's search for a tile, and leaves out fields that the tile lacks. An "OR" is taken as a whole or not
 * at all: without one of its branches, it would hide records that the board's search finds.
 */
export function map_search(search: Domain, map: FiltersMap): Domain {
  return and_domains(search).flatMap(part => {
    const is_joined = searched_field(part) === undefined && part[0] !== 'OR';
    if (is_joined) return map_search((part[0] === 'AND' ? part.slice(1) : part) as Domain, map);
    const mapped = whole(part, map);
    return mapped ? [mapped] : [];
  });
}
