import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DevServer, startServer } from '../server.ts';

let server: DevServer;
beforeAll(async () => {
  server = await startServer();
});
afterAll(() => server.close());

test('a package never leaves its own tree, and keeps its versions', () => {
  const code = server.world.packages.find('portal-models', 1)!;
  expect(() => code.write('../../etc/passwd', 'x', '')).toThrow('Not a path');
  code.write('a.py', 'one\n(', '');
  expect(code.list()).toMatchObject({
    files: expect.arrayContaining(['a.py']),
    methods_status: 'SyntaxError in a.py',
  });
  code.commit('Second');
  expect(code.diff(code.last.sha)).toContain('+one');
  code.revert(code.commits[1]!.sha);
  expect([code.files.has('a.py'), code.commits.length, code.has_uncommitted]).toEqual([false, 3, false]);
});
