/*
 * Pins down which texts count as root keys, how paths are built and split, and how links to the
 * workspace are written and read back.
 */
import { expect, test } from 'vitest';
import { devWorkspacePath, parseRootKey, parseWsPath, readOpenRequest, rootKey, wsPath } from './roots';

test.each<[string | undefined, object | null]>([
  ['m:12', { kind: 'model', id: 12 }],
  ['p:3', { kind: 'package', id: 3 }],
  ['m:007', { kind: 'model', id: 7 }],
  ['M:12', null],
  ['m:', null],
  ['m:-1', null],
  ['m:1.5', null],
  [' m:1', null],
  ['m:1/x', null],
  ['x:1', null],
  [undefined, null],
])('parses the root key %j', (key, parsed) => {
  expect(parseRootKey(key)).toEqual(parsed);
});

test('builds and parses workspace paths', () => {
  // An id of 0 is valid. Only null and undefined count as missing.
  expect([rootKey('model', 0), rootKey('model', null), rootKey('view', 1)]).toEqual(['m:0', null, null]);
  expect(wsPath('model', 12, ' \\src\\a.py ')).toBe('m:12/src/a.py');
  // "constructor" is a member that plain objects inherit. It must not be taken for a kind of root.
  expect([wsPath('model', 12, '//'), wsPath('constructor', 1, 'a')]).toEqual(['m:12', null]);
  // Parsing cuts at the first slash and leaves the rest alone, so the second slash stays in `rel`.
  // Only `wsPath` normalizes.
  expect(parseWsPath('m:1//a')).toEqual({ key: 'm:1', kind: 'model', id: 1, rel: '/a' });
  expect([parseWsPath('m:12')?.rel, parseWsPath('x:1/a'), parseWsPath(7)]).toEqual(['', null, null]);
});

test('builds links to the workspace if there is one, and reads them', () => {
  // A connection with just the members that the route lookup uses. The path comes from
  // `getRouteById`, not from `routes`.
  const to = (path: string): any => ({
    routes: [{ id: 4, type: 'dev_workspace' }],
    getRouteById: () => ({ id: 4, path }),
  });
  expect(devWorkspacePath(to('/dev'), 'package', 3, 40.7)).toBe('/dev?ws_open=p%3A3&ws_line=40');
  expect(devWorkspacePath(to('/dev'), 'package', 3, 0)).toBe('/dev?ws_open=p%3A3');
  expect([devWorkspacePath(to('dev'), 'package', 3), devWorkspacePath(null, 'package', 3)]).toEqual([
    null,
    null,
  ]);
  expect(readOpenRequest('?ws_open=p%3A3&ws_line=40abc')).toEqual({ key: 'p:3', line: 40 });
  expect(readOpenRequest('ws_open=p:3&ws_line=abc')).toEqual({ key: 'p:3', line: null });
  expect([readOpenRequest('?ws_open=x:3'), readOpenRequest(undefined)]).toEqual([null, null]);
});
