/*
 * Checks how routes get unique drawer screens, how an address leads back to a screen and view, and
 * which target `go_to_route` hands to `navigate` in a browser and in the phone app.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../../expr/environment';
import { address_of, go_to_route, screen_at, screen_names, view_at } from './screen-names';

// The last test switches the environment, which the code under test reads by a global call, so it
// is set back after each test.
afterEach(() => declare_environment('native'));

test('every route has its own drawer screen', () => {
  const routes = [
    { id: 1, name: 'Sales', type: 'list' },
    { id: 2, name: 'Status', type: 'list' },
    { id: 3, name: 'Sales', type: 'form' },
    { id: 4, name: 'Sales 3', type: 'form' },
  ];
  // "Status" is already a fixed screen, so route 2 gets its id. Route 3 becomes "Sales 3", which
  // then collides with the real name of route 4 and makes that one "Sales 3 4".
  expect([...screen_names(routes).values()]).toEqual(['Sales', 'Status 2', 'Sales 3', 'Sales 3 4']);
});

const party = { id: 5, name: 'Customer', type: 'form', path: '/sales/party/' };
/**
 * The first route has no path, so only its screen name can find it. An empty address must not
 * match it either.
 */
const routes = [{ id: 4, name: 'Customers', type: 'list', path: null as never }, party];

test.each([
  ['/sales/party', 'Customer', '5'],
  ['Customer', 'Customer', '5'],
  ['Customers', 'Customers', '4'],
  ['', undefined, undefined],
  ['party', undefined, undefined],
])('the address "%s" leads to the route with this path or name', (address, screen, view) => {
  expect([screen_at(routes, address), view_at(routes, address)]).toEqual([screen, view]);
});

test.each([
  ['/sales/party/', '/sales/party/'],
  ['sales/party', '/sales/party'],
  [null as never, '/Customer'],
])('the address of a route with the path "%s" begins with "/"', (path, address) => {
  expect(address_of(routes, { ...party, path })).toBe(address);
});

test('a browser goes to the address of a route, the phone app to its screen with the unchanged search', () => {
  const connection = { routes, createUrl: () => '?id==;7&' } as never;
  const search = { current_search: [['id', '=', 7]] as never, action_id: 3 };
  const titles = { 3: { title: 'Ana' } };
  const navigate = vi.fn();
  declare_environment('web');
  go_to_route(connection, navigate, party, search, titles);
  declare_environment('native');
  go_to_route(connection, navigate, party, search, titles);
  expect(navigate.mock.calls).toEqual([
    ['/sales/party/?id==;7&', titles],
    ['Customer', { ...search, title: 'Ana' }],
  ]);
});
