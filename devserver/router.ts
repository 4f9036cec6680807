import { type Call, not_found } from './http.ts';

export type Handler = (call: Call) => unknown;

/** A path with its handler. A part of `pattern` such as ":id" matches any text. `open` needs no session. */
export interface Route {
  method: string;
  pattern: string;
  handler: Handler;
  open: boolean;
}

/** Makes routes from a table such as `{'GET /view/fields': handler}`. */
export function routes(table: { [name: string]: Handler }, open = false): Route[] {
  return Object.entries(table).map(([entry, handler]) => {
    const [method, pattern] = entry.split(' ') as [string, string];
    return { method, pattern, handler, open };
  });
}

function match(pattern: string, path: string): { [name: string]: string } | undefined {
  const wanted = pattern.split('/');
  const given = path.split('/');
  if (wanted.length !== given.length) return;
  const params: { [name: string]: string } = {};
  for (const [index, part] of wanted.entries()) {
    const text = given[index] ?? '';
    if (part.startsWith(':') && text) params[part.slice(1)] = decodeURIComponent(text);
    else if (part !== text) return;
  }
  return params;
}

export class Router {
  constructor(private readonly table: Route[]) {}

  /** The first route that matches, so the table must list "/teams/new" before "/teams/:id". */
  find(method: string, path: string): { route: Route; params: { [name: string]: string } } {
    for (const route of this.table) {
      if (route.method !== method) continue;
      const params = match(route.pattern, path);
      if (params) return { route, params };
    }
    throw not_found();
  }
}
