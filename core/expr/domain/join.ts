import type { Clause, Domain } from '../types';

const is_head = (item: unknown): item is 'AND' | 'OR' => item === 'AND' || item === 'OR';

/**
 * Joins domains so that all of them must hold. A part headed by "OR" or "AND" becomes a nested clause, so that its
 * head doesn't apply to the other parts. Parts without a head are merged flat. A part can also be a single clause.
 */
export function and_domains(
  ...parts: (readonly Domain[number][] | Clause | null | undefined | false)[]
): Domain {
  const joined: Domain = [];
  for (const part of parts) {
    if (!part || part.length === 0) continue;
    if (is_head(part[0])) {
      if (part.length > 1) joined.push(part as Domain);
    } else if (typeof part[0] === 'string') {
      joined.push(part as Clause);
    } else {
      joined.push(...(part as Domain));
    }
  }
  return joined;
}

/** The field name of a clause. Undefined for a nested domain. */
export function searched_field(item: Domain[number]) {
  const [first] = item as Clause;
  return typeof item !== 'string' && typeof first === 'string' && !is_head(first) ? first : undefined;
}

/** The override's clauses, followed by the base's clauses for other fields. */
export function mergeDomain(base: Domain | null | undefined, override: Domain | null | undefined): Domain {
  const taken = new Set(and_domains(override).map(searched_field));
  taken.delete(undefined);
  return and_domains(
    override,
    and_domains(base).filter(item => !taken.has(searched_field(item))),
  );
}
