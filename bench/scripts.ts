/**
 * Measures scripts of views. Phones interpret JavaScript, so Node.js does the same here. To compare versions of the
 * app, name their folders: `node tools/bench.mjs scripts` with `ROOTS=../before:.` measures both in one run.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';

for (const root of (process.env.ROOTS ?? '.').split(':').map((folder: string) => path.resolve(folder))) {
  const outfile = path.join(root, '.cache', `interpreted-scripts-${process.pid}.mjs`);
  mkdirSync(path.dirname(outfile), { recursive: true });
  try {
    await build({
      entryPoints: ['bench/scripts/interpreted.ts'],
      outfile,
      bundle: true,
      platform: 'node',
      format: 'esm',
      target: 'es2022',
      packages: 'external',
      plugins: [
        {
          name: 'core-of-this-root',
          setup({ onResolve, resolve }) {
            onResolve({ filter: /^\.\.\/\.\.\/core/ }, ({ path: name, kind }) =>
              resolve(`./${name.slice('../../'.length)}`, { kind, resolveDir: root }),
            );
          },
        },
      ],
    });
    console.log(root);
    execFileSync(process.execPath, ['--jitless', outfile], { stdio: 'inherit' });
  } finally {
    rmSync(outfile, { force: true });
  }
}
