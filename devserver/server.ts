import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { api_routes, dev_routes } from './api/index.ts';
import { type ActiveFault, play } from './faults.ts';
import { Answer, type Asked, type Call, json, Refusal, read_body, read_query } from './http.ts';
import { in_their_way, refused_in_their_way } from './other-ways/index.ts';
import { Router } from './router.ts';
import { app_file } from './static.ts';
import { SyncEndpoint } from './sync/endpoint.ts';
import { is_shared, with_states } from './views/index.ts';
import { World } from './world.ts';

/**
 * The address for clients of a server that listens on `host`. If it listens everywhere, this is the
 * computer's address in its network.
 */
function reachable_at(host: string): string {
  if (host !== '0.0.0.0' && host !== '::') return host.includes(':') ? `[${host}]` : host;
  const addresses = Object.values(networkInterfaces()).flatMap(list => list ?? []);
  return addresses.find(({ family, internal }) => family === 'IPv4' && !internal)?.address ?? 'localhost';
}

export interface ServerOptions {
  /** Default: any free port. */
  port?: number;
  /** Default: "127.0.0.1", which only this computer reaches. */
  host?: string;
  /** Folder of the built app, served on the same address. */
  dist?: string;
  /**
   * Folder of the built browser host. It is served on the next port or any free one: on the same address, it
   * and the app would share the browser's storage and end each other's sessions.
   */
  browser_dist?: string;
  /** The day, "YYYY-MM-DD", from which the dates of the sample records are counted. Default: today. */
  today?: string;
}

export interface DevServer {
  url: string;
  port: number;
  /** Address of the browser host, if `browser_dist` is given. */
  browser_url?: string;
  close(): Promise<void>;
  /** The server's data and state, for tests in the same process. */
  world: World;
  sync: SyncEndpoint;
  /** Handles a request without the network, for tests that send thousands of them. */
  work(request: Asked, url: URL): Promise<Answer>;
}

const api = '/app/v1';
const cors = {
  'access-control-allow-origin': '*',
  'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
  'access-control-allow-headers':
    'authorization, content-type, accept, pragma, cache-control, x-auth-couchdb-token',
  'access-control-expose-headers': 'x-filename, content-type',
  'access-control-max-age': '600',
};

function send(response: ServerResponse, answer: Answer) {
  response.writeHead(answer.status, { ...cors, 'cache-control': 'no-store', ...answer.headers });
  response.end(answer.body);
}

/** Sends the headers and half of the body, then cuts the connection. */
function break_off(response: ServerResponse, { status, body = '', headers }: Answer) {
  response.writeHead(status, { ...cors, ...headers, 'content-length': body.length });
  response.write(body.slice(0, body.length / 2), () => response.destroy());
}

/** Lets the request be handled, but cuts the connection instead of sending the response. */
function lose_answer(request: IncomingMessage, response: ServerResponse) {
  response.write = () => true;
  response.end = () => {
    request.socket.destroy();
    return response;
  };
}

export async function start_server(options: ServerOptions = {}): Promise<DevServer> {
  const world = new World(options.today);
  const business = new Router(api_routes);
  const controls = new Router(dev_routes);
  const sync = new SyncEndpoint(world);

  async function work(request: Asked, url: URL): Promise<Answer> {
    const method = request.method ?? 'GET';
    const for_business = url.pathname.startsWith(`${api}/`);
    const path = for_business ? url.pathname.slice(api.length) : url.pathname;
    let call: Call | undefined;
    try {
      const { route, params } = (for_business ? business : controls).find(method, path);
      const query = read_query(url.searchParams);
      const args =
        method === 'GET' || method === 'DELETE' ? query : { ...query, ...(await read_body(request)) };
      const is_shared_read = path === '/data/get' && is_shared(args.view_id);
      const session =
        (route.open ? undefined : world.session_of(request.headers.authorization, args)) ??
        (is_shared_read ? world.guest : undefined);
      if (!route.open && !session) throw new Refusal(401, 'Please sign in');
      call = {
        method,
        path,
        params,
        args,
        headers: request.headers,
        origin: url.origin,
        world,
        session: session!,
      };
      const own = await route.handler(call);
      if (own instanceof Answer) return own;
      const result = in_their_way(own, call, route);
      if (result instanceof Answer) return result;
      return result === undefined ? new Answer(204, undefined) : json(with_states(result, session?.lang));
    } catch (error) {
      if (error instanceof Refusal) return json(refused_in_their_way(error.body, call), error.status);
      if (error instanceof URIError) return json({ error: 'Unreadable address' }, 400);
      console.error(`${method} ${path}:`, error);
      return json({ error: 'The server failed' }, 500);
    }
  }

  async function serve(request: IncomingMessage, response: ServerResponse, dist?: string) {
    const method = request.method ?? 'GET';
    const url = new URL(request.url ?? '/', `http://${request.headers.host ?? 'localhost'}`);
    const is_api = url.pathname.startsWith(`${api}/`);
    const is_sync = url.pathname.startsWith('/sync/');
    const is_control = url.pathname.startsWith('/__dev/') || url.pathname.startsWith('/mid/');
    // Each request gets its own connection. If a reused connection is cut, browsers silently repeat the
    // request: its work would be done twice, or the test's fault would go unseen.
    response.setHeader('connection', 'close');
    if (method === 'OPTIONS') return send(response, new Answer(204, undefined));
    if (!is_api && !is_control && !is_sync) {
      if (!dist) return send(response, new Answer(404, 'No app is served here'));
      return send(response, await app_file(dist, url.pathname));
    }
    const is_late = () => world.is_left_behind(request.headers.authorization);
    if (is_late()) return;
    const path = is_api ? url.pathname.slice(api.length) : url.pathname;
    let active: ActiveFault | undefined;
    if (!is_control) {
      world.requests.push({ method, path, query: url.search });
      if (world.requests.length > 5000) world.requests.splice(0, 1000);
      active = world.faults.take(method, path, url.search);
    }
    const { fault, hold } = active ?? {};
    // A synchronisation writes its response itself, so only its request can be held back.
    const held = is_sync ? 'request' : hold?.part;
    if (held === 'request') await hold?.wait();
    const played = fault && (await play(fault));
    const answer = played ?? (is_sync ? undefined : await work(request, url));
    if (held === 'response') await hold?.wait();
    if (is_late()) return;
    if (answer === 'drop') return void request.socket.destroy();
    if (!answer) {
      for (const [name, value] of Object.entries(cors)) response.setHeader(name, value);
      if (fault?.drop === 'after') lose_answer(request, response);
      return sync.serve(request, response);
    }
    if (fault?.drop === 'after') return void request.socket.destroy();
    if (fault?.drop === 'within') return break_off(response, answer);
    send(response, answer);
  }

  const host = options.host ?? '127.0.0.1';
  async function listen(port: number, dist?: string) {
    const server = createServer((request, response) => {
      serve(request, response, dist).catch(error => {
        console.error(error);
        if (!response.headersSent) send(response, json({ error: 'The server failed' }, 500));
        else response.destroy();
      });
    });
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(port, host, resolve);
    });
    return server;
  }
  const servers = [await listen(options.port ?? 0, options.dist)];
  if (options.browser_dist) {
    const port = options.port ? options.port + 1 : 0;
    // If another program uses the next port, any free one will do.
    servers.push(await listen(port, options.browser_dist).catch(() => listen(0, options.browser_dist)));
  }
  const shown = reachable_at(host);
  const ports = servers.map(server => (server.address() as AddressInfo).port);
  const [url, browser_url] = ports.map(port => `http://${shown}:${port}`);
  return {
    url: url!,
    port: ports[0]!,
    browser_url,
    world,
    sync,
    work,
    close: async () => {
      sync.close();
      for (const server of servers)
        await new Promise<void>(resolve => {
          server.close(() => resolve());
          server.closeAllConnections();
        });
    },
  };
}
