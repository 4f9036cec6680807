// `npm start`: installs what is missing, builds the app for the browser and serves it with the development server.
// The browser host gets the next port. PORT, HOST and DIST (the folder of the built app) can be set.
import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { build_app, build_browser_host, bundle_server, ensure_packages, root } from './build.mjs';

ensure_packages();
const dist = process.env.DIST ?? 'dist';
await build_app(dist).catch(error => {
  console.error(error.message);
  process.exit(1);
});
const browser_dist = await build_browser_host('.cache/browser');
const entry = await bundle_server();

const server = spawn(process.execPath, ['--enable-source-maps', entry], {
  cwd: root,
  stdio: 'inherit',
  env: { PORT: '5001', ...process.env, DIST: dist, BROWSER_DIST: browser_dist },
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => server.kill(signal));
server.on('exit', code => {
  rmSync(entry, { force: true });
  process.exit(code ?? 0);
});
