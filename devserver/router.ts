import { type Call, not_found } from './http.ts';

export type Handler = (call: Call) => unknown;

/** `open` routes need no session. A part that begins with ":" stands for any text but an empty one. */
export interface Route {
  method: string;
  pattern: string;
  handler: Handler;
  open: boolean;
}

/** Routes of one path prefix, written as `{'GET /view/fields': handler}`. */
export function routes(table: Record<string, Handler>, open = false): Route[] {
  return Object.entries(table).map(([entry, handler]) => {
    const [method, pattern] = entry.split(' ') as [string, string];
    return { method, pattern, handler, open };
  });
}

function match(pattern: string, path: string): Record<string, string> | undefined {
  const wanted = pattern.split('/');
  const given = path.split('/');
  if (wanted.length !== given.length) return;
  const params: Record<string, string> = {};
  for (const [index, part] of wanted.entries()) {
    const text = given[index] ?? '';
    if (part.startsWith(':') && text) params[part.slice(1)] = decodeURIComponent(text);
    else if (part !== text) return;
  }
  return params;
}

export class Router {
  constructor(private readonly table: Route[]) {}

  /** The first route that fits: put fixed paths before those with names. */
  find(method: string, path: string): { route: Route; params: Record<string, string> } {
    for (const route of this.table) {
      if (route.method !== method) continue;
      const params = match(route.pattern, path);
      if (params) return { route, params };
    }
    throw not_found();
  }
}
