/** What JSON can hold. Server objects are read by many hands, so members stay open. */
export type Json = unknown;

export type Clause = [field: string, operator: string, value: Json, ...rest: Json[]];
/** A search domain: clauses and nested domains, headed by "AND" or "OR" or by nothing. */
export type Domain = (Clause | Domain | 'AND' | 'OR')[];
