import { transform } from 'esbuild';
import { defineConfig, type Plugin } from 'vitest/config';

/** The test runner's own compiler leaves standard decorators as they are, which Node.js can't read. */
function decorators(): Plugin {
  return {
    name: 'decorators',
    enforce: 'pre',
    async transform(code, id) {
      const [file = ''] = id.split('?');
      if (!/\.tsx?$/.test(file) || file.includes('node_modules') || !/^\s*@\w/m.test(code)) return;
      const result = await transform(code, {
        loader: file.endsWith('x') ? 'tsx' : 'ts',
        target: 'es2022',
        jsx: 'preserve',
        sourcefile: file,
        sourcemap: true,
      });
      return { code: result.code, map: result.map };
    },
  };
}

export default defineConfig({
  plugins: [decorators()],
  test: {
    include: ['{core,src,devserver,tools}/**/*.test.{ts,tsx}'],
    environment: 'node',
    // They reach the phone's modules, which tests stand in for.
    server: { deps: { inline: [/pouchdb-adapter-react-native-sqlite/, /op-sqlite/] } },
    alias: { '@op-engineering/op-sqlite': '@op-engineering/op-sqlite/lib/module/index.js' },
    // A busy machine takes long.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    setupFiles: ['tools/test-patience.ts', 'tools/test-pace.ts'],
    // What is still being said when a file has ended would count as an error of the run.
    disableConsoleIntercept: true,
  },
});
