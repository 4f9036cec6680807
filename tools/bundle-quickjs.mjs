// Makes core/expr/scripts/quickjs.bundle.js, the script engine as one plain file that Metro can read too.
// Run it after an update of the two packages it is made of.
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

await build({
  stdin: {
    contents: `
      import { newQuickJSWASMModuleFromVariant } from 'quickjs-emscripten-core';
      import variant from '@jitl/quickjs-asmjs-mjs-release-sync';
      export const load_quickjs = () => newQuickJSWASMModuleFromVariant(variant);`,
    resolveDir: root,
  },
  outfile: path.join(root, 'core/expr/scripts/quickjs.bundle.js'),
  bundle: true,
  minify: true,
  format: 'esm',
  target: 'es2020',
  legalComments: 'inline',
  // The engine needs none of Node.js: without these it takes the same road everywhere.
  define: { 'import.meta.url': '""', 'process.versions.node': 'undefined' },
  plugins: [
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
