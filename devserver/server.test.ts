/*
 * Tests the development server from outside, with real HTTP requests to one instance that serves
 * the whole file. The sample data is refilled before each test, while the server and the token of
 * the first sign-in are kept. Requests go through small helpers that add the token and parse the
 * JSON answer. Where a test needs to cause a fault or compare with stored data, it reaches into
 * the server's world directly, which works because both run in the same process.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type DevServer, start_server } from './server.ts';
import { views } from './views/index.ts';

let server: DevServer;
/**
 * Sent with each request of the helpers. It is shared, so a test that signs in as somebody else
 * has to put it back.
 */
let token = '';
beforeAll(async () => {
  // The fixed day keeps the dates of the sample records the same on each run, and "today" in a
  // filter depends on it.
  server = await start_server({ today: '2026-03-10' });
  const answer = await post('/auth/token', { email: 'ana@example.com', password: 'demo' });
  token = answer.body.token;
});
// Tests change and add records. Without the refill, counts would depend on which tests ran before.
beforeEach(() => server.world.refill());
afterAll(() => server.close());

async function ask(method: string, path: string, body?: object) {
  const response = await fetch(`${server.url}/app/v1${path}`, {
    method,
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: body && JSON.stringify(body),
  });
  const text = await response.text();
  // An answer without a body gives undefined, since JSON.parse would throw on an empty text.
  return { status: response.status, body: text ? JSON.parse(text) : undefined };
}
/** Lists and objects are sent as JSON in the query. */
const get = (path: string, args: { [name: string]: unknown } = {}) => {
  // Lists become JSON and plain values text: 20 is sent as "20", and null as "null".
  const texts = Object.entries(args).map(([name, value]) => [
    name,
    typeof value === 'object' ? JSON.stringify(value) : String(value),
  ]);
  return ask('GET', `${path}?${new URLSearchParams(texts)}`);
};
const post = (path: string, body: object) => ask('POST', path, body);

test('a wrong password and a wrong token are refused', async () => {
  expect((await post('/auth/token', { email: 'ana@example.com', password: 'x' })).status).toBe(400);
  // Calls fetch itself because the helpers would send the valid token.
  const answer = await fetch(`${server.url}/app/v1/user/context`, { headers: { authorization: 'Bearer x' } });
  expect(answer.status).toBe(401);
});

test('a fault fails the requests on its path, as often as the test asks', async () => {
  server.world.faults.add({ path: '/user/*', error: 'Closed for lunch', times: 1 });
  // A request on another path passes and doesn't use up the single failure, which then hits the
  // next request and not the one after it.
  expect((await get('/notifications/unread-count')).status).toBe(200);
  expect(await get('/user/context')).toEqual({ status: 400, body: { error: 'Closed for lunch' } });
  expect((await get('/user/context')).status).toBe(200);
  // The "&" ends the number, so a view such as 210 wouldn't match. This is why the requests below
  // send lang after view_id.
  server.world.faults.add({ path: '/view/definition', query: 'view_id=21&', status: 503 });
  const statuses = [20, 21].map(
    async view_id => (await get('/view/definition', { view_id, lang: 'en' })).status,
  );
  expect(await Promise.all(statuses)).toEqual([200, 503]);
  server.world.faults.add({ path: '*', drop: true });
  await expect(get('/user/context')).rejects.toThrow();
  // The last two faults have no limit of times, so they would go on failing requests until
  // cleared.
  server.world.faults.clear();
  expect((await get('/user/context')).status).toBe(200);
});

test('a held response waits for its release, and does not know what happened meanwhile', async () => {
  const held = server.world.faults.hold('/notifications/unread-count');
  const first = get('/notifications/unread-count');
  // The notification must come after the first request has got as far as the hold, otherwise its
  // count could include it.
  await held.ready;
  server.world.notify(1, { title: 'Meanwhile' });
  // Same path, but this request isn't held, so it sees the new notification. The held answer was
  // worked out earlier and is one lower.
  const { body } = await get('/notifications/unread-count');
  held.release();
  expect((await first).body).toEqual({ count: body.count - 1 });
});

test.each([
  ['task', { title: 'T' }],
  ['sale', { party: 1 }],
  ['party', { name: 'P', code: 'NEW' }],
])('a new %s is saved with its default values', async (model, typed) => {
  const login = await post('/auth/token', { email: 'rita@example.com', password: 'demo' });
  const own = token;
  token = login.body.token;
  const [view] = [...views.values()].filter(({ key }) => key === `${model}.form`);
  const { body } = await get('/view/default_values', { view_id: view!.id });
  // A new record has a negative id, which is also its key. The typed values come after the
  // defaults and replace them.
  const values = { '-1': { ...body[0], ...typed, id: -1 } };
  const answer = await post('/data/save', { model, values });
  // Put back before the check, so a failed expectation doesn't leave the following tests signed in
  // as another user.
  token = own;
  expect(answer).toMatchObject({ status: 200 });
});

/**
 * Gives a list of rows, or a number if count is asked for.
 */
const rows = async (args: { [name: string]: unknown }) => (await get('/data/get', args)).body;
const sales = 20;

test('a search filters, orders and pages', async () => {
  const search = [
    ['state', 'in', ['draft', 'confirmed']],
    ['party.country.name', 'ilike', 'an'],
  ];
  const order = [['total', 'DESC']];
  const all = await rows({ view_id: sales, search, order });
  // The page below takes the fourth and fifth row, so a shorter list would make that comparison
  // weak or empty.
  expect(all.length).toBeGreaterThan(5);
  expect(all.every((row: any) => ['draft', 'confirmed'].includes(row.state))).toBe(true);
  const totals = all.map((row: any) => row.total);
  // Sorts a copy, because sort works in place and the list would otherwise be compared with
  // itself.
  expect(totals).toEqual([...totals].sort((a, b) => b - a));
  expect(await rows({ view_id: sales, search, order, limit: 2, offset: 3 })).toEqual(all.slice(3, 5));
  expect(await rows({ view_id: sales, search, count: true })).toBe(all.length);
  expect(all[0]['party.'].rec_name).toBe(server.world.db.get('party', all[0].party)!.name);
});

test.each([
  ['a list with OR', "['OR', ['number','=','S-0001'], ['number','=','S-0002']]", 2],
  ['None for empty', "[['reason','=',None],['id','<=',3]]", 3],
  ['a day counted from today', "[['date','>','today-1'],['id','<=',3]]", 1],
])('reads a domain: %s', async (_case, custom_filter, count) => {
  // The filters arrive as text, not as JSON. Limiting two of them to ids up to 3 keeps their
  // counts independent of further sample records. With the fixed day, today-1 is 2026-03-09, and
  // one of the three sales is later than that.
  expect(await rows({ view_id: sales, custom_filter, count: true })).toBe(count);
});

test('a search ignores case and accents', async () => {
  const found = await rows({ view_id: 10, search_text: 'GARCIA ' });
  expect(found.length).toBeGreaterThan(0);
  for (const { name } of found) expect(name).toContain('García');
  const search = [['party', 'ilike', 'garcia']];
  // Counts the sales from the stored records, so the search by party name is checked against
  // something other than itself.
  const sold = server.world.db.all('sale').filter(sale => found.some((row: any) => row.id === sale.party));
  expect(await rows({ view_id: sales, search, count: true })).toBe(sold.length);
});

test('opening all groups, level by level, gives each record once', async () => {
  const group_by = ['state', 'date'];
  const states = await rows({ view_id: sales, group_by });
  const draft = states.find((row: any) => row.state === 'draft');
  expect(draft).toMatchObject({ _grouped_by: 'state', _childs_domain: [['state', '=', 'draft']] });
  const months = await rows({
    view_id: sales,
    group_by,
    search: draft._childs_domain,
    current_grouping: 'state',
  });
  const found = [];
  for (const month of months) {
    // A month's domain covers just its own level. Without the draft domain, sales in other states
    // would be found too.
    const search = [...month._childs_domain, ...draft._childs_domain];
    found.push(...(await rows({ view_id: sales, group_by, search, current_grouping: 'date' })));
  }
  // The equal count shows that none is missing, and the set of ids below that none comes twice.
  expect(found).toHaveLength(await rows({ view_id: sales, search: draft._childs_domain, count: true }));
  expect(new Set(found.map(row => row.id)).size).toBe(found.length);
});

test('a sale is saved with its lines, or not at all if a line is wrong', async () => {
  const line = (id: number, values: object) => ({ id, product: 1, quantity: 2, price: 10, ...values });
  const save = (lines: object[]) =>
    post('/data/save', { model: 'sale', values: { '-1': { id: -1, party: 1, date: '2026-03-10', lines } } });
  const before = server.world.db.all('sale.line').length;
  // The first line is valid on its own. The unchanged number of lines shows that it wasn't stored
  // when the second was refused.
  const refused = await save([line(-1, {}), line(-2, { quantity: 0, product: null })]);
  expect(refused.status).toBe(400);
  expect(refused.body.invalid_fields).toEqual({ '-2': { product: 'required', quantity: 'At least 1' } });
  expect(server.world.db.all('sale.line')).toHaveLength(before);

  const { body } = await save([line(-1, {}), line(-2, { discount: 50 })]);
  // The first line gives 2 × 10 = 20, the second half of that because of its discount, so 30 in
  // total.
  expect(body['-1']).toMatchObject({ total: 30, state: 'draft', 'party.': { id: 1 } });
  expect(body['-1'].lines).toHaveLength(2);
  const [first, second] = body['-1'].lines;
  const id = body['-1'].id;
  // Lines come back as ids, and sending these changes the stored lines instead of adding new ones.
  // The total becomes 5 × 10 + 2 × 10 = 70.
  const changed = [line(first, { quantity: 5 }), line(second, { discount: 0 })];
  const again = await post('/data/save', { model: 'sale', values: { [id]: { id, lines: changed } } });
  expect(again.body[id].total).toBe(70);
  expect(server.world.db.all('sale.line')).toHaveLength(before + 2);
});

test('a sale goes through its workflow', async () => {
  const id = 1;
  const press = (name: string) =>
    post(`/workflow/21/run_transition/${name}`, { action_id: '', values: { records: [id] } });
  server.world.db.get('party', server.world.db.get('sale', id)!.party)!.credit_limit = 1e9;
  const { records, waiting } = (await press('confirm')).body;
  expect(records[0][id].state).toBe('checking');
  // The sale is already in the state "checking", so confirming it again is refused with a message
  // for this record.
  expect((await press('confirm')).body.invalid_fields[id]).toBeTruthy();
  const status = async () => (await post('/workflow/waits/status', { ids: [waiting[0].id] })).body.waits[0];
  expect((await status()).state).toBe('running');
  // Moves the running wait on to the point where it offers a next action. The path lies outside
  // the API prefix, so the helpers can't be used.
  await fetch(`${server.url}/__dev/settle`, { method: 'POST' });
  const { next_action } = await status();
  const busy = await post('/workflow/waits/status', { model: 'sale', record_ids: [id] });
  expect(busy.body.busy[id]).toHaveLength(1);
  const path = `/workflow/human_input/${next_action.pending_token}/submit`;
  const { transition_id } = next_action.transitions[1];
  // This transition needs a reason. The refused attempt doesn't use up the token, as the next
  // request succeeds with the same path.
  expect((await post(path, { transition_id, values: {} })).status).toBe(400);
  const answer = await post(path, { transition_id, values: { reason: 'Good customer' } });
  expect(answer.body.waiting[0].node).toBe('Reserve stock');
  expect(server.world.db.get('sale', id)).toMatchObject({ state: 'confirmed', reason: 'Good customer' });
});

test('every view loads: its description, its default values and its records', async () => {
  for (const view of views.values()) {
    const of_view = { view_id: view.id, environment: 'native' };
    // The second argument of expect names the path and the view, since one test covers them all.
    for (const path of ['/view/definition', '/view/fields', '/view/actions', '/view/default_values'])
      expect((await get(path, of_view)).status, `${path} ${view.key}`).toBe(200);
    if (!view.model) continue;
    const found = await get('/data/get', { ...of_view, limit: 3 });
    expect(found.status, view.key).toBe(200);
    const placed = view.definition.view_layout?.layouts.default ?? [];
    const names = [...view.fields.map(field => field.original_name), ...view.widgets.map(({ key }) => key)];
    // Each item placed in the layout must be a field or widget of the view. Comparing with an
    // empty list makes a failure show the names that don't fit.
    expect(placed.map((item: any) => item.i).filter((name: string) => !names.includes(name))).toEqual([]);
  }
});

test('company and language change what a user sees', async () => {
  const names = async (context: object) => {
    // The context travels with the single request, so there is no setting to restore between the
    // calls.
    const { body } = await get('/user/menu', { _user_context: context });
    return body.routes.filter((route: any) => route.visible_menu).map((route: any) => route.name);
  };
  const first = await names({});
  expect(first).toContain('Tasks');
  expect(await names({ portal_company: 2 })).not.toContain('Tasks');
  expect(await names({ lang: 'es' })).toContain('Tareas');
  expect(await rows({ view_id: sales, _user_context: { portal_company: 2 }, count: true })).toBeLessThan(
    await rows({ view_id: sales, count: true }),
  );
});

test('a file is stored, kept by a save that leaves it unchanged, and removed', async () => {
  const id = 1;
  const form = [...views.values()].find(view => view.key === 'document.form')!;
  const field = form.fields.find(each => each.name === 'file')!.id;
  const save = (file: object) =>
    post('/data/save', { model: 'document', action_id: form.actions[0]!.id, values: { [id]: { id, file } } });
  // Returns the text, or the status if there is no file, so one helper checks both cases. The ask
  // helper can't be used because it would parse the content as JSON.
  const content = async () => {
    const answer = await fetch(`${server.url}/app/v1/field/binary_value?field=${field}&id=${id}`, {
      headers: { authorization: `Bearer ${token}` },
    });
    return answer.ok ? answer.text() : answer.status;
  };
  const data = `data:text/plain;base64,${Buffer.from('new text').toString('base64')}`;
  expect((await save({ name: 'a.txt', type: 'text/plain', data, data_changed: true })).body[id].file).toBe(
    'a.txt',
  );
  expect(await content()).toBe('new text');
  // Here data is null but data_changed is false, which means "keep the file". The same null with
  // data_changed true removes it further down.
  await save({ name: 'a.txt', data: null, data_changed: false });
  expect(await content()).toBe('new text');
  expect((await save({ data: null, data_changed: true })).body[id].file).toBeNull();
  expect(await content()).toBe(404);
});

test('a save whose response is lost has stored the record once', async () => {
  // With "after", the server does the work and then cuts the connection. The request therefore
  // rejects although the product was stored, and the count shows it was stored once.
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  const before = server.world.db.all('product').length;
  const values = { '-1': { id: -1, name: 'Sugar', code: 'X1', price: 2 } };
  await expect(post('/data/save', { model: 'product', values })).rejects.toThrow();
  expect(server.world.db.all('product')).toHaveLength(before + 1);
});
