/*
 * Checks where a pair of reference and metadata leads: to a path in the app, to an external page,
 * or to null when it names no usable target.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { resolveNotificationPath } from './notification-target';

afterEach(() => vi.unstubAllGlobals());

const external = (href: string) => ({ href, external: true });

test.each([
  ['agent_session:a b', {}, { path: '/agent-sessions?open=a%20b' }],
  ['agent_session:', { link: 'https://shop.example/' }, null],
  ['chat:record:r1', { route: 'Sale', record_id: 3 }, { path: '/Sale?id==;3&_chat=r1' }],
  ['chat:record:r1', { route: '/\\/Sale', record_id: 3 }, { path: '/Sale?id==;3&_chat=r1' }],
  ['report', { link: 'https://app.example//other.example/' }, { path: '/other.example/' }],
  ['chat:r1', { chat_session_uuid: 'r&2' }, { path: '/rooms?open=r%262' }],
  ['chat:record:', { route: 'Sale', record_id: 3 }, null],
  [undefined, { link: '/Sales?a=1' }, { path: '/Sales?a=1' }],
  ['report', { url: 'https://app.example/x#part' }, external('https://app.example/x#part')],
  ['report', { url: 'https://other.example/' }, external('https://other.example/')],
  ['report', { link: 'javascript:alert(1)' }, null],
  ['report', undefined, null],
])('a notification about %j with %j leads to its target', (reference, metadata, target) => {
  // Rows with a link depend on this origin. An http address that shares it becomes a path in the
  // app, but one with a hash stays external even then, as the row with "x#part" shows.
  vi.stubGlobal('location', { origin: 'https://app.example' });
  expect(resolveNotificationPath({ reference, metadata })).toEqual(target);
});
