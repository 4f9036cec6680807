/*
 * Checks that a new date on a sale is still saved when the sale's lines are unreadable, slow to
 * arrive or incomplete. Each test opens the sale whose id was set just before it, types the date,
 * saves, and compares what the server has stored. The field flags are set once, as the module
 * loads, and apply to all the tests.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { view_of } from '../../../devserver/views';
import { server, with_server } from '../../screens/testing';
import { change_delays, quiet } from '../../testing';
import { a_draft, active, messages, open_sale, stored, type } from './testing';

// The server calculates with the lines when the date changes, and a sale needs lines.
const { fields } = view_of(21)!;
Object.assign(fields.find(({ name }) => name === 'lines')!, { required: true, on_change_method: true });
Object.assign(fields.find(({ name }) => name === 'date')!, { on_change_method: true });
with_server();

const date = '2026-03-09';
let id: number;
beforeEach(() => {
  id = a_draft().id;
});

test.each([
  ['must not read its lines', { error: 'You have no access to sale lines' }],
  ['has a weak line', { drop: 'before' as const }],
])('the date of a sale can be changed by a user who %s', async (_who, fault) => {
  const form = await open_sale(id);
  // Requests from opening the form must end first, or the fault below could hit them too.
  await quiet(server);
  // From here until the save, only the lines are read.
  server.world.faults.add({ path: '/data/get', ...fault });
  type(form, 'date', date);
  // The answer has to come while the fault still applies; clearing it earlier could let the lines
  // be read after all.
  await active(form).answered();
  server.world.faults.clear();
  expect(messages()).toEqual([]);
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id).date).toBe(date);
});

test('the date of a sale can be changed while its lines are still being read', async () => {
  const form = await open_sale(id);
  await quiet(server);
  // Only a delay of exactly 10,000 ms shrinks, to 50 ms; one of 300 stays 300.
  const clock = change_delays(delay => (delay === 10_000 ? 50 : delay));
  onTestFinished(() => clock.mockRestore());
  const reading = server.world.faults.hold('/data/get');
  // Nothing releases the reading before the test ends, so the save has to succeed without it.
  onTestFinished(() => reading.release());
  type(form, 'date', date);
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id).date).toBe(date);
});

test('an old line without a price does not prevent a change of the date', async () => {
  // Set before the form is opened, so that the form reads the line with its null price.
  server.world.db.children('sale', { id }, 'lines')[0]!.price = null;
  // Like many servers, this one repeats all that it is asked about.
  const answers = vi.spyOn(server.world.db.model('sale')!, 'on_change').mockImplementation(values => values);
  onTestFinished(() => answers.mockRestore());
  const form = await open_sale(id);
  type(form, 'date', date);
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id).date).toBe(date);
});
