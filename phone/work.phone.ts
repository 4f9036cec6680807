/*
 * Does a user's daily work in the app and compares the outcome with the server's records, the
 * phone's files or the screen. Most journeys begin with `open_sale`, which leaves S-0002 open, and
 * end by looking the sale up again on the server. Where timing matters, a request is held before
 * the press that sends it, `ready` is awaited before the user goes on, and `release` lets the
 * answer come.
 */
import { enter, expect, type Journey, journey, open_route, sign_in } from './harness.ts';

/**
 * Searches anew at each call, so a check after a save gets the record as it is then. An unknown
 * number gives undefined, and fails at the first property that is read.
 */
const sale = ({ server }: Journey, number: string) =>
  server.world.db.all('sale').find(each => each.number === number)!;

/**
 * Returns only when the comment field is on the screen, so callers can type at once.
 */
async function open_sale(given: Journey) {
  await sign_in(given);
  await open_route(given.phone, 'Sales', 'Sales and customers');
  await given.phone.press(/^Open S-0002/);
  await given.phone.see('Comment');
}

journey('text that is typed during a slow save is kept, and saved by the next press', async given => {
  const { phone, server } = given;
  await open_sale(given);
  const save = server.world.faults.hold('/data/save');
  await phone.type('Comment', 'First');
  await phone.press('Save');
  // Without this wait, the second text could be typed before the save is on its way, and go with
  // it.
  await save.ready;
  await phone.type('Comment', 'Second');
  save.release();
  await phone.see('Saved');
  expect(sale(given, 'S-0002').comment).toBe('First');
  await phone.press('Save');
  // "Saved" may still be there from the first save, so this waits for the server's record instead.
  await phone.until(() => sale(given, 'S-0002').comment === 'Second', 'second comment on the server');
});

journey('text that is typed while the same record loads again is kept and saved', async given => {
  const { phone, server } = given;
  await open_sale(given);
  await phone.press('Back to the list');
  await phone.see(/^Open S-0003/);
  // Lets the list's own requests end first, so that the hold below catches the one for the record.
  await phone.settle();
  const read = server.world.faults.hold('/data/get');
  await phone.press(/^Open S-0002/);
  await read.ready;
  await phone.type('Comment', 'Early');
  read.release();
  // The late answer has arrived by now, and must not have replaced the typed text.
  await phone.settle();
  expect(phone.text('Comment')).toBe('Early');
  await phone.press('Save');
  await phone.see('Saved');
  expect(sale(given, 'S-0002').comment).toBe('Early');
});

journey('a save whose answer is lost is done once, and the text stays', async given => {
  const { phone, server } = given;
  await open_sale(given);
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await phone.type('Comment', 'Once');
  await phone.press('Save');
  await phone.settle();
  expect(phone.text('Comment')).toBe('Once');
  expect(sale(given, 'S-0002').comment).toBe('Once');
});

journey('going back with unsaved work asks first', async given => {
  const { phone } = given;
  await open_sale(given);
  await phone.type('Comment', 'Unsaved');
  // Typing has opened the keyboard. The first back key only closes it, and the second reaches the
  // app. The iOS branch takes the app's own button.
  if (phone.system === 'android') {
    await phone.back();
    expect(phone.is_keyboard_open).toBe(false);
    await phone.back();
  } else await phone.press('Back to the list');
  await phone.see(/^You have unsaved changes/);
  await phone.press('Save');
  await phone.see(/^Open S-0003/);
  expect(sale(given, 'S-0002').comment).toBe('Unsaved');
});

journey('a half written comment is there again after the system has ended the app', async given => {
  const { phone } = given;
  await open_sale(given);
  await phone.type('Comment', 'Half written');
  // A restart clears the app's timers, so a write that still waits for one would be lost. The
  // journey therefore goes on only when the entry exists.
  const is_kept = () => [...phone.entries.keys()].some(name => name.includes('begun'));
  await phone.until(is_kept, 'stored comment');
  await phone.restart();
  await phone.see(/^Not saved yet: Sale: S-0002/);
  await open_route(phone, 'Sales', 'Sales and customers');
  await phone.press(/^Open S-0002/);
  // The field can appear before its kept text does, and `text` gives undefined while there is no
  // field, so this polls.
  await phone.until(() => phone.text('Comment') === 'Half written', 'the comment');
  await phone.press('Save');
  await phone.see('Saved');
  expect(sale(given, 'S-0002').comment).toBe('Half written');
});

journey('an order gets lines and a photo', async given => {
  const { phone, server } = given;
  const { db } = server.world;
  phone.files.set('file:///photos/label.png', Buffer.from('a photo'));
  await open_sale(given);
  await phone.press('New line');
  await phone.press('Product');
  await phone.press(db.rec_name('product', db.get('product', 3)!));
  await phone.type('Quantity', '7');
  await phone.press('Save');
  // One line was there before, and the new one makes two.
  await phone.see('Lines (2)');
  await phone.press('More: Documents');
  await phone.press('New Attachment');
  await phone.press('Choose file');
  await phone.choose('files', 'file:///photos/label.png');
  await phone.press('Save');
  await phone.see('Saved');
  const { id } = sale(given, 'S-0002');
  expect(db.all('sale.line').filter(line => line.sale === id)).toHaveLength(2);
  const data = Buffer.from('a photo').toString('base64');
  expect(db.all('attachment').at(-1)).toMatchObject({ filename: 'label.png', record: id, data });
});

journey('the script of a field answers an edit, and the result is saved', async given => {
  const { phone, server } = given;
  const task = () => server.world.db.all('task').find(({ state }) => state !== 'done')!;
  // Taken before the edit: once this task is done, `task()` would find another one. The last check
  // goes by `id` for the same reason.
  const { id, title } = task();
  await sign_in(given);
  await open_route(phone, 'Tasks', 'Work');
  await phone.press(`Open ${title}`);
  await phone.type('Progress %', '100');
  await phone.press('Save');
  await phone.see('Saved');
  // Only the progress was typed, so the state comes from the script.
  expect(server.world.db.get('task', id)).toMatchObject({ progress: 100, state: 'done' });
});

/** Prints the sale on the screen, and opens it in another app. Gives the address of the file. */
async function print({ phone }: Journey) {
  await phone.press('Print');
  // No choice is given, which cancels the sheet.
  if (phone.system === 'ios') await phone.choose('share');
  const file = await phone.until(() => phone.opened.find(each => each.endsWith('.pdf')), 'opened file');
  // `phone.files` is searched with a `file:` address, but the opened one can begin with
  // `content:`. An address that already begins with `file:` stays as it is.
  return file.replace('content:', 'file:');
}

journey('a printed sale opens in another app, and is deleted when its user signs out', async given => {
  const { phone } = given;
  await open_sale(given);
  const stored = await print(given);
  expect(phone.read_file(stored).toString('latin1')).toMatch(/^%PDF/);

  await phone.press('Open menu');
  await phone.press('Sign out');
  await phone.see(/^E-mail/);
  expect(phone.files.has(stored)).toBe(false);
});

journey('a list that is exported to Excel opens in another app as a workbook', async given => {
  const { phone, server } = given;
  server.world.designs.edit(20).actions.find(({ name }) => name === 'export')!.show_button = true;
  await sign_in(given);
  await open_route(phone, 'Sales', 'Sales and customers');
  await phone.press('Export');
  if (phone.system === 'ios') await phone.choose('share');
  const file = await phone.until(() => phone.opened[0], 'opened file');
  expect(file).toMatch(/\.xlsx$/);
});

journey('a printed sale is deleted when another user signs in after the end of the session', async given => {
  const { phone, server } = given;
  await open_sale(given);
  const stored = await print(given);
  // The order matters: the same user comes back first and still has the file, then another user
  // signs in and it must be gone.
  for (const [email, is_kept] of [
    ['ana@example.com', true],
    ['ben@example.com', false],
  ] as const) {
    // The app learns of this only from its next request, which the press below causes.
    server.world.sign_out();
    await phone.press(/^Notifica/);
    await phone.see(/^E-mail/);
    await enter(phone, email);
    expect(phone.files.has(stored)).toBe(is_kept);
  }
});

journey('a delivery gets its day and time from the pickers of the system', async given => {
  const { phone } = given;
  await open_sale(given);
  await phone.press('Delivery');
  // Months count from 0, so this is 6 May 2027, 07:08 in the machine's time zone.
  const moment = new Date(2027, 4, 6, 7, 8);
  if (phone.system === 'android') {
    // Android asks in two sheets, one after the other. On iOS both pickers are views in the app,
    // and "OK" confirms them together.
    await phone.choose('date', moment.toISOString());
    await phone.choose('time', moment.toISOString());
  } else {
    const picker = (mode: string) =>
      phone.until(
        () => phone.find(view => view.name === 'RNDateTimePicker' && view.props.mode === mode),
        mode,
      );
    for (const mode of ['date', 'time'])
      phone.send(await picker(mode), 'topChange', { timestamp: moment.getTime(), utcOffset: 0 });
    await phone.press('OK');
  }
  await phone.press('Save');
  await phone.see('Saved');
  const { delivery } = sale(given, 'S-0002');
  // The server keeps UTC without saying so: "2027-05-06 07:08:00" has to become
  // "2027-05-06T07:08:00Z" to be read as the same moment.
  expect(new Date(`${String(delivery).replace(' ', 'T')}Z`)).toEqual(moment);
});

journey('"None" in the pickers of the system empties a delivery', async given => {
  const { phone } = given;
  // If the delivery were empty from the start, the last check would prove nothing.
  expect(sale(given, 'S-0002').delivery).toBeTruthy();
  await open_sale(given);
  await phone.press('Delivery');
  if (phone.system === 'android') await phone.choose('date', 'None');
  else await phone.press('None');
  await phone.press('Save');
  await phone.see('Saved');
  expect(sale(given, 'S-0002').delivery).toBeNull();
});

journey('a card shows that it is pressed, but not when a finger begins to scroll there', async given => {
  const { phone } = given;
  await sign_in(given);
  await open_route(phone, 'Sales', 'Sales and customers');
  const card = /^S-0002/;
  // Joins the background colours of the view and its ancestors into one text, so a change on any
  // level shows.
  const look = async () => String((await phone.see(card)).map(({ props }) => props.backgroundColor));
  const still = await look();
  const scrolling = await phone.hold(card);
  scrolling('scrolls');
  // Takes at least 100 ms (five pauses of 20), in which a late highlight would appear.
  await phone.settle();
  expect(await look()).toBe(still);
  const pressing = await phone.hold(card);
  await expect.poll(look).not.toBe(still);
  // This end of the touch is no press, so the card doesn't open and can still be looked at.
  pressing('scrolls');
  await expect.poll(look).toBe(still);
});
