/*
 * Checks what a phone does with changes that are saved while it has no network. Each journey first
 * lets the phone fetch its copies, then cuts the network, saves, and connects again. "Saved" then
 * means stored on the phone, and only the records in `world.db` tell what has reached the server.
 * `server.sync` shows the saves that are still pending.
 */
import { expect, type Journey, journey, open_route, sign_in } from './harness.ts';

/** Signs in on a phone that works offline, and waits until it has its copies. */
async function prepare(given: Journey) {
  // The digit belongs to the time of a finished synchronisation. Cutting the network before it
  // appears would leave the phone without the records that the journeys open.
  const { phone } = given;
  await sign_in(given, 'eva@example.com');
  await phone.press('Open menu');
  await phone.press(/ONLINE/);
  await phone.see(/Last synchronisation: \d/);
}

journey('linked records and photos made without a network are sent when it is back', async given => {
  const { phone, server } = given;
  const { db } = server.world;
  phone.files.set('file:///photos/box.png', Buffer.from('a photo'));
  const count = db.all('movement').length;
  await prepare(given);
  phone.set_network(false);
  await open_route(phone, 'Products');
  await phone.press('New');
  await phone.type('Name', 'Box');
  await phone.type('Code', 'B-1');
  await phone.type('Price', '7');
  await phone.press('Save');
  await phone.see('Saved');
  // The new product exists only on the phone at this point. It must outlast the restart and be on
  // offer when the movement asks for a product.
  await phone.restart();
  await phone.see(/^Notifica/);
  await open_route(phone, 'Stock movements');
  await phone.press('New');
  await phone.type('Reference', 'NEW-1');
  await phone.press('Product');
  await phone.press(/Box/);
  await phone.press('Add file: Photo');
  await phone.press('Choose file');
  await phone.choose('files', 'file:///photos/box.png');
  await phone.press('Save');
  await phone.see('Saved');
  expect(db.all('movement')).toHaveLength(count);

  phone.set_network(true);
  await phone.until(() => db.all('movement').length > count, 'movement on the server');
  // The movement was linked while the server had no such product. It must arrive with the id that
  // the server's own record has.
  const { id } = db.all('product').find(({ code }) => code === 'B-1')!;
  expect(db.all('movement').at(-1)).toMatchObject({
    reference: 'NEW-1',
    product: id,
    photo: { name: 'box.png' },
  });
});

journey('each edit without a network is sent when it is back', async given => {
  const { phone, server } = given;
  // Keeps the stored record itself, so `movement.remark` shows each edit as soon as it arrives.
  const movement = server.world.db.all('movement')[0]!;
  await prepare(given);
  await open_route(phone, 'Stock movements');
  await phone.press(`Open ${movement.reference}`);
  for (const remark of ['First', 'Second', 'Third']) {
    phone.set_network(false);
    await phone.type('Remark', remark);
    await phone.press('Save');
    await phone.see('Saved');
    phone.set_network(true);
    await phone.until(() => movement.remark === remark, `"${remark}" on the server`);
    // The phone deletes what was sent once it knows the server's answer.
    await expect.poll(() => server.sync.documents(5, 'pending_transactions:')).toEqual([]);
  }
});

journey('a line made without a network is changed after a restart, and sent once', async given => {
  const { phone, server } = given;
  const { db } = server.world;
  // The server's lines only. The phone counts two after the first save, while this stays at one
  // until the network is back.
  const lines = () => db.all('sale.line').filter(({ sale }) => sale === 2);
  const product = db.rec_name('product', db.get('product', 3)!);
  const open_sale = async () => {
    await open_route(phone, 'Sales');
    await phone.press(/^Open S-0002/);
  };
  await prepare(given);
  phone.set_network(false);
  await open_sale();
  await phone.press('New line');
  await phone.press('Product');
  await phone.press(product);
  await phone.type('Quantity', '7');
  await phone.type('Price', '5');
  await phone.press('Save');
  await phone.see('Lines (2)');
  await phone.press('Save');
  await phone.see('Saved');
  await phone.restart();
  await phone.see(/^Notifica/);
  await open_sale();
  await phone.press('Lines (2)');
  await phone.press(`Open ${product}`);
  await phone.type('Quantity', '8');
  // The first press closes the form of the line, the second saves the sale.
  await phone.press('Save');
  await phone.press('Save');
  await phone.see('Saved');
  expect(lines()).toHaveLength(1);

  phone.set_network(true);
  await phone.until(() => lines().some(({ quantity }) => quantity === 8), 'changed line on the server');
  // The lengths must agree too: `{}` accepts the line that was there before, and a new line sent
  // twice, once with 7 and once with 8, would make three.
  expect(lines()).toMatchObject([{}, { product: 3, quantity: 8, price: 5 }]);
});

journey('the question about a refused save waits until the user stops typing', async given => {
  const { phone, server } = given;
  await prepare(given);
  phone.set_network(false);
  await open_route(phone, 'Products');
  await phone.press(/^Open Decaf coffee 250 g/);
  await phone.type('Price', '-5');
  await phone.press('Save');
  await phone.see('Saved');
  await open_route(phone, 'Stock movements');
  await phone.press('Open M-00001');
  phone.set_network(true);
  let text = '';
  // `left` falls only once the server has refused the price of -5, so the typing goes on for 20
  // more rounds, at least 2 s, with the question due. Each round replaces the text with one that
  // is an "x" longer, so there is a change to notice.
  for (let left = 20; left; text += 'x') {
    await phone.type('Remark', text);
    await new Promise(done => setTimeout(done, 100));
    const [save] = await server.sync.documents(5, 'pending_transactions:');
    if (save?.status === 'refused') left--;
  }
  expect(phone.sees('Discard')).toBe(false);
  await phone.press('Keep');
});
