/*
 * Turns a search state into the query of an address and back. `createUrl` goes through the members
 * of the state, lets `writers` turn each into text and joins the results. `extractFilters` starts
 * from an empty state and hands each entry with a known key to `readers`, which change that state
 * in place; other entries become clauses on a field. Both directions rely on the form
 * "operator;value", so a change to one side needs the same change on the other.
 */
import type { Order, SearchState } from '../../screens/types';
import type { Clause, Domain } from '../types';

/** The search state that a browser address carries. */
interface UrlSearchState extends SearchState {
  current_search: Clause[];
  order: Order;
  group_by: string[];
  action_params: Clause[];
  knowledge?: { mode: 'docs' | 'dossier' | null; path: string | null };
  workspace?: { open?: string; line?: string };
}

/** Decodes a part of an address. A text with a stray "%" is returned as it is. */
export function url_decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const value_text = (value: unknown) => (Array.isArray(value) ? `[${value.join(',')}]` : String(value));
/**
 * 0 and false count as values, so the clause "qty", "=", 0 is written as "qty==;0&".
 */
const has_value = (value: unknown) => value !== undefined && value !== '';

function search_text(clauses: Clause[] | undefined) {
  // A clause without a value becomes "name=&". It has no semicolon, so `extractFilters` doesn't
  // turn it back into a clause.
  return (clauses ?? [])
    .map(([field, operator, value]) =>
      has_value(value) ? `${field}=${operator};${value_text(value)}&` : `${field}=&`,
    )
    .join('');
}

/** Writes one `_ap` entry for each parameter, as `read_parameter` expects. */
function parameters_text(parameters: Clause[] | undefined) {
  // Unlike in `search_text`, a parameter without a value keeps its operator: "_ap=party;=;&" is
  // read back with an empty text as its value.
  return (parameters ?? [])
    .map(
      ([field, operator, value]) => `_ap=${field};${operator};${has_value(value) ? value_text(value) : ''}&`,
    )
    .join('');
}

/**
 * The keys are member names of the state. Members without a writer, such as `group_by`, add
 * nothing to the query.
 */
const writers = new Map<string, (state: Partial<UrlSearchState>) => string>([
  ['current_search', state => search_text(state.current_search)],
  ['action_params', state => parameters_text(state.action_params)],
  ['order', ({ order }) => (order?.length ? `_order=${order.flat().join(',')}&` : '')],
  ['action_id', ({ action_id }) => (action_id ? `_action_id=${action_id}&` : '')],
]);

/** The search state as a query, with the entries in the order of the state's members. Values are not URL-encoded. */
export function createUrl(state: Partial<UrlSearchState>): string {
  // A state with the clause "state", "=", "done" and then action 5 gives
  // "?state==;done&_action_id=5&". An empty state gives just "?".
  return `?${Object.keys(state)
    .map(name => writers.get(name)?.(state) ?? '')
    .join('')}`;
}

function read_value(text: string): string | string[] {
  // "[1,2]" becomes the texts "1" and "2", not numbers, and "[]" becomes an empty list. Text
  // without both brackets stays a text.
  if (!text.startsWith('[') || !text.endsWith(']')) return text;
  const inner = text.replace('[', '').replace(']', '');
  return inner ? inner.split(',') : [];
}

/** Field names and directions alternate: "name,ASC,date,DESC" is two pairs. */
function read_order(text: string): Order {
  const items = text.split(',');
  const pairs: Order = [];
  for (let at = 0; at < items.length; at += 2) {
    // A missing direction, or one other than "desc" in any case, counts as ascending.
    pairs.push([items[at], items[at + 1]?.toUpperCase() === 'DESC' ? 'DESC' : 'ASC']);
  }
  return pairs;
}

/** Reads "field;operator;value". The value may itself contain semicolons. */
function read_parameter(state: UrlSearchState, text: string) {
  const [field, operator, ...value] = text.split(';');
  // "party;=;a;b" gives the value "a;b". Text without a semicolon has no operator and is dropped.
  if (operator !== undefined) state.action_params.push([field, operator, value.join(';')]);
}

function read_custom_filter(text: string): Domain | undefined {
  try {
    // Undoes the URL variant of base64, where "-" and "_" stand for "+" and "/". The padding can
    // go, because `atob` doesn't require it.
    const bytes = atob(text.replace(/-/g, '+').replace(/_/g, '/').replace(/=+$/, ''));
    // `atob` gives one character per byte. Writing each byte as "%xx" lets `decodeURIComponent`
    // join UTF-8 sequences: the bytes c3 and a9 become "%c3%a9" and then "é".
    const escaped = Array.from(bytes, byte => `%${byte.charCodeAt(0).toString(16).padStart(2, '0')}`).join(
      '',
    );
    const filter = JSON.parse(decodeURIComponent(escaped));
    // Valid JSON that isn't a list also falls through to the warning.
    if (Array.isArray(filter)) return filter;
  } catch {
    // reported below
  }
  console.warn('extractFilters: bad _custom_filter');
  return undefined;
}

/**
 * Creates the group on first use, so "kv" and "kvpath" can come in either order, and the member
 * stays absent when neither occurs.
 */
const knowledge = (state: UrlSearchState) => (state.knowledge ??= { mode: null, path: null });
const workspace = (state: UrlSearchState) => (state.workspace ??= {});

/**
 * Keys listed here are reserved: a searched field of the same name would not become a clause.
 * "_ap" adds to a list and may repeat, while a repeated "_order" or "_group_by" overwrites the
 * earlier one.
 */
const readers = new Map<string, (state: UrlSearchState, text: string) => void>([
  ['_ap', read_parameter],
  ['_order', (state, text) => (state.order = read_order(text))],
  ['_group_by', (state, text) => (state.group_by = text.split(','))],
  ['_action_id', (state, text) => (state.action_id = Number.parseInt(text, 10))],
  ['_chat', (state, text) => (state.chat_session = text)],
  ['_hi', (state, text) => (state.human_input_token = text)],
  ['kv', (state, text) => (knowledge(state).mode = text === 'docs' || text === 'dossier' ? text : null)],
  ['kvpath', (state, text) => (knowledge(state).path = text || null)],
  ['ws_open', (state, text) => (workspace(state).open = text)],
  ['ws_line', (state, text) => (workspace(state).line = text)],
  [
    '_custom_filter',
    (state, text) => {
      const filter = read_custom_filter(text);
      if (filter) state.custom_filter = filter;
    },
  ],
]);

/** Reads the search state from the decoded query entries of an address. */
export function extractFilters(entries: Iterable<readonly [string, string]>): UrlSearchState {
  const state: UrlSearchState = { current_search: [], order: [], group_by: [], action_params: [] };
  for (const [key, text] of entries) {
    const read = readers.get(key);
    if (read) {
      read(state, text);
      continue;
    }
    const split = text.indexOf(';');
    if (split < 0) continue; // no operator: not a clause
    // For the key "state" and the text "=;done", the split is at 1, which gives the operator "="
    // and the value "done". Only the first semicolon separates, so the value may contain more.
    state.current_search.push([
      key,
      text.slice(0, split),
      read_value(text.slice(split + 1)),
    ] satisfies Clause);
  }
  return state;
}
