/** Any JSON value. Members of server objects are `unknown`, so that each reader checks them. */
export type Json = unknown;

export type Clause = [field: string, operator: string, value: Json, ...rest: Json[]];
/** A search domain: clauses and nested domains, headed by "AND" or "OR" or by nothing. */
export type Domain = (Clause | Domain | 'AND' | 'OR')[];
