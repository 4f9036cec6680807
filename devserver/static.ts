/*
 * Turns the path of a url into an answer with the bytes of a file below `folder`, a content type
 * chosen by extension, and a cache rule. A path that matches no file gets `index.html` if it has
 * no extension, and 404 if it has one: `/orders/12` opens the app, a missing `/logo.png` fails.
 */
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { Answer } from './http.ts';

const types: { [name: string]: string } = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.ttf': 'font/ttf',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/** Reads a file of the built app. Other paths are pages inside the app, so they get "index.html". */
export async function app_file(folder: string, url_path: string): Promise<Answer> {
  const root = path.resolve(folder);
  let wanted: string;
  try {
    // `decodeURIComponent` throws on malformed escapes such as `%zz`, hence the 400 below.
    wanted = path.join(root, path.normalize(decodeURIComponent(url_path)));
  } catch {
    return new Answer(400, 'Unreadable address');
  }
  // The separator after `root` matters: without it, `/srv/app2/x` would count as inside
  // `/srv/app`.
  const inside = wanted.startsWith(root + path.sep) && existsSync(wanted) && statSync(wanted).isFile();
  if (!inside && path.extname(url_path)) return new Answer(404, 'Not found');
  const name = inside ? wanted : path.join(root, 'index.html');
  if (!existsSync(name)) return new Answer(404, `The app is not built: no index.html in ${folder}`);
  // Browsers may keep files under `_expo/static` for a year without asking. They must check all
  // others again, `index.html` included, so a new build shows up.
  const hashed = name.includes(`${path.sep}_expo${path.sep}static${path.sep}`);
  return new Answer(200, await readFile(name), {
    'content-type': types[path.extname(name).toLowerCase()] ?? 'application/octet-stream',
    'cache-control': hashed ? 'public, max-age=31536000, immutable' : 'no-cache',
  });
}
