/*
 * Checks how addresses and queries are written: arguments for the server, the search state in a
 * screen's own address, and the origin before an API path.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../../expr/environment';
import { createQuery, createUrl, getFullPath, serializeQueryArgs } from './addresses';
import type { Connection } from './connection';

afterEach(() => vi.unstubAllGlobals());

test('writes query arguments as the server reads them', () => {
  const args = {
    empty: '',
    missing: undefined,
    none: null,
    list: [1, null, 'nullable', 'a "null" b'],
    yes: true,
    zero: 0,
  };
  // Empty and undefined values are left out, but 0 is kept. Within a list only a bare null turns
  // into None; quoted texts are matched as a whole and stay as they are.
  expect(serializeQueryArgs(args)).toEqual({
    none: 'None',
    list: '[1,None,"nullable","a \\"null\\" b"]',
    yes: 'true',
    zero: '0',
  });
  expect(createQuery({ 'a&': 'b c', n: null })).toBe('?a%26=b%20c&n=None&');
  expect(createQuery({})).toBe('?');
});

// The doubled sign in "state==;done" is the separator followed by the operator. An empty operand
// drops the operator too, and keys that createUrl doesn't know, such as "other", are ignored.
test.each([
  [{ search: [['state', '=', 'done']] }, '?state==;done&'],
  [{ search: [['id', 'in', [1, 2]]] }, '?id=in;[1,2]&'],
  [{ search: [['name', '=', '']] }, '?name=&'],
  [{ search: [['name', 'ilike', 'R&D 100% + #1']] }, '?name=ilike;R%26D 100%25 %2B %231&'],
  [{ order: [], group_by: [], action_id: 0 }, '?'],
  [
    {
      action_params: [['a', '=', 1]],
      order: [
        ['a', 'ASC'],
        ['b', 'DESC'],
      ],
      group_by: ['a', 'b'],
      action_id: 3,
      other: 1,
    },
    '?_ap=a;=;1&_order=a,ASC,b,DESC&_group_by=a,b&_action_id=3&',
  ],
])('writes the search state %o as an address', (state, url) => {
  expect(createUrl(state as any)).toBe(url);
});

test('an absolute API address never gets the origin of the page', () => {
  declare_environment('web');
  vi.stubGlobal('location', { origin: 'https://page.example' });
  const at = (api_path: string) => getFullPath({ api_path } as Connection, '/x');
  expect(at('/app/v1')).toBe('https://page.example/app/v1/x');
  expect(at('https://api.example/app/v1')).toBe('https://api.example/app/v1/x');
  // The afterEach hook only undoes stubbed globals, so the environment is reset here.
  declare_environment(undefined);
});
