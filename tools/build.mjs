// Shared by `npm start`, `npm test` and the benchmarks: installs packages, builds the app and the development server.
import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)));
const at = (...parts) => path.join(root, ...parts);

/** Installs the locked packages when they are missing or the lock file has changed since. */
export function ensure_packages() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Node.js 20.19 or newer is needed, this is ${process.versions.node}.`);
    process.exit(1);
  }
  const mark = at('node_modules', '.installed');
  const lock = createHash('sha256')
    .update(readFileSync(at('package-lock.json')))
    .digest('hex');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing packages...');
  // `npm ci` deletes node_modules first, so a changed lock file is quicker with `npm install`.
  execFileSync(
    'npm',
    [existsSync(at('node_modules')) ? 'install' : 'ci', '--no-audit', '--no-fund', '--loglevel=error'],
    {
      cwd: root,
      stdio: 'inherit',
      shell: process.platform === 'win32',
    },
  );
  writeFileSync(mark, lock);
}

/** Runs a command quietly; its output is shown only when it fails. */
export function run(command, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd: root,
      stdio: ['ignore', 'pipe', 'pipe'],
      ...options,
      env: { ...process.env, ...options.env },
    });
    let output = '';
    child.stdout.on('data', text => (output += text));
    child.stderr.on('data', text => (output += text));
    child.on('error', reject);
    child.on('exit', code =>
      code === 0
        ? resolve(output)
        : reject(new Error(`${command} ${args.join(' ')} ended with ${code}\n${output}`)),
    );
  });
}

function sources_mark() {
  const hash = createHash('sha256');
  const add = file => hash.update(`${file}:${statSync(at(file)).mtimeMs};`);
  for (const top of ['core', 'src'])
    for (const name of readdirSync(at(top), { recursive: true }).sort())
      if (/\.\w+$/.test(name) && !/\.test\.tsx?$/.test(name)) add(path.join(top, name));
  for (const file of ['package-lock.json', 'app.json', 'babel.config.js']) add(file);
  return hash.digest('hex');
}

/** Builds the app for a platform, unless the sources are unchanged since the last build. */
async function export_app(platform, folder, ...options) {
  const target = path.resolve(root, folder);
  const mark_file = path.join(target, '.sources');
  const mark = sources_mark();
  const is_build = existsSync(mark_file);
  if (is_build && readFileSync(mark_file, 'utf8') === mark) return target;
  // The export deletes all files of its folder first.
  if (!is_build && existsSync(target) && readdirSync(target).length)
    throw new Error(
      `The app must be built into a new or empty folder, but ${target} holds other files. ` +
        'If they are left from an interrupted build, delete them.',
    );
  if (platform === 'web') console.log('Building the app (half a minute the first time)...');
  const expo = at('node_modules', 'expo', 'bin', 'cli');
  await run(process.execPath, [expo, 'export', '--platform', platform, '--output-dir', target, ...options], {
    env: { EXPO_OFFLINE: '1', CI: '1', EXPO_NO_TELEMETRY: '1' },
  });
  writeFileSync(mark_file, mark);
  return target;
}

export const build_app = folder => export_app('web', folder);

/** Builds the app for Android or iOS as JavaScript, for the journeys in `phone/`. */
export const build_phone_app = system =>
  export_app(system, path.join('.cache', 'phone', system), '--no-bytecode', '--no-minify');

/** Compiles a phone's app as its release does: the phone's engine doesn't know all of JavaScript. */
export async function compile_phone_app(folder) {
  const file = readdirSync(folder, { recursive: true }).find(name => name.endsWith('.js'));
  const machine = { linux: 'linux64-bin', darwin: 'osx-bin', win32: 'win64-bin' }[process.platform];
  const compiler = at('node_modules', 'hermes-compiler', 'hermesc', machine, 'hermesc');
  const compiled = path.join(folder, 'app.hbc');
  await run(compiler, ['-w', '-emit-binary', '-out', compiled, path.join(folder, file)]);
  rmSync(compiled);
}

/** Builds the pages of browser/. */
export async function build_browser_host(folder) {
  const { build } = await import('esbuild');
  const outdir = path.resolve(root, folder);
  await build({
    entryPoints: [at('browser', 'main.tsx')],
    outdir,
    bundle: true,
    // Puts the script engine into a file of its own, which is loaded when a view has scripts.
    splitting: true,
    format: 'esm',
    target: 'es2022',
    jsx: 'automatic',
    minify: true,
    sourcemap: true,
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'warning',
  });
  copyFileSync(at('browser', 'index.html'), path.join(outdir, 'index.html'));
  return outdir;
}

/** Bundles the development server into one file for Node.js. */
export async function bundle_server() {
  const { build } = await import('esbuild');
  mkdirSync(at('.cache'), { recursive: true });
  const outfile = at('.cache', `devserver-${process.pid}.mjs`);
  await build({
    entryPoints: [at('devserver', 'main.ts')],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    sourcemap: 'inline',
    logLevel: 'warning',
  });
  return outfile;
}
