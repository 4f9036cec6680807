import { expect, test } from 'vitest';
import { parsePath } from './paths';

test.each([
  ['/agent-sessions?open=ab-1', { route: 'AgentSessions', params: { open: 'ab-1' } }],
  ['/rooms', { route: 'Rooms' }],
  ['/Sales?id==;7&_chat=a%20b', { route: 'Sales', params: { id: '=;7', _chat: 'a b' } }],
  ['/Sales?a=1&a=2?b=3', { route: 'Sales', params: { a: '2' } }],
  ['/A+B?c=d+e', { route: 'A+B', params: { c: 'd e' } }],
  ['//odd', { route: '/odd' }],
  ['/100%?x=%', { route: '100%', params: { x: '%' } }],
  [undefined, { route: '' }],
])('reads the in-app address %s', (path, expected) => {
  expect(parsePath(path)).toEqual(expected);
});
