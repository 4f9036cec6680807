/*
 * Drives dashboards and the start page through a real browser, and compares what the page shows
 * with the records in the server's world. The test and the server share that world, so a journey
 * reads expected counts and titles straight from the database instead of fixing them in the text.
 * Changes to a design or extra records go in before the sign-in, so the page loads them from the
 * start. After a press, the journeys wait or poll, because the page and the database catch up at
 * their own pace.
 */
import type { Page } from 'playwright-core';
import {
  button,
  expect,
  field,
  june_journey as journey,
  open_menu,
  open_route,
  pick,
  press_as_on_a_phone,
  results,
  sign_in,
  still_box,
} from './harness.ts';

/**
 * Several cards can match one pattern, and Playwright refuses to act on or wait for more than one
 * element. Callers therefore add first() unless the name is unique.
 */
const cards = (page: Page, name: RegExp) => page.getByRole('button', { name });

journey('a task that is done leaves the list and the count on the start page', async ({ page, server }) => {
  const { db } = server.world;
  await sign_in(page, server.url);
  const greeting = page.frameLocator('iframe[title="Greeting"]');
  // The number and its label are matched as one text without a space. Seeing 8 first proves that
  // the 7 further down is a change.
  await greeting.getByText('8Tasks today').waitFor();
  const first = page.getByRole('checkbox', { name: /^Select / }).first();
  // The label is "Select " plus the title. It has to be read before the press, because the row is
  // gone afterwards.
  const name = (await first.getAttribute('aria-label'))!.replace('Select ', '');
  await first.click();
  await button(page, 'Done').click();
  await page.getByText('Well done').waitFor();
  await greeting.getByText('7Tasks today').waitFor();
  await page.getByText(name).waitFor({ state: 'detached' });
  // No polling is needed here: the lower count and the missing row have already shown that the
  // change reached the server.
  expect(db.all('task').find(({ title }) => title === name)!.state).toBe('done');
});

journey(
  'the greeting on the start page stays in sight while its next page loads',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    const greeting = page.frameLocator('iframe[title="Greeting"]');
    await greeting.getByText('8Tasks today').waitFor();
    // The observer starts once the first greeting is drawn and before the task is finished, so it
    // records only the exchange of the frame.
    await page.evaluate(() => {
      const changes: string[] = [];
      // A record names only the root of an added or removed subtree, so a frame deeper inside has
      // to be searched for.
      const frames = (nodes: Iterable<Node>) =>
        [...nodes].some(
          node => node instanceof Element && (node.matches('iframe') || node.querySelector('iframe')),
        );
      // One callback receives a batch of records. If the old frame went in the same batch as the
      // new one came, the list would hold the single entry 'new+former' and the comparison below
      // would fail.
      new MutationObserver(records => {
        const added = records.some(({ addedNodes }) => frames(addedNodes));
        const removed = records.some(({ removedNodes }) => frames(removedNodes));
        if (added || removed) changes.push([added && 'new', removed && 'former'].filter(Boolean).join('+'));
      }).observe(document.body, { childList: true, subtree: true });
      // Later calls of evaluate share no variables with this one, so the list is left on the
      // window, where it keeps growing.
      Object.assign(window, { changes });
    });
    await page
      .getByRole('checkbox', { name: /^Select / })
      .first()
      .click();
    await button(page, 'Done').click();
    await greeting.getByText('7Tasks today').waitFor();
    // The former frame is removed in a later step than the new one is added.
    expect(await page.evaluate(() => (window as unknown as { changes: string[] }).changes)).toEqual([
      'new',
      'former',
    ]);
  },
);

journey('a filter applies to all tiles of a dashboard', async ({ page, server }) => {
  const { db } = server.world;
  await sign_in(page, server.url);
  await open_route(page, 'Every kind of tile', 'Samples');
  const open = db.all('task').filter(({ company, state }) => company === 1 && state !== 'done');
  // The person is the assignee of the first open task. The filter in the next statement keeps the
  // order, so that same task becomes "own".
  const person = db.get('employee', open[0]!.assignee)!;
  const [own] = open.filter(({ assignee }) => assignee === person.id);
  // The title must differ as well as the assignee. Cards are found by title, so a task of the same
  // name would stay in sight under the filter and look like a failure.
  const other = open.find(({ assignee, title }) => assignee !== person.id && title !== own!.title)!;
  const sales = db.all('sale').filter(({ company, state }) => company === 1 && state === 'draft');
  await cards(page, new RegExp(`^${other.title}`))
    .first()
    .waitFor();
  await results(page, sales.length).waitFor();

  await button(page, 'Filters').first().click();
  await pick(page, 'Person', person.name);
  await button(page, 'Search').click();
  await button(page, 'Remove filter Person').getByText(person.name).waitFor();
  // One filter reaches tiles with different fields: tasks are matched by assignee, sales by
  // salesperson.
  const of_person = sales.filter(({ salesperson }) => salesperson === person.id);
  await results(page, of_person.length).waitFor();
  await cards(page, new RegExp(`^${other.title}`))
    .first()
    .waitFor({ state: 'detached' });

  // A tile that phones can't draw and a tile that failed to load show a message. The others still work.
  await page.getByText('Turnover: not supported on mobile').waitFor();
  await page.getByText("This view couldn't be loaded").waitFor();
  await page.frameLocator('iframe[title="News"]').getByText('Good morning, Ana Weller').waitFor();

  await cards(page, new RegExp(`^${own!.title}$`))
    .first()
    .click();
  // The text is typed only after the record's title has arrived, so that loading can't overwrite
  // it.
  await expect.poll(() => page.getByLabel('Title', { exact: true }).inputValue()).toBe(own!.title);
  await page.getByLabel('Title', { exact: true }).fill('Call the bank');
  await button(page, 'Save').click();
  await expect.poll(() => db.get('task', own!.id)!.title).toBe('Call the bank');

  // Back on the dashboard, the tile shows the new title, and the filter is still set.
  await button(page, 'Back to the list').click();
  await cards(page, /^Call the bank$/).waitFor();
  await results(page, of_person.length).waitFor();
  // The filter of the dashboard doesn't apply to the list of tasks itself.
  await open_route(page, 'Tasks', 'Work');
  // The other person's task is back in this list. Hidden matches are left out, or first() could
  // settle on one that never becomes visible.
  await cards(page, new RegExp(`^${other.title}`))
    .filter({ visible: true })
    .first()
    .waitFor();
});

journey('a dashboard shows its tiles if its layout names them by their ids', async ({ page, server }) => {
  // Each layout item names its widget by key. The loop looks the widget up by that key and then
  // overwrites it with the id as a string, so every item must have a matching widget.
  const { definition, widgets } = server.world.designs.edit(77);
  for (const item of definition.view_layout.layouts.mobile)
    item.i = String(widgets.find(({ key }) => key === item.i)!.id);
  await sign_in(page, server.url);
  await button(page, 'New sale').waitFor();
  await page.getByText('Sales to confirm').waitFor();
  // Exactly one: the tile is neither missing nor drawn a second time.
  expect(await button(page, 'New sale').count()).toBe(1);
});

journey("the message after a tile's action appears at the top of the screen", async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Every kind of tile', 'Samples');
  await page.getByRole('checkbox', { name: /^Select S-0002/ }).click();
  await button(page, 'Mark as urgent').click();
  await button(page, 'OK').click();
  const notice = page.getByText('Marked as urgent');
  await notice.waitFor();
  // The box is measured from the top edge of the viewport, in CSS pixels.
  expect((await notice.boundingBox())!.y).toBeLessThan(300);
});

journey("ticked rows can be finished in a tile of half a phone's width", async ({ page, server }) => {
  const { db, designs } = server.world;
  for (const widget of designs.edit(70).widgets) widget.colspan = 2;
  await sign_in(page, server.url);
  await open_route(page, 'Every kind of tile', 'Samples');
  const task = db.get('task', 1)!;
  const first = page.getByRole('checkbox', { name: `Select ${task.title}`, exact: true });
  // The position is taken before the tick, as the reference for the comparison after it.
  const place = await still_box(first);
  await first.tap();
  // A trial tap waits until the button could be tapped but doesn't tap it. The row is thus
  // measured when the button is already there, which is when it could have pushed the rows down.
  await button(page, 'Done').first().tap({ trial: true });
  expect(await first.boundingBox(), 'no row has moved').toEqual(place);
  await button(page, 'Done').first().tap();
  // The poll looks at the object fetched earlier, so it relies on the server changing that record
  // in place.
  await expect.poll(() => task.state).toBe('done');
});

journey('a dashboard that failed to load appears later, with its filter', async ({ page, server }) => {
  await sign_in(page, server.url);
  // The fault is used up after one request, so a repeated request gets its tiles. The & closes the
  // number: "view_id=73&" isn't contained in "view_id=731&".
  server.world.faults.add({ path: '/view/widgets', query: 'view_id=73&', status: 500, times: 1 });
  await open_route(page, 'Sales overview', 'Sales and customers');
  const sales = server.world.db.all('sale').filter(({ company }) => company === 1);
  const confirmed = sales.filter(({ state }) => state === 'confirmed').length;
  await results(page, confirmed).waitFor();
  // A default filter that the user has removed stays removed, also after a visit to another view.
  await button(page, 'Remove filter State').click();
  await results(page, sales.length).waitFor();
  await open_route(page, 'Today');
  await open_route(page, 'Sales overview', 'Sales and customers');
  await results(page, sales.length).waitFor();
  // count() doesn't wait, so it comes after the full number of results has appeared.
  expect(await button(page, 'Remove filter State').count()).toBe(0);
  await button(page, 'Customers').click();
  await open_menu(page);
});

journey("work in a dashboard's calendar keeps the text in the form beside it", async ({ page, server }) => {
  const { db } = server.world;
  await sign_in(page, server.url);
  await open_route(page, 'Work overview', 'Work');
  const title = field(page, 'Title');
  await title.fill('From the form');
  // Changes beside the form must not clear its text.
  await button(page, 'Remove filter Not done').click();
  await button(page, 'New event').click();
  const dialog = page.getByRole('dialog');
  // Waiting for the preset state makes sure that the dialog has its defaults before the title is
  // typed.
  await dialog.getByRole('combobox', { name: 'State' }).getByText('Open').waitFor();
  await dialog.getByLabel('Title', { exact: true }).fill('From the calendar');
  // Both the form and the dialog have a Save button. The dialog's is the later one in the page.
  await button(page, 'Save').last().click();
  await page.getByRole('button', { name: /^\d\d:\d\d From the calendar/ }).waitFor();
  expect(await title.inputValue()).toBe('From the form');
  await button(page, 'Save').click();
  // The calendar's task was stored earlier, so the newest record must be the one from the form.
  await expect.poll(() => db.all('task').at(-1)!.title).toBe('From the form');
});

journey("a dashboard's own filter can be removed and applied again", async ({ page, server }) => {
  const { db } = server.world;
  // The task starts today and is done, so the filter alone decides whether the calendar shows it.
  db.insert('task', { company: 1, title: 'Done today', state: 'done', start: `${db.today} 00:00:00` });
  await sign_in(page, server.url);
  await open_route(page, 'Work overview', 'Work');
  const done = page.getByRole('button', { name: /Done today/ }).first();
  await button(page, 'Remove filter Not done').click();
  await done.waitFor();
  await button(page, 'Not done').click();
  await done.waitFor({ state: 'detached' });
});

journey('a form on a dashboard saves each of several tasks once', async ({ page, server }) => {
  const { db, faults } = server.world;
  await sign_in(page, server.url);
  await open_route(page, 'Work overview', 'Work');
  await press_as_on_a_phone(page);
  // Rows from this index on are the ones that the form adds.
  const before = db.all('task').length;
  const titles = ['First of two', 'Second of two'];
  for (const title of titles) {
    await field(page, 'Title').tap();
    // As slowly as a person types. A press right after the last one would count as a double press.
    await page.keyboard.type(title, { delay: 100 });
    // The hold is in place before the tap, or a quick answer could clear the form before the
    // second press.
    const save = faults.hold('/data/save');
    await button(page, 'Save').tap();
    await save.ready;
    // The save is slow, so the user presses again, later than in a double press. That must not save the task twice.
    await page.waitForTimeout(800);
    await button(page, 'Save').tap();
    save.release();
    await page.getByText('Saved', { exact: true }).waitFor();
    // The form empties itself after a save. Typing the second title earlier could mix it with the
    // first, or lose it.
    await expect.poll(() => field(page, 'Title').inputValue()).toBe('');
    await cards(page, new RegExp(`^\\d\\d:\\d\\d ${title}`)).waitFor();
  }
  // Comparing the whole list also catches duplicates: a second save would give 'First of two'
  // twice.
  expect(
    db
      .all('task')
      .slice(before)
      .map(({ title }) => title),
  ).toEqual(titles);
});
