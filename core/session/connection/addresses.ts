import { environment } from '../../expr/environment';
import type { SearchState } from '../../screens/types';
import { currentOrigin } from '../storage';
import type { RequestArgs } from '../types';
import type { Connection } from './connection';

export function getPath(connection: Connection, path: string): string | false {
  return connection.api_path ? connection.api_path + path : false;
}

export function getBasePath(connection: Connection): string {
  return environment() === 'web' ? (currentOrigin() ?? '') : connection.base_path;
}

/** The full address of an API path. A browser adds the page's origin, unless the API's address names a server. */
export function getFullPath(connection: Connection, path: string): string | false {
  const address = getPath(connection, path);
  if (!address || environment() !== 'web' || /^https?:\/\//i.test(address)) return address;
  return (currentOrigin() ?? '') + address;
}

/** JSON with Python's `None` in place of null, as the server expects. Texts such as "nullable" stay unchanged. */
function python_text(value: object): string {
  const json = JSON.stringify(value);
  return json.replace(/"(?:[^"\\]|\\.)*"|null/g, part => (part === 'null' ? 'None' : part));
}

export function serializeQueryArgs(args: RequestArgs | null | undefined): { [name: string]: string } {
  const query: { [name: string]: string } = {};
  for (const [name, value] of Object.entries(args ?? {})) {
    if (value === '' || value === undefined) continue;
    if (value === null || value === 'null') query[name] = 'None';
    else query[name] = typeof value === 'object' ? python_text(value) : String(value);
  }
  return query;
}

export function createQuery(args: RequestArgs): string {
  const parts = Object.entries(serializeQueryArgs(args));
  return `?${parts.map(([name, value]) => `${encodeURIComponent(name)}=${encodeURIComponent(value)}&`).join('')}`;
}

/** Encodes only characters that would end or change the value, so that the address stays readable. */
const encoded = (value: unknown) => String(value).replace(/[&#%+]/g, encodeURIComponent);

function clause_text(operator: string, value: unknown): string {
  if (value === '' || value === undefined) return '';
  return `${operator};${Array.isArray(value) ? `[${value.map(encoded).join(',')}]` : encoded(value)}`;
}

const list = (value: unknown) => (Array.isArray(value) ? value : []);

/** The search state as the query of a screen's own address. */
export function createUrl(state: SearchState): string {
  let url = '?';
  for (const [key, value] of Object.entries(state)) {
    if (key === 'search') {
      for (const [field, operator, operand] of list(value)) {
        url += `${field}=${clause_text(operator, operand)}&`;
      }
    } else if (key === 'action_params') {
      // `extractFilters` expects one entry for each parameter.
      for (const [field, operator, operand] of list(value)) {
        url += `_ap=${field};${clause_text(operator, operand)}&`;
      }
    } else if (key === 'order' || key === 'group_by') {
      if (list(value).length) url += `_${key}=${list(value).flat().join(',')}&`;
    } else if (key === 'action_id' && value) {
      url += `_action_id=${value}&`;
    }
  }
  return url;
}
