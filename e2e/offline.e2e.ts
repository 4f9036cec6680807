/*
 * Drives the app in a browser through a lost connection: edits are saved while the server is out
 * of reach, then the connection returns and the rows in `server.world.db` are compared with what
 * was typed. `ready` has to come first in a journey, because it installs the `navigator.onLine`
 * that `network` later steers through session storage. `network` then changes two things together,
 * the routing of requests and what the page believes about its connection. The count that
 * `read_status` waits for is the journeys' signal that a save has reached the device, or that the
 * queue has been sent, so database checks follow it.
 */
import type { Page } from 'playwright-core';
import { button, expect, field, journey, open_menu, open_route, pick, sign_in, the_bell } from './harness.ts';

/** Cuts or restores the connection to the server. The app's own files still load, as they do on a phone. */
async function network(page: Page, connected: boolean) {
  // A call with `true` builds a new RegExp, so `unroute` relies on Playwright comparing the
  // pattern and not the object. Other paths go through, which is why a reload still works while
  // cut.
  const cut = /\/(app\/v1|sync)\//;
  if (connected) await page.unroute(cut);
  else await page.route(cut, route => route.abort('internetdisconnected'));
  // The flag is written before the event is sent, so a listener that reads `navigator.onLine`
  // already gets the new answer. Session storage outlasts a reload, and so does the route above: a
  // page that is reloaded while cut comes up offline again.
  await page.evaluate(on => {
    sessionStorage.setItem('offline', on ? '' : 'yes');
    dispatchEvent(new Event(on ? 'online' : 'offline'));
  }, connected);
}

/**
 * The button's name says either ONLINE or OFFLINE, and the pattern takes both, so this works on
 * each side of a cut. `waitFor` fails the journey if the line never shows.
 */
async function read_status(page: Page, line: string | RegExp) {
  await open_menu(page);
  await page.getByRole('button', { name: /(ON|OFF)LINE/ }).click();
  await page.getByText(line).waitFor();
}
/**
 * `getByText` also finds a string inside a longer text, so `pending(1)` would accept a count of
 * 10, too. The journeys here stay at 3 or below.
 */
const pending = (count: number) => `Changes to send: ${count}`;

async function add_movement(page: Page, reference: string) {
  await open_route(page, 'Stock movements');
  await button(page, 'New').click();
  await field(page, 'Reference').fill(reference);
  await pick(page, 'Product', 'Quinoa 250 g');
  await button(page, 'Save').click();
}

/** Signs in, and waits until the device has everything that it needs to work offline. */
async function ready(page: Page, url: string) {
  // An init script runs before the page's own scripts, on this reload and on later ones. The
  // getter reads the flag anew at each access, so `network` needs no further patching.
  await page.addInitScript(() => {
    Object.defineProperty(navigator, 'onLine', { get: () => !sessionStorage.getItem('offline') });
  });
  // The document that is already loaded never ran the init script, so it is loaded again before
  // signing in.
  await page.reload();
  await sign_in(page, url, 'eva@example.com');
  // The digit matters: the label alone, with no time after it, does not count as synchronised.
  await read_status(page, /Last synchronisation: \d/);
}

// Queues one edit and two new records, in that order, and looks at them again after a reload
// before anything is sent.
journey('records saved offline arrive at the server once, and in order', async ({ page, server }) => {
  await ready(page, server.url);

  await network(page, false);
  await open_route(page, 'Stock movements');
  await page.getByText('M-00001').first().click();
  await field(page, 'Remark').fill('Damp');
  await button(page, 'Save').click();
  await read_status(page, pending(1));
  await add_movement(page, 'NEW-1');
  await read_status(page, pending(2));
  await add_movement(page, 'NEW-2');
  await read_status(page, pending(3));

  // The reload empties the page's memory, so the three changes seen below must come from what the
  // device has stored.
  await page.reload();
  await the_bell(page).waitFor();
  await open_route(page, 'Stock movements');
  await page.getByRole('img', { name: 'Waits to be sent' }).first().waitFor();
  await page.getByText('NEW-2').first().click();
  await expect.poll(() => field(page, 'Reference').inputValue()).toBe('NEW-2');
  await read_status(page, pending(3));
  await page.getByRole('button', { name: 'NEW-1' }).last().click();
  await expect.poll(() => field(page, 'Reference').inputValue()).toBe('NEW-1');
  await open_route(page, 'Stock movements');
  await page.getByText('M-00001').first().click();
  await expect.poll(() => field(page, 'Remark').inputValue()).toBe('Damp');
  // The server still has the old remark, which proves that "Damp" in the form came from the
  // device.
  expect(server.world.db.get('movement', 1)!.remark).not.toBe('Damp');

  await network(page, true);
  await read_status(page, pending(0));
  expect(server.world.db.get('movement', 1)!.remark).toBe('Damp');
  // The rows after the first 5000 count as the new ones. A movement that was sent twice would add
  // a third reference, and a wrong order would swap the two, so `toEqual` catches both.
  const made = server.world.db.all('movement').slice(5000);
  expect(made.map(({ reference }) => reference)).toEqual(['NEW-1', 'NEW-2']);
});

// The device accepts a price of -5, and the refusal comes when the change is sent. "Keep" leaves
// the change in the queue, so the count is 1 again afterwards.
journey('a refused offline edit can be kept, and corrected later', async ({ page, server }) => {
  await ready(page, server.url);
  const name = 'Decaf coffee 250 g';
  const price = field(page, 'Price');
  const open_product = async () => {
    await open_route(page, 'Products');
    await page.getByText(name).first().click();
  };
  await network(page, false);
  await open_product();
  await price.fill('-5');
  await button(page, 'Save').click();
  // Waits until the edit is queued. Restoring the connection earlier could turn this into an
  // ordinary online save.
  await read_status(page, pending(1));
  await network(page, true);
  await button(page, 'Keep').click();
  await open_product();
  await page.getByText('Refused by the server: A price is never below 0').filter({ visible: true }).waitFor();
  await expect.poll(() => price.inputValue()).toBe('-5,00');

  await read_status(page, pending(1));
  // Second way to the kept edit: through its entry in the status, where "Correct" brings back the
  // refused value.
  await page.getByRole('button', { name }).last().click();
  await button(page, 'Correct').click();
  await expect.poll(() => price.inputValue()).toBe('-5,00');
  await price.fill('5');
  await button(page, 'Save').click();
  await read_status(page, pending(0));
  expect(server.world.db.all('product').find(product => product.name === name)!.price).toBe(5);
});

journey('a product created offline can be chosen', async ({ page, server }) => {
  await ready(page, server.url);
  // Both products get the code X1, so the final query would also find "Oat bran" if the discarded
  // product had reached the server.
  const fill = async (name: string, price: string) => {
    await field(page, 'Name').fill(name);
    await field(page, 'Code').fill('X1');
    await field(page, 'Price').fill(price);
    await button(page, 'Save').click();
  };
  await network(page, false);
  await open_route(page, 'Products');
  await button(page, 'New').click();
  await fill('Oat bran', '-5');
  await read_status(page, pending(1));
  await open_route(page, 'Stock movements');
  await button(page, 'New').click();
  await pick(page, 'Product', 'Oat bran');

  await open_route(page, 'Products');
  // The hidden form of the movement has this text, too, and so has the message that it is not saved yet.
  await page.getByText('Oat bran', { exact: true }).filter({ visible: true }).click();
  await network(page, true);
  await button(page, 'Discard').click();
  // The form must be empty before "Wheat bran" is typed, or the reset could wipe the new text.
  await expect.poll(() => field(page, 'Name').inputValue()).toBe('');
  await fill('Wheat bran', '5');
  const made = () => server.world.db.all('product').filter(({ code }) => code === 'X1');
  // For an array, `toMatchObject` also compares the length: exactly one product may have the code
  // X1.
  await expect.poll(made).toMatchObject([{ name: 'Wheat bran', price: 5 }]);
});

journey(
  'a new product that was refused is corrected and ticked, though a movement names it',
  async ({ page, server }) => {
    await ready(page, server.url);
    const active = page.getByRole('checkbox', { name: 'Active' });
    const price = field(page, 'Price');
    await network(page, false);
    await open_route(page, 'Products');
    await button(page, 'New').click();
    await field(page, 'Name').fill('Oat bran');
    await field(page, 'Code').fill('X1');
    await price.fill('-5');
    // Starts from an unticked box whatever the default is, so that the single click after
    // "Correct" ticks it and `active: true` can only come from the correction.
    if (await active.isChecked()) await active.click();
    await button(page, 'Save').click();
    await read_status(page, pending(1));
    await open_route(page, 'Stock movements');
    await button(page, 'New').click();
    await field(page, 'Reference').fill('NEW-1');
    await pick(page, 'Product', 'Oat bran');
    await button(page, 'Save').click();
    await read_status(page, pending(2));

    await network(page, true);
    await button(page, 'Correct').click();
    await expect.poll(() => price.inputValue()).toBe('-5,00');
    await price.fill('5');
    await active.click();
    await button(page, 'Save').click();
    await read_status(page, pending(0));
    const product = server.world.db.all('product').find(({ code }) => code === 'X1')!;
    expect(product).toMatchObject({ price: 5, active: true });
    // The movement was saved before its product had an id from the server. After sending, it has
    // to carry the id of the stored row.
    expect(server.world.db.all('movement').at(-1)!.product).toBe(product.id);
  },
);

journey('a sale made offline gets a customer, whose name stays in sight', async ({ page, server }) => {
  await ready(page, server.url);
  const customer = page.getByRole('combobox', { name: 'Customer', exact: true });
  const new_sale = async () => {
    await open_route(page, 'Sales');
    await button(page, 'New').click();
  };
  // The device keeps no customers, but the app remembers the list until it ends.
  await new_sale();
  await customer.click();
  const customers = page.getByRole('dialog', { name: 'Customer' });
  await customers.getByLabel('Castro Tools', { exact: true }).waitFor();
  await customers.getByRole('button', { name: 'Close' }).click();
  await customers.waitFor({ state: 'detached' });

  await network(page, false);
  await new_sale();
  await pick(page, 'Customer', 'Castro Tools');
  await page.getByRole('combobox', { name: 'Date', exact: true }).click();
  // `nth` counts from 0, so this is the sixteenth cell. The chosen date is not checked later.
  await page.getByRole('gridcell').nth(15).click();
  await button(page, 'New line').click();
  await pick(page, 'Product', 'Quinoa 250 g');
  await field(page, 'Quantity').fill('3');
  await field(page, 'Price').fill('4');
  await button(page, 'Save').last().click();
  // The line's dialog must be gone first, or the next "Save" could mean the line's button and not
  // the sale's.
  await button(page, 'Close').waitFor({ state: 'detached' });
  await button(page, 'Save').click();
  await page.getByText('Saved').waitFor();
  await customer.getByText('Castro Tools').waitFor();

  // The reload ends the app and its remembered list of customers, so the name must now come from
  // what was stored with the sale.
  await page.reload();
  await the_bell(page).waitFor();
  await open_route(page, 'Sales');
  await page.getByText('Castro Tools').first().click();
  await customer.getByText('Castro Tools').waitFor();
  await network(page, true);
  // The number appears once the server has taken the sale. The name is checked again after that,
  // because the server's answer must not blank it.
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0141');
  await customer.getByText('Castro Tools').waitFor();
  const { db } = server.world;
  const sale = db.all('sale').at(-1)!;
  expect([db.get('party', sale.party)!.name, db.all('sale.line').at(-1)]).toMatchObject([
    'Castro Tools',
    { sale: sale.id, quantity: 3 },
  ]);
});

journey('no picker opens for a date that arrives with the network', async ({ page, server }) => {
  await ready(page, server.url);
  await network(page, false);
  await open_route(page, 'Tasks');
  await page.getByText('Check stock').first().click();
  await field(page, 'Start').click();
  // The app would go on to the next field, "End", but its value is not on the device.
  await button(page, 'OK').click();
  await network(page, true);
  await page.getByRole('combobox', { name: 'End' }).waitFor();
  // This follows at once when "End" has its value. A picker that opened by itself for "End" would
  // be in the way, and the dialog of "Due" would not come up.
  await page.getByRole('combobox', { name: 'Due' }).click();
  await page.getByRole('dialog', { name: 'Due' }).waitFor();
});
