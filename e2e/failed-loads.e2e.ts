// A failed request shows an error, not an empty list. The data appears once the server answers again.
import type { Page } from 'playwright-core';
import type { Values } from '../devserver/http.ts';
import {
  button,
  expect,
  field,
  journey,
  open_route,
  open_specimen,
  pick,
  sign_in,
  the_bell,
} from './harness.ts';

/** Makes requests fail if their query contains `words`. The returned function ends the failure. */
async function fail(page: Page, path: string, words: string) {
  // Only the end of the path is compared. The query is decoded, so `words` can be written plainly,
  // brackets and quotes included, and empty `words` match any query. A trailing `&`, as in
  // `view_id=20&`, keeps longer numbers such as 200 from matching.
  const is_meant = (url: URL) =>
    url.pathname.endsWith(path) && decodeURIComponent(url.search).includes(words);
  // The browser answers in the server's place, so the request doesn't reach the server. The body
  // isn't JSON, as with an error from a gateway.
  await page.route(is_meant, route => route.fulfill({ status: 503, body: 'Gateway' }));
  // `unroute` finds the route by the identity of the predicate, which is why the same function
  // object is kept for both calls.
  return () => page.unroute(is_meant);
}

const open_sales = async (page: Page) => {
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText('S-0002 -').waitFor();
};

journey('the contacts of the former customer are never offered for the new one', async ({ page, server }) => {
  const { db } = server.world;
  const [first, second] = db.all('party').filter(({ kind }) => kind === 'customer');
  const contacts = page.getByRole('dialog', { name: 'Contact' });
  // Reads the labels at this moment without waiting for an option, so an empty list is a valid
  // result and not a timeout.
  const offered = () =>
    contacts.getByRole('option').evaluateAll(options => options.map(each => each.getAttribute('aria-label')));
  const own = db.all('contact').flatMap(({ party, name }) => (party === second!.id ? [name] : []));
  const open = () => page.getByRole('combobox', { name: 'Contact', exact: true }).click();
  await sign_in(page, server.url);
  await open_sales(page);
  await button(page, 'New').click();
  await pick(page, 'Customer', first!.name);
  // The first customer's contacts are really loaded before the change. Without them there would be
  // nothing old that could turn up for the second customer.
  await open();
  await contacts.getByRole('option').first().waitFor();
  await contacts.getByRole('button', { name: 'Close' }).click();

  const mend = await fail(page, '/field/field_options', `["party","=",${second!.id}]`);
  await pick(page, 'Customer', second!.name);
  await open();
  await contacts.getByText("The list couldn't be read.").waitFor();
  // The empty list counts only after the error has appeared. Checked earlier, it could just mean
  // that the request was still on its way.
  expect(await offered()).toEqual([]);
  await mend();
  // Nobody touches the list after the failure ends: the open dialog has to ask again and fill
  // itself.
  await expect.poll(offered).toEqual(own);
});

journey('lists and lines that failed to load are not shown as empty', async ({ page, server }) => {
  await sign_in(page, server.url);
  const mend_view = await fail(page, '/view/definition', 'view_id=50&');
  await open_route(page, 'Stock movements', 'Warehouse');
  await page.getByText("This view couldn't be loaded").waitFor();
  await page.getByText('Check your connection and try again.').waitFor();
  await mend_view();
  await page.getByText("This view couldn't be loaded").waitFor({ state: 'detached' });

  const mend_list = await fail(page, '/data/get', 'view_id=20&');
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByText("The server can't be reached").first().waitFor();
  // The error is already on the screen, so a count of 0 found now would be a false statement about
  // the list and not a passing state.
  expect(await page.getByText('0 Results', { exact: true }).count()).toBe(0);
  // The list itself shows the error, so no notice repeats it.
  expect(await page.getByRole('alert', { name: /Can't reach the server/ }).count()).toBe(0);
  await mend_list();
  await page
    .getByText(/^[1-9]\d* Results/)
    .filter({ visible: true })
    .first()
    .waitFor();

  // Only requests for lines fail, so the sale itself opens and its form can show the error in
  // their place.
  const mend = await fail(page, '/data/get', 'model=sale.line&');
  await page.getByText('S-0002 -').click();
  await page.getByText("The records couldn't be loaded").waitFor();
  expect(await page.getByText(/Lines \(0\)|No items/).count()).toBe(0);
  // The heading must not count only the line that the user adds meanwhile.
  await button(page, 'New line').click();
  await pick(page, 'Product', 'Quinoa 250 g');
  await button(page, 'Save').last().click();
  await button(page, 'Close').waitFor({ state: 'detached' });
  expect(await page.getByText(/Lines \(\d/).count()).toBe(0);
  // The stored lines become readable before the sale is saved. A first digit from 2 to 9 in the
  // heading then shows that they are counted together with the new one.
  await mend();
  await button(page, 'Save').first().click();
  await page.getByRole('button', { name: /^Lines \([2-9]/ }).waitFor();
});

journey('a refused line opens its folded list, and the notice names the line', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sales(page);
  await page.getByText('S-0002 -').click();
  const lines = page.getByRole('button', { name: /^Lines/ });
  await lines.click();
  // The pattern leaves out "Open menu", whose label begins with the same word.
  await page
    .getByRole('button', { name: /^Open (?!menu)/ })
    .filter({ visible: true })
    .first()
    .click();
  // The dialog of the line accepts -3 and closes. The value is refused only when the whole sale is
  // saved.
  await page.getByLabel('Quantity').last().fill('-3');
  await button(page, 'Save').last().click();
  await button(page, 'Close').waitFor({ state: 'detached' });
  // Folds the list by hand and confirms it, so that its later opening can only come from the
  // refusal.
  await lines.click();
  expect(await lines.getAttribute('aria-expanded')).toBe('false');
  await button(page, 'Save').first().click();
  const refusal = page.getByRole('alert', { name: /, Quantity: At least 1/ });
  // The notice tells the error once, together with the line.
  await expect.poll(async () => (await refusal.innerText()).match(/At least 1/g)).toHaveLength(1);
  await expect.poll(() => lines.getAttribute('aria-expanded')).toBe('true');
});

journey('a view that loads slowly says so', async ({ page, server }) => {
  await sign_in(page, server.url);
  const fields = server.world.faults.hold({ path: '/view/fields', times: 99 });
  await open_route(page, 'Sales', 'Sales and customers');
  // The request has to be under way before the text is looked for. Nothing releases it in this
  // journey, so the text can't vanish too soon.
  await fields.ready;
  await page.getByText('Loading...').filter({ visible: true }).waitFor();
});

journey('the user can leave a form that loads slowly, or not at all', async ({ page, server }) => {
  const { faults } = server.world;
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  const sale = page.getByText('S-0001 -');
  const back = button(page, 'Back to the list').filter({ visible: true });
  await sale.waitFor();
  // One hold covers both cases of the title. Until `release` the form is still waiting, and the
  // user can go back and open the sale again. After it the requests end with status 500, and the
  // form has to show its error.
  const fields = faults.hold({ path: '/view/fields', status: 500, times: 99 });
  await sale.click();
  await fields.ready;
  await back.click();
  await sale.click();
  fields.release();
  await page.getByText("This view couldn't be loaded").filter({ visible: true }).waitFor();
  // Nobody should delete a sale that isn't shown.
  expect(await button(page, 'Delete').filter({ visible: true }).count()).toBe(0);
  await back.click();
  // Ends the failures before another sale is opened. Its number has to appear, so the earlier
  // error must not stick to the next form.
  faults.clear();
  await page.getByText('S-0002 -').click();
  await expect.poll(() => field(page, 'Number').inputValue()).toBe('S-0002');
});

journey('a list can turn its pages when its records could not be counted', async ({ page, server }) => {
  await sign_in(page, server.url);
  // Only requests with a `count` parameter fail, while the records still arrive. The second page
  // of 20 then shows its range without a total.
  await page.route(
    url => url.pathname.endsWith('/data/get') && url.searchParams.has('count'),
    route => route.fulfill({ status: 500, body: '{}' }),
  );
  await open_sales(page);
  await button(page, 'Next page').click();
  await page.getByText('21 – 40', { exact: true }).waitFor();
});

journey('lists of an agent session that failed to load appear later', async ({ page, server }) => {
  server.world.agents.pace = 50;
  // Both failures are set up before sign-in, so no earlier answer can already have filled these
  // lists.
  const mend_targets = await fail(page, '/ai/target-roles', '');
  const mend_records = await fail(page, '/touched_records', '');
  await sign_in(page, server.url);
  await button(page, 'Agent sessions').first().click();
  await button(page, 'New session').click();
  await page
    .getByRole('dialog', { name: 'Start a session' })
    .getByRole('button', { name: 'View builder' })
    .click();
  await button(page, 'Build into').click();
  const targets = page.getByRole('dialog', { name: 'Build into (workspace)' });
  await targets.getByText("The list couldn't be read.").waitFor();
  await mend_targets();
  await targets.getByRole('button').first().click();

  await field(page, 'Message').fill('Write a note');
  await button(page, 'Send').click();
  await page.getByText('I have written a note').waitFor();
  await button(page, 'Records changed').click();
  await page.getByText("The list couldn't be read.").waitFor();
  expect(await page.getByText('No records touched yet.').count()).toBe(0);
  await mend_records();
  await page.getByText('WRITE', { exact: true }).waitFor();

  const mend_agents = await fail(page, '/ai/agents', '');
  // The page is loaded anew while the list of agents fails, so the app can't use the one it had in
  // memory. The conversation still has to open without it.
  await page.reload();
  await button(page, 'Agent sessions').first().click();
  await page.getByRole('button', { name: /^Write a note/ }).click();
  await page.getByText('I have written a note').waitFor();
  // The conversation is visible by now, so the absence of the label comes from the failed list and
  // not from a page that is still loading.
  expect(await page.getByText('Plan Mode').count()).toBe(0);
  await mend_agents();
  await page.getByText('Plan Mode').waitFor();
});

journey('a save keeps linked records whose names failed to load', async ({ page, server }) => {
  const { db } = server.world;
  const linked = () => db.get('specimen', 1)!.tags as number[];
  // The journey needs a specimen with at least two tags: one whose name arrives, and one whose
  // name is held back.
  const [first, hidden] = linked();
  await sign_in(page, server.url);
  // This failure isn't ended, so the app can't look up the held-back name in another way before it
  // saves.
  await fail(page, '/field/get_option_values', '');
  await page.route(
    url => url.pathname.endsWith('/data/get') && url.search.includes('model=specimen&'),
    async route => {
      // The real answer is fetched and then altered. `tags` keeps every id, while `tags.`, which
      // carries the names, loses one entry. The form therefore knows of a link that it can't
      // label.
      const answer = await route.fetch();
      const rows = await answer.json();
      // A row without `tags.` gets an undefined value here, which disappears again when the answer
      // is written as JSON.
      const named = (row: Values) => ({
        ...row,
        'tags.': row['tags.']?.filter((tag: Values) => tag.id !== hidden),
      });
      // Answers that aren't a list of rows pass through unchanged.
      await route.fulfill({ response: answer, json: Array.isArray(rows) ? rows.map(named) : rows });
    },
  );
  await open_specimen(page);
  const other = db.all('tag').find(({ id }) => !linked().includes(id))!;
  await pick(page, 'Linked records', other.name);
  await button(page, 'Save').first().click();
  // If the form saved only the tags it can name, links 1 and 2 with a new 3 would end as 1 and 3.
  // Both sides are sorted because the order of the links doesn't matter.
  await expect.poll(() => linked().toSorted()).toEqual([first, hidden, other.id].toSorted());
});

journey('a failed search for people shows its results later', async ({ page, server }) => {
  await sign_in(page, server.url);
  const mend = await fail(page, '/chat/mention/users', '');
  await button(page, 'Chat').first().click();
  await page.getByRole('button', { name: /^Warehouse desk/ }).click();
  await page.getByRole('button', { name: /participants/i }).click();
  await page.getByText('Type to search users.').waitFor();
  // Nothing is typed after the failure ends, so the results have to appear by themselves.
  await mend();
  await button(page, 'Add Eva Lind').waitFor();
});

journey('notifications that failed to load are not shown as an empty list', async ({ page, server }) => {
  await sign_in(page, server.url);
  // The list and the number of unread notifications come from separate requests, so both have to
  // fail.
  const mends = await Promise.all(['/notifications', '/unread-count'].map(path => fail(page, path, '')));
  // The sign-in may already have loaded the notifications. The reload makes the app ask again
  // while both requests fail.
  await page.reload();
  await the_bell(page).click();
  await page.getByText('Check your connection and try again.').waitFor();
  expect(await page.getByText('No unread notifications').count()).toBe(0);
  for (const mend of mends) await mend();
  await page.getByText('Check your connection and try again.').waitFor({ state: 'detached' });
});
