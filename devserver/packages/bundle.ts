/*
 * Builds a package from its texts in memory, with esbuild and without writing to disk. A plugin
 * sends each import to one of two namespaces: `host` stands for React, and `package` for the
 * package's own files. Failures of the bundler are returned as a value with the status "error"
 * instead of being thrown.
 */
import { createHash } from 'node:crypto';
import path from 'node:path/posix';
import type { Values } from '../http.ts';
import type { Package } from './package.ts';

const loaders = {
  '.jsx': 'jsx',
  '.js': 'jsx',
  '.ts': 'ts',
  '.tsx': 'tsx',
  '.css': 'css',
  '.json': 'json',
} as const;

/**
 * Bundles the package's files into one module and one style sheet. The module uses `globalThis.React`, which
 * the host offers: hooks fail with a second copy of React.
 */
export async function build(code: Package): Promise<Values> {
  const { build: bundle } = await import('esbuild');
  const texts = code.texts();
  try {
    const { outputFiles } = await bundle({
      entryPoints: ['index.js'],
      outdir: '/',
      bundle: true,
      write: false,
      format: 'esm',
      jsx: 'transform',
      logLevel: 'silent',
      jsxFactory: 'globalThis.React.createElement',
      jsxFragment: 'globalThis.React.Fragment',
      plugins: [
        {
          name: 'package',
          setup(esbuild) {
            // Only the exact name `react` matches. The stub hands over the host's object, so
            // `import { useState } from 'react'` gets the host's hook.
            esbuild.onResolve({ filter: /^react$/ }, () => ({ path: 'react', namespace: 'host' }));
            esbuild.onLoad({ filter: /.*/, namespace: 'host' }, () => ({
              contents: 'module.exports = globalThis.React',
            }));
            // The entry point has no importer, so it resolves from the top folder. An import of
            // `./b.css` in `parts/a.js` becomes `parts/b.css`, which must be a key of `texts`.
            esbuild.onResolve({ filter: /^\.|^index\.js$/ }, ({ path: name, importer }) => {
              const found = path.join(path.dirname(importer || 'index.js'), name);
              if (found in texts) return { path: found, namespace: 'package' };
              return { errors: [{ text: `There is no file ${found}` }] };
            });
            esbuild.onLoad({ filter: /.*/, namespace: 'package' }, ({ path: name }) => ({
              contents: texts[name],
              loader: loaders[path.extname(name) as keyof typeof loaders] ?? 'text',
            }));
          },
        },
      ],
    });
    const text_of = (end: string) => outputFiles.find(file => file.path.endsWith(end))?.text ?? '';
    const [js, css] = [text_of('.js'), text_of('.css')];
    // Covers both outputs, so a change of the styles alone also gives a new hash.
    const hash = createHash('sha1').update(js).update(css).digest('hex');
    return { status: 'ok', hash, js, css };
  } catch (error) {
    // Errors of esbuild carry a list with locations. Any other error has only a message, so its
    // file and line stay undefined.
    const found: Values[] = (error as Values).errors ?? [{ text: (error as Error).message }];
    const errors = found.map(({ text, location }) => ({
      text,
      file: location?.file.replace('package:', ''),
      line: location?.line,
    }));
    return { status: 'error', errors };
  }
}
