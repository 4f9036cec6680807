/*
 * Converts between the ways to name a root or a file in it: kind and id, a key such as "m:12", a
 * path such as "m:12/src/a.py", and a link to the workspace. Building and parsing both answer null
 * for anything they don't recognize, so callers test for null instead of catching errors. Most
 * inputs are typed `unknown`, because they may come from links or from the host.
 */
import type { SearchState, ViewDefinition } from '../../screens/types';
import type { Connection } from '../../session/connection/connection';
import { normalize_path } from '../files/paths';

/** Identifies a root, which is the code of one model or package: "m:12", "p:3". */
export type WorkspaceRootKey = string;
/** A file in a root: "m:12/tests/a.py". */
export type WorkspacePath = string;
export type RootKind = 'model' | 'package';

interface ParsedRootKey {
  kind: RootKind;
  id: number;
}
export interface ParsedWorkspacePath extends ParsedRootKey {
  key: WorkspaceRootKey;
  rel: string;
}
export interface WorkspaceOpenRequest {
  key: WorkspaceRootKey;
  line: number | null;
}

/**
 * A Map finds only its own entries. A plain object would also answer to inherited names such as
 * "constructor".
 */
const short_forms = new Map<unknown, string>([
  ['model', 'm'],
  ['package', 'p'],
]);
/**
 * A plain object will do here, since the pattern in `parseRootKey` lets only "m" and "p" through.
 */
const kinds: { [name: string]: RootKind } = { m: 'model', p: 'package' };
const prefixes = new Map<unknown, string>([
  ['model', '/portal-models'],
  ['package', '/package'],
]);

export function rootKey(kind: unknown, id: unknown): WorkspaceRootKey | null {
  const short = short_forms.get(kind);
  return short && id !== null && id !== undefined ? `${short}:${id}` : null;
}

/**
 * The pattern covers the whole text, so spaces, signs and anything after the digits are refused.
 * Leading zeros are dropped from the id: "m:007" gives 7.
 */
export function parseRootKey(key: string | null | undefined): ParsedRootKey | null {
  const [, short, digits] = /^([mp]):([0-9]+)$/.exec(key ?? '') ?? [];
  return short && digits ? { kind: kinds[short], id: Number.parseInt(digits, 10) } : null;
}

export const normalizeRel = normalize_path;

export function wsPath(kind: unknown, id: unknown, path?: unknown): WorkspacePath | null {
  const key = rootKey(kind, id);
  const rel = normalizeRel(path);
  // Without a relative path the result is the bare key, which `parseWsPath` reads back with an
  // empty `rel`. If the key is null, so is the result.
  return key && rel ? `${key}/${rel}` : key;
}

export function parseWsPath(path: unknown): ParsedWorkspacePath | null {
  if (typeof path !== 'string' || !path) return null;
  const slash = path.indexOf('/');
  const key = slash < 0 ? path : path.slice(0, slash);
  const root = parseRootKey(key);
  // `key` is the text as given, while `id` is the parsed number.
  return root && { key, ...root, rel: slash < 0 ? '' : path.slice(slash + 1) };
}

export const urlPrefixFor = (kind: unknown): string | null => prefixes.get(kind) ?? null;

/** The host's route to the workspace; null if the user has no access. */
export function devWorkspaceRoute(connection: Connection | null | undefined): ViewDefinition | null {
  const view = connection?.routes.find(({ type }) => type === 'dev_workspace');
  const route = view && connection?.getRouteById(view.id);
  // Links are built by appending a query to this path, so a route whose path doesn't start with a
  // slash is treated as no route.
  return route && typeof route.path === 'string' && route.path.startsWith('/') ? route : null;
}

export function devWorkspacePath(
  connection: Connection | null | undefined,
  kind: unknown,
  id: unknown,
  line: number | null = null,
): string | null {
  const route = devWorkspaceRoute(connection);
  const key = rootKey(kind, id);
  if (!route || !key) return null;
  const link = `${route.path}?ws_open=${encodeURIComponent(key)}`;
  return line ? `${link}&ws_line=${Math.trunc(line)}` : link;
}

/** The root and the line that a link asks to open. `link` comes from `extractFilters`. */
export function request_in(link: SearchState['workspace']): WorkspaceOpenRequest | null {
  const key = link?.open;
  if (!key || !parseRootKey(key)) return null;
  // `parseInt` reads leading digits and ignores the rest: "40abc" gives 40. Text without any gives
  // NaN, which becomes null, and the root still opens.
  const line = Number.parseInt(link.line ?? '', 10);
  return { key, line: Number.isNaN(line) ? null : line };
}

/** The root and the line that the query of a URL asks to open. */
export function readOpenRequest(search: string | null | undefined): WorkspaceOpenRequest | null {
  const query = new URLSearchParams(search ?? '');
  return request_in({ open: query.get('ws_open') ?? '', line: query.get('ws_line') ?? '' });
}
