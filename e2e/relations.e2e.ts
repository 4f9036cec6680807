/*
 * Exercises fields that refer to other records, and the ways from one record to another: choices
 * in a form, stepping through a list, links, chats and notifications. Expected values are worked
 * out from the server's database and then compared with the page. Rows are often inserted while a
 * form is open or was open a moment before, so a list of choices that the app remembered for too
 * long makes a journey fail. `open_sales` gives several journeys their start and returns when the
 * first card is there.
 */
import type { Page } from 'playwright-core';
import { users } from '../devserver/data/users.ts';
import type { Values } from '../devserver/http.ts';
import type { DevServer } from '../devserver/server.ts';
import {
  button,
  expect,
  journey,
  newest_first,
  open_route,
  pick,
  results,
  sign_in,
  the_bell,
} from './harness.ts';

/**
 * Matches names such as "S-0002 - …". The filter leaves out cards that are on the page but hidden,
 * as in `number` below.
 */
const cards = (page: Page) => page.getByRole('button', { name: /^S-\d{4} - / }).filter({ visible: true });
const number = (page: Page) => page.getByLabel('Number', { exact: true }).filter({ visible: true });

async function open_sales(page: Page, server: DevServer) {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await cards(page).first().waitFor();
}

journey('the choices of a contact follow the chosen customer', async ({ page, server }) => {
  const { db } = server.world;
  const [first, second] = db.all('party').filter(({ kind }) => kind === 'customer');
  const contacts = page.getByRole('dialog', { name: 'Contact' });
  await open_sales(page, server);
  await button(page, 'New').click();
  // The second round uses the same form, so it fails if the contacts of the first customer are
  // still offered.
  for (const customer of [first!, second!]) {
    await pick(page, 'Customer', customer.name);
    // The order of the table is kept, and `toEqual` compares order as well as names.
    const own = db.all('contact').flatMap(({ party, name }) => (party === customer.id ? [name] : []));
    await page.getByRole('combobox', { name: 'Contact', exact: true }).click();
    const offered = () =>
      contacts
        .getByRole('option')
        .evaluateAll(options => options.map(each => each.getAttribute('aria-label')));
    await expect.poll(offered).toEqual(own);
    // The dialog has to be closed before the next round can choose another customer.
    await contacts.getByRole('button', { name: 'Close' }).click();
  }
});

journey('a customer created elsewhere can be chosen in a form that is open', async ({ page, server }) => {
  const { db } = server.world;
  await open_sales(page, server);
  await button(page, 'New').click();
  await pick(page, 'Customer', db.all('party').find(({ kind }) => kind === 'customer')!.name);
  // Inserted after the choices were opened once, so the second `pick` succeeds only if the app
  // asks the server again.
  db.insert('party', { company: 1, name: 'Brand new', kind: 'customer', active: true });
  await pick(page, 'Customer', 'Brand new');
  await expect
    .poll(() => page.getByRole('combobox', { name: 'Customer', exact: true }).textContent())
    .toContain('Brand new');
  // The closed pick list leaves the keyboard open. The next field must not look active because of that.
  const labels = page.getByText(/^(Customer|Contact)$/).filter({ visible: true });
  const colours = await labels.evaluateAll(each => each.map(label => getComputedStyle(label).color));
  // Two labels and two colours: one field looks active and the other does not. If both looked
  // active, the result would be [2, 1].
  expect([colours.length, new Set(colours).size]).toEqual([2, 2]);
});

journey('radio buttons of a relation show options created a moment ago', async ({ page, server }) => {
  const { db, designs } = server.world;
  designs.edit(31).fields.find(({ name }) => name === 'category')!.widget = 'link_radio_selection';
  const choices = page.getByRole('radiogroup', { name: 'Category' }).getByRole('radio');
  await sign_in(page, server.url);
  await open_route(page, 'Products', 'Warehouse');
  // Each round shows the choices, adds a category and opens the form again. The second round
  // proves that the refresh works more than once.
  for (const name of ['Seeds of spring', 'Seeds of autumn']) {
    await button(page, 'New').click();
    await choices.first().waitFor();
    await button(page, 'Back to the list').click();
    db.insert('product.category', { name });
    await button(page, 'New').click();
    // `and` wants an element that is both a radio button of this group and labelled with the new
    // name.
    await choices.and(page.getByLabel(name, { exact: true })).waitFor();
    await button(page, 'Back to the list').click();
  }
});

journey('choosing the same customer again keeps the later changes', async ({ page, server }) => {
  const { db, requests } = server.world;
  const customer = db.all('party').find(({ kind }) => kind === 'customer')!;
  const people = db.all('employee');
  const own = people.find(({ id }) => id === customer.salesperson)!;
  // Must differ from the customer's own salesperson, or an overwritten choice would go unnoticed.
  const other = people.find(each => each !== own)!;
  const salesperson = page.getByRole('combobox', { name: 'Salesperson', exact: true });
  const asked = () => requests.filter(({ path }) => path === '/data/on_change').length;
  await open_sales(page, server);
  await button(page, 'New').click();
  await pick(page, 'Customer', customer.name);
  await expect.poll(() => salesperson.textContent()).toContain(own.name);
  await pick(page, 'Salesperson', other.name);
  const before = asked();
  await pick(page, 'Customer', customer.name);
  // A request that should not happen can't be waited for, so a fixed pause gives it time to show
  // up.
  await page.waitForTimeout(300);
  // Choosing the same customer again neither resets the salesperson nor sends another request for
  // changes.
  expect([await salesperson.textContent(), asked()]).toEqual([expect.stringContaining(other.name), before]);
});

journey('after a walk through its records, the list is as it was left', async ({ page, server }) => {
  await open_sales(page, server);
  await page.getByRole('tab', { name: 'Open' }).click();
  // Repeats the condition of the "Open" tab on the server's rows. The count of results is compared
  // next, so a difference shows before the walk begins.
  const is_open = ({ state, company }: Values) =>
    company === 1 && ['draft', 'checking', 'waiting', 'confirmed'].includes(state);
  const open = newest_first(server.world.db.all('sale').filter(is_open));
  await results(page, open.length).waitFor();

  // Index 19 is the twentieth sale, the last one of the first page.
  const last_of_page = cards(page).filter({ hasText: open[19]!.number });
  // The wheel scrolls what lies under the pointer, so the pointer is put over the list first.
  await page.mouse.move(180, 500);
  // The polled function also acts: it scrolls on at each try until the card is on the page.
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 2000);
      return last_of_page.count();
    })
    .toBe(1);
  await last_of_page.click();
  await expect.poll(() => number(page).inputValue()).toBe(open[19]!.number);
  // These records lie beyond the first page, so "Next record" has to go on past its end.
  for (const place of [20, 21]) {
    await button(page, 'Next record').click();
    await expect.poll(() => number(page).inputValue()).toBe(open[place]!.number);
  }
  await button(page, 'Previous record').click();
  await expect.poll(() => number(page).inputValue()).toBe(open[20]!.number);

  await button(page, 'Back to the list').click();
  await last_of_page.waitFor();
  // No scrolling happens here. The card must be in sight because the list kept its place.
  expect((await last_of_page.boundingBox())!.y).toBeLessThan(740);
  expect(await page.getByRole('tab', { name: 'Open' }).getAttribute('aria-selected')).toBe('true');
});

journey('a report of the selected sales is saved as a file', async ({ page, server }) => {
  await open_sales(page, server);
  await page.getByRole('checkbox', { name: /^Select S-0002/ }).click();
  const file = page.waitForEvent('download');
  await button(page, 'Print').click();
  expect((await file).suggestedFilename()).toMatch(/\.pdf$/);
});

// The server gives routes a path for Rita, and names them by it in links and notifications.
journey.for([
  ['ana@example.com', '/Sale'],
  ['rita@example.com', '/sale-form'],
])('%s opens a record by card, arrow, link and notification', async ([email, address], { page, server }) => {
  const { rooms } = server.world;
  const person = users.find(each => each.email === email)!;
  const ben = users.find(({ name }) => name === 'Ben Tanaka')!;
  // Polls, since the number changes some time after a click.
  const shows = (name: string) => expect.poll(() => number(page).inputValue()).toBe(name);
  await sign_in(page, server.url, email);
  await open_route(page, 'Sales', 'Sales and customers');
  await cards(page).filter({ hasText: 'S-0003' }).click();
  await shows('S-0003');
  await button(page, 'Next record').click();
  await expect.poll(() => number(page).inputValue()).not.toBe('S-0003');

  const room = rooms.inbox(ben, false).find(each => each.record_link)!;
  // Ben sends the message, so the person who signed in gets the notification about being
  // mentioned.
  rooms.send(ben, room.uuid, { content: 'Look', mentions: { users: [person.id] } });
  await the_bell(page).click();
  await page.getByRole('button', { name: /Ben Tanaka mentioned you/ }).click();
  // The record's name begins with its number, which has six characters: "S-0003 - …" gives
  // "S-0003".
  await shows(room.record_link.record_name.slice(0, 6));
  await page.getByRole('dialog', { name: 'Chat' }).getByText('Look').waitFor();
  await button(page, 'Back').click();

  const { agents } = server.world;
  const session = agents.create(person, { agent_id: 1, title: 'Old sales' });
  // The address differs between the two runs, so the same link text is tested with both forms of
  // path.
  const content = `See [the first one](${address}?id==;1)`;
  agents.post(session, { role: 'assistant', content_type: 'md', content });
  // The reference names the session, which is how this notification leads to the message with the
  // link.
  server.world.notify(person.id, { title: 'Done', reference: `agent_session:${session.record.uuid}` });
  await the_bell(page).click();
  await page.getByRole('button', { name: /^Done/ }).click();
  await page.getByRole('link', { name: 'the first one' }).click();
  await shows('S-0001');

  // The chat is opened from S-0001, but the room's button must lead to the record of that room.
  await button(page, 'Chat').first().click();
  await button(page, `Open record: ${room.record_link.record_name}`).click();
  await shows(room.record_link.record_name.slice(0, 6));
});
