/*
 * Plays through edits of sales and their lines against a test server whose answers come late, get
 * lost, are refused or stay out, and checks what the app then shows and stores. A typical test
 * opens a form from a draft, types a value, waits for `answered()`, saves, and compares the row in
 * `server.world.db` with what the user should get. The tests steer the server in two ways:
 * `server.world.faults` loses, holds or replaces requests by their path, and spies on a model's
 * `on_change` compute answers of their own. The server and `connection` are shared, so the order
 * of steps counts: a fault or a spy has to be in place before the edit that it is meant for.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { Refusal } from '../../../devserver/http';
import type { DateTimeField } from '../../fields/date';
import type { Many2OneField } from '../../fields/many2one';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { connection, server, until, with_server } from '../../screens/testing';
import { shortest_wait } from '../../session/requests/first-answer';
import { change_delays, quiet } from '../../testing';
import type { RecordValues } from '../types';
import type { Record } from './record';
import { a_draft, active, messages, new_sale, open_sale, stored, type } from './testing';

with_server();

/**
 * Reads the server's own rows and not those of the app, so it also works while the app is cut off.
 * The rows are live: a test that assigns to one changes what the server has.
 */
const all = (model: string) => server.world.db.all(model);
/**
 * A link as a picker would give it. The name is made up, so the tests compare ids.
 */
const linked = ({ id }: { id: number }) => ({ id, rec_name: `Number ${id}` });

/**
 * Call this after the form has what it needs from the server. From here on, requests get no answer
 * until `come_back`.
 */
async function leave_network() {
  // A late answer would end the offline mode.
  await quiet(server);
  // The fault stands before the mode changes, so a request that the app still sends by itself is
  // lost too, and no answer to it can bring the app online again.
  server.world.faults.add({ path: '*', drop: 'before' });
  connection.setOfflineMode(true);
}
/**
 * Removes whatever faults a test has set, not just those of `leave_network`. A fault that is
 * needed after the return has to be added after this call.
 */
function come_back() {
  server.world.faults.clear();
  // A late answer may have ended the offline mode already.
  connection.setOfflineMode(true);
  // Switching on first and then off makes sure that there is a change from offline to online, in
  // whichever mode the app was.
  connection.setOfflineMode(false);
}

/** A sale that got another customer while offline, and the address of this customer. */
async function with_new_customer() {
  // The address belongs to another customer than that of the draft, so a form that shows it must
  // have got it from an answer about the new customer, not from the stored sale.
  const { id, party } = a_draft();
  const form = await open_sale(id);
  const address = all('address').find(each => each.delivery && each.party !== party)!;
  await leave_network();
  type(form, 'party', linked({ id: address.party }));
  // This settles without a network too. The callers therefore begin with the customer chosen and
  // its consequences still unknown.
  await active(form).answered();
  return { id, form, address: address.id, party: address.party };
}

test('what follows from an offline choice arrives once the network is back, and keeps what was typed since', async () => {
  const { form, address } = await with_new_customer();
  // The contact is typed after the customer but before the server has heard of either. The late
  // answer about the customer may fill in the address, but it must leave this newer value alone.
  type(form, 'contact', linked({ id: 3 }));
  come_back();
  await until(() => active(form).get_value('address') === address, 'the address');
  expect(active(form).get_value('contact')).toBe(3);
});

test('a save right after the network is back includes what follows from an offline choice', async () => {
  const { id, form, address, party } = await with_new_customer();
  come_back();
  // Nothing waits for the address between the return and this save, so the save itself has to get
  // the answer before it sends the sale.
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id)).toMatchObject({ party, address });
});

test.each([
  ['a gateway error', { status: 503 }],
  ['a lost question', { drop: 'before' as const }],
])('a customer can be saved, but not with the address of the former one, after %s', async (_what, fault) => {
  // Teaches the app what the server did for an earlier customer: the third argument has the values
  // after the answer, the fourth those before it. Here the address went from 1 to 2 and so did the
  // salesperson, so the app can tell that both may depend on the customer.
  connection.reactions.note(
    'sale',
    ['party'],
    { address: 2, salesperson: 2 },
    { address: 1, salesperson: 1 },
  );
  const { salesperson } = a_draft();
  const { id, form, party } = await with_new_customer();
  come_back();
  // Added after `come_back`, which would have removed it. It has no `times`, so it also meets the
  // questions of the second save.
  server.world.faults.add({ path: '/data/on_change', ...fault });
  // The first press stops because the consequences of the new customer are unknown. The second
  // goes on without them.
  expect(await form.save_active_record()).toBeFalsy();
  expect(await form.save_active_record()).toBeTruthy();
  // The former address is emptied, since it belongs to someone else. The salesperson stays,
  // although the noted reaction names both fields.
  expect(stored(id)).toMatchObject({ party, address: null, salesperson });
});

test('a customer that is corrected without a network leaves nothing of the former one behind', async () => {
  const { id, party } = a_draft();
  const form = await open_sale(id);
  const [first, second] = all('address').filter(each => each.delivery && each.party !== party);
  type(form, 'party', linked({ id: first!.party }));
  // The first address has to arrive while the server can be reached. This is how the app learns
  // that the address came with the customer, and so has to go when the customer is corrected.
  await until(() => active(form).get_value('address') === first!.id, 'the address of the first customer');
  await leave_network();
  type(form, 'party', linked({ id: second!.party }));
  await active(form).answered();
  // A field without a value may be undefined or null, and both are fine here. What counts is that
  // the address of the first customer is gone before the network returns.
  expect(active(form).get_value('address') ?? null).toBeNull();
  come_back();
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id)).toMatchObject({ party: second!.party, address: second!.id });
});

test('a comment that the server has written in its own way stays when the customer is corrected without a network', async () => {
  const answers = vi.spyOn(server.world.db.model('sale')!, 'on_change');
  // The answer depends on what was typed, not on the customer. Asking twice does no harm, as "RING
  // TWICE" in capitals is still "RING TWICE".
  answers.mockImplementation(({ comment }) => ({ comment: String(comment).toUpperCase() }));
  // The spy sits on a model that other tests use too. Registered like this, the cleanup also runs
  // if an expectation fails.
  onTestFinished(() => answers.mockRestore());
  const { id, party } = a_draft();
  const form = await open_sale(id);
  const [first, second] = all('party').filter(each => each.id !== party);
  type(form, 'comment', 'Ring twice');
  type(form, 'party', linked(first!));
  await until(() => active(form).get_value('comment') === 'RING TWICE', 'the answer');
  await leave_network();
  type(form, 'party', linked(second!));
  await active(form).answered();
  // In contrast to an address, this value must not be emptied with the customer that it arrived
  // with: it is the user's own text, and no one could bring it back.
  expect(active(form).get_value('comment')).toBe('RING TWICE');
  come_back();
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id)).toMatchObject({ party: second!.id, comment: 'RING TWICE' });
});

test('a date that is corrected without a network costs the sale no address', async () => {
  const { id, party } = a_draft();
  const form = await open_sale(id);
  // Makes an edit of the date a reason to ask the server. Without this, only the customer would be
  // asked about, and the two edits would not share an answer.
  form.get_field_by_name('date')!.on_change_method = true;
  const address = all('address').find(each => each.delivery && each.party !== party)!;
  // Holds the question about the customer, so that the date is typed while it is still open.
  const { ready, release } = server.world.faults.hold('/data/on_change');
  type(form, 'party', linked({ id: address.party }));
  await ready;
  // The server is asked about both edits at once, so its answer doesn't tell what follows from the date.
  type(form, 'date', '2026-03-08');
  release();
  await active(form).answered();
  await leave_network();
  // The address arrived in an answer that covered customer and date together. If the app took it
  // for a consequence of the date, this correction would empty it, and the sale would lose the
  // address of a customer who has not changed.
  type(form, 'date', '2026-03-07');
  await active(form).answered();
  come_back();
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id)).toMatchObject({ party: address.party, address: address.id, date: '2026-03-07' });
});

test('a comment is not replaced by a default when lines are changed without a network', async () => {
  const answers = vi.spyOn(server.world.db.model('sale')!, 'on_change');
  // Fills in a comment only where there is none. The change of a line to 41 turns the empty
  // comment into "Thank you", so the app sees a comment follow from lines. After "Mine" is saved,
  // the change to 42 must not repeat that offline.
  answers.mockImplementation(({ comment }) => ({ comment: comment || 'Thank you' }));
  onTestFinished(() => answers.mockRestore());
  const { id } = a_draft();
  const form = await open_sale(id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.on_change_method = true;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  // Waits for the line first and then for the sale, because a changed line is in turn an edit of
  // the sale, about which the server is asked separately.
  const change_quantity = async (quantity: number) => {
    const [line] = lines.getRecords();
    line!.get_field('quantity')!.choose(quantity, line!);
    await line!.answered();
    await active(form).answered();
  };
  await change_quantity(41);
  await until(() => active(form).get_value('comment') === 'Thank you', 'the default');
  type(form, 'comment', 'Mine');
  expect(await form.save_active_record()).toBeTruthy();
  await leave_network();
  await change_quantity(42);
  come_back();
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id).comment).toBe('Mine');
});

test('the server can calculate with the lines of a sale whose list was never opened', async () => {
  const quantities = (lines: RecordValues[]) => lines.map(({ quantity }) => quantity).join();
  const sale = server.world.db.model('sale')!;
  const answers = vi.spyOn(sale, 'on_change');
  // Writes the quantities that the server was sent into the comment, so the stored comment shows
  // what the app has sent. Lines without their quantities would leave nothing but commas.
  answers.mockImplementation(({ lines }) => ({ comment: quantities(lines) }));
  onTestFinished(() => answers.mockRestore());
  const { id } = a_draft();
  const form = await open_sale(id);
  for (const name of ['date', 'lines']) form.get_field_by_name(name)!.on_change_method = true;
  type(form, 'date', '2026-03-09');
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id).comment).toBe(quantities(server.world.db.children('sale', { id }, 'lines')));
});

test('a save does not wait for ever for lines that the server could calculate with', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  await quiet(server);
  for (const name of ['date', 'lines']) form.get_field_by_name(name)!.on_change_method = true;
  // Keeps the reading of the lines from ending. The list was not opened, so the app has to read
  // them before it can send them along.
  const reading = server.world.faults.hold('/data/get');
  onTestFinished(() => reading.release());
  // Replaces just these two functions. Promises and requests go on as usual, so the test server
  // still works while the clock is moved by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  type(form, 'date', '2026-03-09');
  const saving = form.save_active_record();
  // The clock may move only when the request is on its way. Moved earlier, the ten seconds could
  // pass before the app has begun to wait.
  await reading.ready;
  await vi.advanceTimersByTimeAsync(10_000);
  // Back to the real clock before the save is awaited: what the save does next may need timers,
  // and the replaced ones stand still unless they are advanced.
  vi.useRealTimers();
  expect(await saving).toBeTruthy();
  expect(stored(id).date).toBe('2026-03-09');
});

test('a save goes on after some seconds although the answer about its customer never comes, not even an error', async () => {
  const { id, party } = a_draft();
  const form = await open_sale(id);
  await quiet(server);
  const address = all('address').find(each => each.delivery && each.party !== party)!;
  // Holds a single request. A second question about the customer passes, which is how the stored
  // sale can have the address although this first answer does not come in time.
  const answer = server.world.faults.hold('/data/on_change');
  onTestFinished(() => answer.release());
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  type(form, 'party', linked({ id: address.party }));
  const saving = form.save_active_record();
  await answer.ready;
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(await saving).toBeTruthy();
  expect(stored(id)).toMatchObject({ party: address.party, address: address.id });
});

test('an answer about a customer counts although an earlier request about it got lost meanwhile', async () => {
  const { id, party } = a_draft();
  const form = await open_sale(id);
  await quiet(server);
  const address = all('address').find(each => each.delivery && each.party !== party)!;
  // Two holds on one path take one request each, in the order in which they were set. The first
  // question ends up here and will be lost on release. The repeated one, sent when the wait is
  // over, ends up in the next hold.
  const lost = server.world.faults.hold({ path: '/data/on_change', drop: true });
  const answer = server.world.faults.hold('/data/on_change');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  type(form, 'party', linked({ id: address.party }));
  await lost.ready;
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  await answer.ready;
  // The loss is reported while the second question is still open. It must neither count as the
  // outcome nor show a message, because the second answer is yet to come.
  lost.release();
  await quiet(server);
  answer.release();
  expect(await active(form).answered()).toBe(true);
  expect([messages(), active(form).get_value('address')]).toEqual([[], address.id]);
});

test('a typed comment stays when the server refuses a customer, although other customers bring a comment', async () => {
  const { id, party } = a_draft();
  // Set before the form is opened, so that the app reads this comment as the stored one.
  stored(id).comment = 'Ring twice';
  // By this reaction, a comment may come with a customer. The app could therefore take "Ring
  // twice" for a trace of the former customer and empty it when the next one is refused.
  connection.reactions.note('sale', ['party'], { comment: 'Pays late' }, { comment: 'Pays early' });
  const form = await open_sale(id);
  server.world.faults.add({ path: '/data/on_change', error: 'This customer is blocked', times: 1 });
  // The error has `times: 1`, so it meets the first of the two customers. The second choice goes
  // back to the stored customer and gets a regular answer.
  for (const each of [party + 1, party]) {
    type(form, 'party', linked({ id: each }));
    await active(form).answered();
  }
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id)).toMatchObject({ party, comment: 'Ring twice' });
});

test('a new sale gets its usual values although the first request for them is never answered', async () => {
  const answer = server.world.faults.hold('/view/default_values');
  onTestFinished(() => answer.release());
  // Cuts the shortest wait to nothing and leaves other delays as they are. The app gives up on the
  // held request at once and asks again, and the hold does not catch that second request.
  const delays = change_delays(delay => (delay === shortest_wait ? 0 : delay));
  onTestFinished(() => delays.mockRestore());
  expect(active(await new_sale()).get_value('date')).toBeTruthy();
});

test('a date that its limit has cleared takes the date that the server gives for the moved limit', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  const delivery = form.get_field_by_name('delivery') as DateTimeField;
  delivery.set_value('2026-03-12 10:00:00', active(form));
  form.get_field_by_name('date')!.on_change_method = true;
  const given = '2026-03-21 10:00:00';
  const answer = server.world.faults.hold({ path: '/data/on_change', body: { delivery: given } });
  type(form, 'date', '2026-03-20');
  await answer.ready;
  // Called for its side effect: the limit follows the date, and a delivery on 12 March lies before
  // the new date of 20 March, so it is cleared. This has to happen before the answer is released,
  // as the test is about an answer that meets a cleared field.
  delivery.get_min_value(active(form));
  expect(active(form).get_value('delivery')).toBe('');
  answer.release();
  await active(form).answered();
  // The cleared field counts as free, not as emptied by the user, so the value from the server, 21
  // March, goes in.
  expect(active(form).get_value('delivery')).toBe(given);
});

test.each([
  ['before a save', false],
  ['after a save', true],
])('a date that its limit has cleared returns when the limit is put right %s', async (_when, is_saved) => {
  const { id, date, delivery: former } = a_draft();
  const form = await open_sale(id);
  const delivery = form.get_field_by_name('delivery') as DateTimeField;
  // Moves the date and then asks for the limit, which is what clears the delivery or brings it
  // back. Returns what the field holds afterwards.
  const move = (day: string) => {
    type(form, 'date', day);
    delivery.get_min_value(active(form));
    return active(form).get_value('delivery');
  };
  expect(move('2027-03-10')).toBe('');
  // With a save in between, the server has an empty delivery, so the former one can't come from
  // there. The app has to remember it beyond the save.
  if (is_saved) expect(await form.save_active_record()).toBeTruthy();
  expect(move(date)).toBe(former);
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id)).toMatchObject({ date, delivery: former });
  // What the user has emptied stays empty.
  move('2027-03-10');
  // The limit has already cleared the field when the user empties it as well. The limit leaves an
  // empty text, the user null, so the null below shows that the user's choice has replaced the
  // remembered date.
  delivery.choose(null, active(form));
  expect(move(date)).toBeNull();
});

/** The form of a line that gets another product while offline. */
async function with_new_product(is_new = false) {
  const form = await open_sale(a_draft().id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  const [line] = lines.getRecords() as [Record];
  const member = lines.openFormView(is_new ? undefined : line) as Screen;
  await until(() => member.initialized && member.default_save_action && active(member), 'the form of a line');
  // The defaults have to be there before the network goes, or a new line would stay without them.
  await until(() => active(member).get_value('quantity'), 'the defaults');
  // A product with another price than the line has, so that the arrival of this price proves that
  // the server was asked about the product.
  const { id, price } = all('product').find(each => each.price !== line.get_value('price'))!;
  await leave_network();
  // A line needs a price, and offline the product can't bring one. This typed price lets the new
  // line be confirmed. It is typed before the product, so the price of the product may replace it
  // later.
  if (is_new) type(member, 'price', '1');
  type(member, 'product', linked({ id }));
  await active(member).answered();
  return { form, lines, line, member, price };
}

test.each([false, true])(
  'a line whose product was chosen offline gets its price after its form was closed; new line: %s',
  async is_new => {
    const { form, lines, member, price } = await with_new_product(is_new);
    const confirm = () => member.default_save_action!.execute();
    // The first press may stop because the answer about the product is missing. The second then
    // goes on without it.
    expect((await confirm()) || (await confirm())).toBeTruthy();
    // The sale computes its totals from the price.
    const totals: unknown[] = [];
    lines.on_change_method = true;
    const prices = () => lines.getRecords().map(row => row.get_value('price'));
    // Takes the place of the sale's question to the server and notes the changed fields together
    // with the prices that the lines have at that moment.
    active(form).server_on_change = async names => void totals.push([names, prices()]);
    come_back();
    await until(() => prices().includes(price), 'the price');
    await until(() => totals.length, 'the total');
    // The last question about the total must come after the price has arrived. Had the sale asked
    // earlier and not again, the noted prices would still be the old ones.
    expect(totals.at(-1)).toEqual([['lines'], prices()]);
  },
);

test('does not ask the server about a line whose changes were discarded', async () => {
  const { lines, line, member } = await with_new_product();
  const { product } = line._values;
  lines.flush_open_form();
  // Makes sure that the open form has really put its product into the line. Otherwise the check
  // after closing would pass without anything having been taken back.
  expect(line.get_value('product')).not.toBe(product);
  member._on_modal_close?.();
  // Asks for whatever is still due. The discarded product must have taken its open question with
  // it, so nothing is due now.
  line.ask_again();
  expect([line.get_value('product'), line.is_answer_due]).toEqual([product, false]);
});

test('choosing the same customer again asks the server again if its answer was lost', async () => {
  const { form, address, party } = await with_new_customer();
  // The server can be reached again, but the app has not noticed yet.
  server.world.faults.clear();
  const field = form.get_field_by_name('party') as Many2OneField;
  // The same id as before, so the value does not change. The choice still has to lead to a
  // question, since the earlier one got no answer.
  field._confirm_picker(active(form), [{ id: party } as never], form);
  expect(active(form).is_answer_due).toBe(true);
  await until(() => active(form).get_value('address') === address, 'the address');
});

test('a save includes what follows from a choice, though the server failed when it was asked first', async () => {
  const form = await open_sale(a_draft().id);
  const address = all('address').find(each => each.delivery && each.party !== a_draft().party)!;
  server.world.faults.add({ path: '/data/on_change', status: 500, times: 1 });
  type(form, 'party', linked({ id: address.party }));
  // False means that the answer is still missing. The fault has `times: 1`, so the save below can
  // ask again and succeed.
  expect(await active(form).answered()).toBe(false);
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(active(form).id as number)).toMatchObject({ party: address.party, address: address.id });
});

test('a save does not wait for a lost answer about a customer who was replaced by another one', async () => {
  const form = await open_sale(a_draft().id);
  const lost = server.world.faults.hold('/data/on_change');
  type(form, 'party', linked({ id: 3 }));
  await lost.ready;
  type(form, 'party', linked({ id: 5 }));
  await quiet(server);
  // The first question is still held at this point. Nothing is due all the same, because the
  // answer about customer 5 has made the one about customer 3 pointless.
  expect(active(form).is_answer_due).toBe(false);
  lost.release();
});

test.each([{ status: 204 }, { body: null }])('an on-change method may return nothing: %o', async answer => {
  const form = await open_sale(a_draft().id);
  server.world.faults.add({ path: '/data/on_change', ...answer });
  type(form, 'party', linked({ id: 3 }));
  // An empty answer is an answer: nothing follows from the edit, and the question must not stay
  // open or be told as a failure.
  expect(await active(form).answered()).toBe(true);
  expect([messages(), active(form).is_answer_due]).toEqual([[], false]);
});

/**
 * Stays in force until the faults are cleared, so repeated questions get lost as well.
 */
const lose_answers = () => server.world.faults.add({ path: '/data/on_change', drop: 'before' });

test('a new sale keeps its salesperson if the answer about its customer was lost and the customer has none', async () => {
  const { db, faults } = server.world;
  const customer = db.all('party').find(({ kind }) => kind === 'customer')!;
  // Changes the server's own row, so its later answer has no salesperson to give. The noted
  // reaction suggests the opposite, and an app that relied on it would empty the default of the
  // new sale.
  customer.salesperson = null;
  // For other customers, the server has filled in another one.
  connection.reactions.note('sale', ['party'], { salesperson: 2 }, { salesperson: 1 });
  const form = await new_sale();
  const salesperson = active(form).get_value('salesperson');
  expect(salesperson).toBeTruthy();
  lose_answers();
  type(form, 'party', { id: customer.id, rec_name: customer.name });
  await active(form).answered();
  faults.clear();
  expect(await form.save_active_record()).toBeTruthy();
  expect(db.all('sale').at(-1)).toMatchObject({ party: customer.id, salesperson });
});

/**
 * Opens the draft with its list of lines loaded. The rows are read when the list is initialized,
 * so the tests may take the first one once this returns.
 */
async function open_lines() {
  const form = await open_sale(a_draft().id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  return { form, lines };
}

test('the total of a sale is outdated while the answer about a changed line is lost, but not after a save', async () => {
  const { form, lines } = await open_lines();
  lose_answers();
  const [line] = lines.getRecords();
  line!.get_field('quantity')!.choose(55, line!);
  await line!.answered();
  await active(form).answered();
  expect(active(form).is_outdated('total')).toBe(true);
  // The fault still stands during this save, so the total that is known afterwards can't come from
  // an on-change answer. It has to come with the save.
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  await active(form).answered();
  expect(active(form).is_outdated('total')).toBe(false);
});

test('the total of a sale has the line of a colleague as soon as this line is shown, although it was read before', async () => {
  const { db } = server.world;
  const { form, lines } = await open_lines();
  // Leaves out the id, so the copy becomes a line of its own and doesn't stand for the one that it
  // is copied from.
  const { id: _, ...line } = db.get('sale.line', lines.getRecords()[0]!.id as number)!;
  db.insert('sale.line', { ...line, price: 1000 });
  await lines.reload(active(form));
  await until(() => lines.getRecords().some(row => row.get_value('price') === 1000), 'the new line');
  await until(() => Number(active(form).get_value('total')) >= 1000, 'the new total');
});

test.each([
  ['gets lost', { drop: 'before' }],
  ['is a failure', { status: 500 }],
] as const)(
  'lines that the app reads again by itself show no error if the answer about their total %s',
  async (_how, fault) => {
    const { form, lines } = await open_lines();
    const [line] = lines.getRecords();
    line!.get_field('quantity')!.choose(55, line!);
    await line!.answered();
    await active(form).answered();
    server.world.faults.add({ path: '/data/on_change', ...fault });
    // The edit above has already caused questions, so the test compares with their number. Without
    // waiting for a further one, `answered()` could settle before the faulty question was even
    // sent.
    const questions = () => server.world.requests.filter(({ path }) => path === '/data/on_change').length;
    const before = questions();
    await lines.reload(active(form), true);
    await until(() => questions() > before, 'the question about the total');
    expect(await active(form).answered()).toBe(true);
    expect(messages()).toEqual([]);
  },
);

test('a field that large sales need stays in sight while the answer about their total is lost', async () => {
  const { form, lines } = await open_lines();
  const comment = form.get_field_by_name('comment')!;
  const total = { __class__: 'Eval', v: 'total', d: 0 };
  // Hides the comment while the total is less than 10. If the app took a lost total for missing,
  // the default of 0 would apply, and as 0 is less than 10, the field would vanish. The second
  // quantity checks the same when the total is already outdated.
  comment.pyson_invisible_expr = JSON.stringify({ __class__: 'Less', s1: total, s2: 10 });
  expect(comment.is_visible(active(form))).toBe(true);
  lose_answers();
  for (const quantity of [55, 56]) {
    const [line] = lines.getRecords();
    line!.get_field('quantity')!.choose(quantity, line!);
    await line!.answered();
    await active(form).answered();
    expect(comment.is_visible(active(form))).toBe(true);
  }
});

test.each<[string, 'fails' | 'is lost', object]>([
  ['the server fails with its product', 'fails', { discount: 15 }],
  ['the first answer about its product got lost', 'is lost', { discount: 15, price: 189 }],
])('a line is saved with its discount, although %s', async (_case, first, expected) => {
  const { db, faults } = server.world;
  const answers = vi.spyOn(db.model('sale.line')!, 'on_change');
  // The server repeats the former price, unless it is asked about the product.
  answers.mockImplementation(({ quantity, price }, changed) => {
    if (changed.includes('product') && first === 'fails') throw new Error('No price list');
    return { price: changed.includes('product') ? 189 : price, discount: Number(quantity) >= 10 ? 15 : 0 };
  });
  onTestFinished(() => answers.mockRestore());
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  line.get_field('quantity')!.on_change_method = true;
  if (first === 'is lost') faults.add({ path: '/data/on_change', drop: 'before', times: 1 });
  for (const [name, value] of Object.entries({ product: linked({ id: 4 }), quantity: 12 })) {
    line.get_field(name)!.choose(value, line);
    await line.answered();
  }
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(db.get('sale.line', line.id as number)).toMatchObject({ product: 4, quantity: 12, ...expected });
});

test.each([
  ['after', true],
  ['before', false],
])(
  'a line gets the price and discount of a quantity that is typed %s the server has failed with its product',
  async (_when, has_failed) => {
    const { db } = server.world;
    const answers = vi.spyOn(db.model('sale.line')!, 'on_change');
    answers.mockImplementation(({ quantity }, changed) => {
      if (changed.includes('product')) throw new Error('No price list');
      return Number(quantity) >= 10 ? { discount: 15, price: 6 } : {};
    });
    onTestFinished(() => answers.mockRestore());
    // Price and discount are known to follow from the product, whose question fails. The app must
    // still not empty or hold back the 6 and 15 that the quantity brings.
    connection.reactions.note('sale.line', ['product'], { discount: 5, price: 7 }, { discount: 3, price: 8 });
    const { form, lines } = await open_lines();
    const [line] = lines.getRecords() as [Record];
    line.get_field('quantity')!.on_change_method = true;
    // On an uneven line, the app may learn of the failure last.
    const failure = has_failed ? undefined : server.world.faults.hold('/data/on_change');
    line.get_field('product')!.choose(linked({ id: 4 }), line);
    // Either the failure has arrived, or its request is known to be held. In the second case it is
    // released after the save, so the quantity can't build on it.
    await (failure?.ready ?? line.answered());
    line.get_field('quantity')!.choose(12, line);
    await line.answered();
    expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
    failure?.release();
    const expected = { product: 4, quantity: 12, discount: 15, price: 6 };
    expect(db.get('sale.line', line.id as number)).toMatchObject(expected);
  },
);

test('a line gets the price of its product although the server refuses a quantity before it has told the price', async () => {
  const { db, faults } = server.world;
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  line.get_field('quantity')!.on_change_method = true;
  const price = faults.hold('/data/on_change');
  line.get_field('product')!.choose(linked({ id: 4 }), line);
  await price.ready;
  // Added when the question about the product is already held, so this error meets the next
  // question, the one about 99 pieces.
  faults.add({ path: '/data/on_change', error: 'Only 50 in stock', times: 1 });
  line.get_field('quantity')!.choose(99, line);
  price.release();
  await line.answered();
  // The refusal concerns the quantity. The price has arrived by now, so the amount of the line
  // counts as known.
  expect(line.is_outdated('amount')).toBe(false);
  line.get_field('quantity')!.choose(50, line);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  const expected = { product: 4, quantity: 50, price: db.get('product', 4)!.price };
  expect(db.get('sale.line', line.id as number)).toMatchObject(expected);
});

test('a line can be saved with a typed price although the server never answers about its product', async () => {
  const { db, faults } = server.world;
  connection.reactions.note('sale.line', ['product'], { discount: 5, price: 7 }, { discount: 3, price: 8 });
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  const { discount } = line._values;
  faults.add({ path: '/data/on_change', status: 503 });
  const choose = async (name: string, value: unknown) => {
    line.get_field(name)!.choose(value, line);
    await line.answered();
    await active(form).answered();
  };
  await choose('product', linked({ id: 4 }));
  const save = () => form.save_active_record({ with_childs: true });
  expect(await save()).toBeFalsy();
  // The price of the former product is emptied and, as a required field, stops the save. The
  // discount, which the reaction names too, keeps its stored value, as the last expectation shows.
  expect(line._errors).toEqual({ price: 'required' });
  await choose('price', 5);
  expect(await save()).toBeTruthy();
  expect(db.get('sale.line', line.id as number)).toMatchObject({ product: 4, price: 5, discount });
});

test('a quantity gets its discount without further messages, although the server always fails with two other fields', async () => {
  const { db } = server.world;
  const answers = vi.spyOn(db.model('sale.line')!, 'on_change');
  // Fails as soon as a question mentions the product or the note, which both stay unanswered from
  // before. The discount therefore arrives only if the app also asks about the quantity without
  // them.
  answers.mockImplementation(({ quantity }, changed) => {
    if (changed.includes('product') || changed.includes('note')) throw new Error('Out of order');
    return changed.includes('quantity') ? { discount: Number(quantity) >= 10 ? 15 : 0 } : {};
  });
  onTestFinished(() => answers.mockRestore());
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  for (const name of ['quantity', 'note']) line.get_field(name)!.on_change_method = true;
  const choose = async (name: string, value: unknown) => {
    line.get_field(name)!.choose(value, line);
    await line.answered();
  };
  await choose('note', 'Mine');
  await choose('product', linked({ id: 4 }));
  await choose('price', 5);
  // Watches from here on, because the failures of the earlier choices may well be told. It is the
  // quantity that must not bring them up again.
  const told = vi.spyOn(connection.notifications, 'addSnack');
  await choose('quantity', 12);
  expect(told).not.toHaveBeenCalled();
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(db.get('sale.line', line.id as number)).toMatchObject({ quantity: 12, price: 5, discount: 15 });
});

test('a save does not go on in silence if the server refuses a quantity whose first question got lost', async () => {
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  for (const name of ['quantity', 'note']) line.get_field(name)!.on_change_method = true;
  server.world.faults.add({ path: '/data/on_change', status: 503, times: 1 });
  line.get_field('quantity')!.choose(60, line);
  await line.answered();
  // Replaced after the first question was lost, so the server's objection is still unknown to the
  // app when the note is typed. An answer about the note alone would be empty and hide it.
  const answers = vi.spyOn(server.world.db.model('sale.line')!, 'on_change');
  answers.mockImplementation((_values, changed) => {
    if (changed.includes('quantity')) throw new Refusal(400, 'Only 50 in stock');
    return {};
  });
  onTestFinished(() => answers.mockRestore());
  line.get_field('note')!.choose('Mine', line);
  // The result is left open. What counts is that the user gets to read why 60 pieces are too many.
  await form.save_active_record({ with_childs: true });
  expect(messages()).toContain('Only 50 in stock');
});

test('a sale keeps its required salesperson if the answers about its corrected customer get lost', async () => {
  connection.reactions.note('sale', ['party'], { salesperson: 2 }, { salesperson: 1 });
  // Edited before the form is opened, so that the form reads the design with the required field.
  server.world.designs.edit(21).fields.find(({ name }) => name === 'salesperson')!.required = true;
  const { id, party, salesperson } = a_draft();
  const form = await open_sale(id);
  server.world.faults.add({ path: '/data/on_change', status: 503 });
  type(form, 'party', linked({ id: party + 1 }));
  await active(form).answered();
  // Passes at the first press. Emptying the salesperson would leave a required field without a
  // value, so the former one stays, although the reaction says that it may depend on the customer.
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id)).toMatchObject({ party: party + 1, salesperson });
});

// The numbers are the products chosen in turn. The last one, if given, is the product before whose
// choice the network goes. Without it, the default of 0 matches no product.
test.each([
  ['refuses a product that is then corrected', { error: 'Not sold any more' }, [4, 5]],
  ['refuses a product that is then corrected without a network', { error: 'Not sold any more' }, [4, 5], 5],
  ['fails once with a product', { status: 500 }, [5]],
])('a stored quantity stays if the server %s', async (_how, fault, products, offline = 0) => {
  const { db, faults } = server.world;
  const answers = vi.spyOn(db.model('sale.line')!, 'on_change');
  // Products bring a quantity into lines that have none.
  answers.mockImplementation(({ quantity }) => ({ price: 189, quantity: quantity || 1 }));
  onTestFinished(() => answers.mockRestore());
  for (const quantity of [1, 10])
    connection.reactions.note('sale.line', ['product'], { quantity }, { quantity: null });
  // Written to the server's row before the form reads it, so 30 is a stored quantity and not a
  // typed one.
  db.get('sale.line', db.children('sale', a_draft(), 'lines')[0]!.id)!.quantity = 30;
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  faults.add({ path: '/data/on_change', ...fault, times: 1 });
  for (const id of products) {
    if (id === offline) await leave_network();
    line.get_field('product')!.choose(linked({ id }), line);
    await line.answered();
  }
  if (offline) come_back();
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(db.get('sale.line', line.id as number)).toMatchObject({ product: 5, price: 189, quantity: 30 });
});

test.each([
  ['has refused another one before', { error: 'Not sold any more' }, [4, 5]],
  ['has failed with it once', { status: 500 }, [5]],
])(
  'a product without a price does not keep that of the former one if the server %s',
  async (_how, fault, products) => {
    const { db, faults } = server.world;
    const answers = vi.spyOn(db.model('sale.line')!, 'on_change');
    // Null is a real answer here: this product has no price. It differs from the empty object,
    // which says nothing about the price.
    answers.mockImplementation((_values, changed) => (changed.includes('product') ? { price: null } : {}));
    onTestFinished(() => answers.mockRestore());
    connection.reactions.note('sale.line', ['product'], { price: 7 }, { price: 8 });
    const { form, lines } = await open_lines();
    const [line] = lines.getRecords() as [Record];
    faults.add({ path: '/data/on_change', ...fault, times: 1 });
    for (const id of products) {
      line.get_field('product')!.choose(linked({ id }), line);
      await line.answered();
    }
    // Pressed twice because a first press may stop just for a missing answer. The second must stop
    // too, and for the missing price, instead of saving the price of the former product.
    for (const _press of [1, 2]) expect(await form.save_active_record({ with_childs: true })).toBeFalsy();
    expect(line._errors).toEqual({ price: 'required' });
  },
);

test('a product gets its price although the server has failed with it beside a refused quantity', async () => {
  const { db } = server.world;
  let is_locked = true;
  const answers = vi.spyOn(db.model('sale.line')!, 'on_change');
  // The question about 99 pieces fails with the product and is refused without it. After the price
  // list is unlocked, typing 50 must still ask about the product, or the 189 would not arrive.
  answers.mockImplementation(({ quantity }, changed) => {
    if (changed.includes('product') && is_locked) throw new Error('The price list is locked');
    if (Number(quantity) > 50) throw new Refusal(400, 'Only 50 in stock');
    return changed.includes('product') ? { price: 189 } : {};
  });
  onTestFinished(() => answers.mockRestore());
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  line.get_field('quantity')!.on_change_method = true;
  const choose = async (name: string, value: unknown) => {
    line.get_field(name)!.choose(value, line);
    await line.answered();
  };
  await choose('product', linked({ id: 4 }));
  await choose('quantity', 99);
  is_locked = false;
  await choose('quantity', 50);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(db.get('sale.line', line.id as number)).toMatchObject({ product: 4, quantity: 50, price: 189 });
});

test('required lines that a template has brought stay when the server refuses the next template', async () => {
  const { fields } = server.world.designs.edit(21);
  fields.find(({ name }) => name === 'lines')!.required = true;
  fields.find(({ name }) => name === 'priority')!.on_change_method = true;
  const form = await new_sale();
  // Waits until the new sale has nothing more to ask. A late question of its own could use up one
  // of the two faults below, each of which counts once.
  await quiet(server);
  const lines = [{ product: 3, quantity: 33, price: 4, discount: 0 }];
  // Two faults on one path, each for one request: "low" brings a line, then "normal" is refused.
  // The line came with the first template, but emptying required lines would leave the sale
  // without what it needs.
  server.world.faults.add({ path: '/data/on_change', body: { lines }, times: 1 });
  server.world.faults.add({ path: '/data/on_change', error: 'No such template', times: 1 });
  for (const priority of ['low', 'normal']) {
    type(form, 'priority', priority);
    await active(form).answered();
  }
  expect(active(form).get_value('lines')).toHaveLength(1);
});

test('a discount that depends on the price is that of the new product, although the server has failed with it once', async () => {
  const { db } = server.world;
  const answers = vi.spyOn(db.model('sale.line')!, 'on_change');
  let has_failed = false;
  answers.mockImplementation(({ price }, changed) => {
    const is_chosen = changed.includes('product');
    if (is_chosen && !has_failed) {
      has_failed = true;
      throw new Error('The price list is locked');
    }
    // Asked about the product, the server reckons with 189, and as this is more than 100, the
    // discount is 15. Asked about the quantity alone, it reckons with the price that it is sent,
    // so a discount from such an answer may belong to the former product.
    const current = is_chosen ? 189 : Number(price);
    return { price: current, discount: current > 100 ? 15 : 3 };
  });
  onTestFinished(() => answers.mockRestore());
  const { form, lines } = await open_lines();
  const [line] = lines.getRecords() as [Record];
  line.get_field('quantity')!.on_change_method = true;
  for (const [name, value] of Object.entries({ product: linked({ id: 4 }), quantity: 12 })) {
    line.get_field(name)!.choose(value, line);
    await line.answered();
  }
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(db.get('sale.line', line.id as number)).toMatchObject({ price: 189, discount: 15 });
});

test('the server calculates with the stored discount of a line whose form was closed without saving another one', async () => {
  const { db, designs } = server.world;
  const view = designs.edit(22);
  // Takes the discount out of the list of lines, so that only the form of a line has it. Closing
  // the form therefore has to clean up a value that the list itself doesn't show.
  view.fields = view.fields.filter(({ name }) => name !== 'discount');
  const { form: sale, lines } = await open_lines();
  lines.on_change_method = true;
  const [row] = lines.getRecords() as [Record];
  const stored_line = db.get('sale.line', row.id as number)!;
  stored_line.discount = 15;
  const answers = vi.spyOn(db.model('sale')!, 'on_change');
  // Lays the sent line over the stored one, as a server does with partial values. If the discarded
  // 20 were still sent, the comment would say 20, and a discount sent as null would show as null.
  // The stored 15 remains if it is sent or left out.
  answers.mockImplementation(({ lines: [line] }) => ({
    comment: `${{ ...stored_line, ...line }.discount} % off`,
  }));
  onTestFinished(() => answers.mockRestore());
  const form = lines.openFormView(row) as Screen;
  await until(() => form.default_save_action && form.active_record, 'the form of the line');
  type(form, 'discount', 20);
  // Puts the typed discount into the row, as happens while the form is open. Closing the form then
  // has to take it back before the list asks about the sale.
  lines.flush_open_form();
  form._on_modal_close?.();
  lines.return_to_list();
  await until(() => active(sale).get_value('comment'), 'the answer');
  await active(sale).answered();
  expect(active(sale).get_value('comment')).toBe('15 % off');
});

test('the total of a sale stays known after the form of a line was closed without saving a value that the list lacks', async () => {
  const view = server.world.designs.edit(22);
  view.fields = view.fields.filter(({ name }) => name !== 'discount');
  const { form: sale, lines } = await open_lines();
  const form = lines.openFormView(lines.getRecords()[0]!) as Screen;
  await until(() => form.default_save_action && form.active_record, 'the form of the line');
  type(form, 'discount', 20);
  lines.flush_open_form();
  form._on_modal_close?.();
  lines.return_to_list();
  await active(sale).answered();
  // The discarded discount must not leave its mark on the sale: nothing has changed in the end, so
  // the total that was read still holds.
  expect(active(sale).is_outdated('total')).toBe(false);
});

test('a new line still needs a price after its form was closed without saving a typed one', async () => {
  const { lines } = await open_lines();
  // The row is given no price, so just the price typed in its form could make it valid.
  const row = lines.addRecord({ values: { product: 3, quantity: 1 } });
  // Used twice for the same row. The second form shows what the first has left behind in it.
  const open_form = async () => {
    const form = lines.openFormView(row) as Screen;
    await until(() => form.default_save_action && form.active_record, 'the form of the line');
    return form;
  };
  const form = await open_form();
  type(form, 'price', 5);
  lines.flush_open_form();
  form._on_modal_close?.();
  lines.return_to_list();
  // If the discarded 5 had stayed in the row, or the row still counted the price as filled in,
  // this check would pass, and a line without a confirmed price could be saved.
  expect(active(await open_form()).validate()).toBe(false);
});
