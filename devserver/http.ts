import type { IncomingMessage } from 'node:http';
import { read_literal } from './db/literal.ts';
import type { Session, World } from './world.ts';

export type Values = { [name: string]: any };

/** The parts of a request that the server reads. */
export type Asked = Pick<IncomingMessage, 'method' | 'headers'> & AsyncIterable<Uint8Array>;

/** One request as the handlers see it. */
export interface Call {
  method: string;
  /** Path below `/app/v1`. */
  path: string;
  /** Parts of the path that the route names, such as `:id`. */
  params: { [name: string]: string };
  /** The arguments of the query and the body together, decoded. */
  args: Values;
  headers: IncomingMessage['headers'];
  /** `http://host:port` as the client sees it. */
  origin: string;
  world: World;
  /** The session of the signed-in user. Open routes have none, so their handlers must not read it. */
  session: Session;
}

/** A response with a status, type or headers of its own. For plain JSON, handlers return the value itself. */
export class Answer {
  constructor(
    readonly status: number,
    readonly body: string | Uint8Array | undefined,
    readonly headers: { [name: string]: string } = {},
  ) {}
}

/** Thrown by a handler to refuse a request. Clients show the text of `error` to the user. */
export class Refusal extends Error {
  readonly body: Values;
  constructor(
    readonly status: number,
    body: Values | string,
  ) {
    const values = typeof body === 'string' ? { error: body } : body;
    super(String(values.error ?? status));
    this.body = values;
  }
}

export const not_found = (what = 'Not found') => new Refusal(404, what);

export const json = (value: unknown, status = 200) =>
  new Answer(status, JSON.stringify(value ?? null), { 'content-type': 'application/json' });

/** A value as text that is safe within HTML and XML. */
export const escaped = (value: unknown) =>
  String(value ?? '').replace(/[<>&"]/g, sign => `&#${sign.charCodeAt(0)};`);

export function file(name: string, type: string, content: string | Uint8Array) {
  return new Answer(200, content, { 'content-type': type, 'x-filename': encodeURIComponent(name) });
}

function read_argument(text: string): unknown {
  if (text === 'None') return null;
  if (text === 'true') return true;
  if (text === 'false') return false;
  if (!/^\s*[[{]/.test(text)) return text;
  try {
    return read_literal(text);
  } catch {
    return text; // a search for "[draft" is a plain text
  }
}

export function read_query(query: URLSearchParams): Values {
  return Object.fromEntries([...query].map(([name, text]) => [name, read_argument(text)]));
}

/** Reads an argument that is a list or an object. It may arrive as text. */
export function structured<T>(value: unknown, otherwise: T): T {
  if (typeof value === 'string') {
    try {
      return (read_literal(value) as T) ?? otherwise;
    } catch {
      return otherwise;
    }
  }
  return value && typeof value === 'object' ? (value as T) : otherwise;
}

export async function read_body(request: AsyncIterable<Uint8Array>): Promise<Values> {
  const parts: Uint8Array[] = [];
  for await (const part of request) parts.push(part);
  const text = Buffer.concat(parts).toString('utf8');
  if (!text) return {};
  try {
    const body = JSON.parse(text);
    return body && typeof body === 'object' ? body : {};
  } catch {
    throw new Refusal(400, 'The request is no JSON');
  }
}
