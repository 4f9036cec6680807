// `node tools/bench.mjs NAME` runs the benchmark bench/NAME.ts; without a name, all of them.
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { root } from './build.mjs';

const all = readdirSync(path.join(root, 'bench'))
  .filter(file => file.endsWith('.ts'))
  .map(file => file.slice(0, -3));
const names = process.argv.length > 2 ? process.argv.slice(2) : all;

for (const name of names) {
  if (!all.includes(name)) {
    console.error(`There is no bench/${name}.ts. There are: ${all.join(', ')}`);
    process.exit(1);
  }
  // The bundle lies one folder below the root, as bench/ does, so that its relative paths still hold.
  const outfile = path.join(root, '.cache', `bench-${name}-${process.pid}.mjs`);
  mkdirSync(path.dirname(outfile), { recursive: true });
  try {
    await build({
      entryPoints: [path.join(root, 'bench', `${name}.ts`)],
      outfile,
      bundle: true,
      platform: 'node',
      format: 'esm',
      target: 'es2022',
      packages: 'external',
      external: ['../tools/*'],
    });
    await import(pathToFileURL(outfile).href);
  } finally {
    rmSync(outfile, { force: true });
  }
}
