import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../server.ts';
import { build } from './bundle.ts';

let server: DevServer;
beforeAll(async () => {
  server = await start_server();
});
afterAll(() => server.close());

test('a package refuses paths outside itself, and goes back to an earlier version', () => {
  const code = server.world.packages.find('portal-models', 1)!;
  expect(() => code.write('../../etc/passwd', 'x', '')).toThrow('Not a path');
  // The bracket is left open on purpose, so that the status names this file.
  code.write('a.py', 'one\n(', '');
  expect(code.list()).toMatchObject({
    files: expect.arrayContaining(['a.py']),
    methods_status: 'SyntaxError in a.py',
  });
  code.commit('Second');
  expect(code.diff(code.last.sha)).toContain('+one');
  // Index 1 is the first version, as the newest commit stands first. Reverting adds a commit,
  // hence three in the next line.
  code.revert(code.commits[1]!.sha);
  expect([code.files.has('a.py'), code.commits.length, code.has_uncommitted]).toEqual([false, 3, false]);
});

test("a custom view is built into a module that uses the host's React", async () => {
  const code = server.world.packages.find('custom-view', 1)!;
  code.write('more.jsx', "import { useState } from 'react';\nexport const More = () => useState;\n", '');
  code.write('index.js', `export { More } from './more.jsx';\n${code.text('index.js')}`, '');
  const { js, css, status } = await build(code);
  expect([status, css]).toEqual(['ok', expect.stringContaining('padding: 4px')]);
  // Must come before the import, since the bundled stub reads `globalThis.React`. Elements become
  // plain arrays that can be compared.
  vi.stubGlobal('React', {
    createElement: (type: string, _props: object, ...childs: unknown[]) => [type, ...childs],
    useState: 7,
  });
  const { default: CustomView, More } = await import(
    /* @vite-ignore */ `data:text/javascript;base64,${btoa(js)}`
  );
  const records = [{ id: 1, get_value: () => 'Harbour' }];
  expect([CustomView({ screen: { data: { records } } }), More()]).toEqual([['ul', [['li', 'Harbour']]], 7]);
  vi.unstubAllGlobals();
});
