// Builds core/expr/scripts/quickjs.bundle.js: the script engine as one plain file, which Metro can read.
// Run it after an update of the engine's two packages.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';
import { root } from './build.mjs';

const packages = ['quickjs-emscripten-core', '@jitl/quickjs-asmjs-mjs-release-sync'];
const made_of = packages.map(name => {
  const { version, license } = JSON.parse(
    readFileSync(path.join(root, 'node_modules', name, 'package.json')),
  );
  return `${name}@${version} (${license})`;
});

/**
 * Adds limits of time and memory that the engine lacks. The engine checks its time limit between a script's statements,
 * but a single call of a built-in function can run for years. So each loop of the compiled engine counts its turns, and
 * checks the clock after a million. The engine's memory limit doesn't count the size of single blocks, so its whole heap
 * is limited.
 */
function watched(text) {
  let loops = 0;
  const counted = text.replace(/\bfor\((?!\w+ in )([^;{}]*);([^;{}]*);/g, (_head, start, condition) => {
    loops++;
    return `for(${start};--turns||(turns=1e6,look()),${condition || 1};`;
  });
  const limited = counted.replace('2147483648<a)return!1', 'watch.heap<a)return!1');
  if (loops < 1000 || limited === counted)
    throw new Error('The engine is built in another way now: its loops or its heap were not found');
  return `import { look, watch } from 'watch'; let turns = 1e6; ${limited}`;
}

const watch = `
  export const watch = { until: Infinity, heap: 2 ** 31 };
  export function look() {
    if (Date.now() > watch.until) throw new Error('interrupted');
  }`;

await build({
  stdin: {
    contents: `
      import { newQuickJSWASMModuleFromVariant } from 'quickjs-emscripten-core';
      import variant from '@jitl/quickjs-asmjs-mjs-release-sync';
      export { watch } from 'watch';
      export const load_quickjs = () => newQuickJSWASMModuleFromVariant(variant);`,
    resolveDir: root,
  },
  outfile: path.join(root, 'core/expr/scripts/quickjs.bundle.js'),
  bundle: true,
  minify: true,
  format: 'esm',
  target: 'es2020',
  legalComments: 'inline',
  // Without these names the engine doesn't detect Node.js, and runs the same code everywhere.
  define: { 'import.meta.url': '""', 'process.versions.node': 'undefined' },
  plugins: [
    {
      name: 'watched',
      setup(builder) {
        builder.onResolve({ filter: /^watch$/ }, () => ({ path: 'watch', namespace: 'watch' }));
        builder.onLoad({ filter: /.*/, namespace: 'watch' }, () => ({ contents: watch }));
        builder.onLoad({ filter: /quickjs-asmjs.*index\.mjs$/ }, ({ path: file }) => ({
          contents: watched(readFileSync(file, 'utf8')),
          resolveDir: path.dirname(file),
        }));
      },
    },
    {
      name: 'no-node-modules',
      setup(builder) {
        builder.onResolve({ filter: /^module$/ }, () => ({ path: 'module', namespace: 'empty' }));
        builder.onLoad({ filter: /.*/, namespace: 'empty' }, () => ({ contents: '' }));
      },
    },
  ],
  banner: { js: `// Made by tools/bundle-quickjs.mjs of ${made_of.join(' and ')}. Not to be edited.` },
});
