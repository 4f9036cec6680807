// What users see while a form opens, and in the moment after.
import type { Page } from 'playwright-core';
import {
  button,
  connect,
  enter,
  expect,
  field,
  journey,
  open_route,
  open_sale,
  open_specimen,
  phone,
  pick,
  results,
  sign_in,
  still_box,
  tablet,
} from './harness.ts';

/** Notes in each frame from now on what has moved in the window. Returns a function that tells it. */
async function watch_moves(page: Page, watched = 'h1, input, textarea, [aria-label^="More: "]') {
  // The function given to evaluate runs in the browser and can't see the variables of this module,
  // so the selector goes in as an argument.
  await page.evaluate(watched => {
    // The last place of each control by its name. Only differences between two frames in a row
    // count, and the set keeps one entry for a move that happens again in the same way.
    const places = new Map<string, string>();
    const moves = new Set<string>();
    const look = () => {
      const seen = new Set<string>();
      for (const control of document.querySelectorAll(watched)) {
        const { x, y, width } = control.getBoundingClientRect();
        // The name, not the element, tells a control from the others. So a field that is drawn
        // anew as another element, but in the same place, has not moved.
        const name = control.ariaLabel ?? control.textContent!;
        // Without a width a control is not drawn, and one that starts below the window is out of
        // sight. Of several controls with one name, the first in the document counts, otherwise
        // two of them would look like one that jumps.
        if (!width || y > innerHeight || seen.has(name)) continue;
        seen.add(name);
        const place = `${x}, ${y}`;
        const former = places.get(name);
        // There is no former place when a control is first seen, so its arrival is no move. A
        // field that goes from "16, 200" to "16, 224" is noted once with both places.
        if (former && former !== place) moves.add(`${name}: from ${former} to ${place}`);
        places.set(name, place);
      }
      // A control that left the window is forgotten. When it comes back elsewhere, for example in
      // another form, that counts as a new arrival.
      for (const name of places.keys()) if (!seen.has(name)) places.delete(name);
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
    // The notes live on the window of this page, so a full reload would end the watch and make the
    // returned function fail. They are handed out as a list, which a test can compare with an
    // empty one.
    Object.assign(window, { moves: () => [...moves] });
  }, watched);
  // Asking does not clear the notes, so each later answer also covers the time before the earlier
  // ones.
  return () => page.evaluate(() => (window as unknown as { moves(): string[] }).moves());
}

/** Notes in each frame from now on which controls lie over each other. Returns a function that tells them. */
async function watch_overlaps(page: Page, watched: string) {
  await page.evaluate(watched => {
    const found = new Set<string>();
    const look = () => {
      const controls = [...document.querySelectorAll(watched)]
        .filter(control => control.checkVisibility({ opacityProperty: true }))
        .map(control => ({
          name: control.ariaLabel ?? control.textContent,
          box: control.getBoundingClientRect(),
        }));
      // Each pair is compared once, since the inner loop starts behind the outer control.
      for (const [at, one] of controls.entries())
        for (const other of controls.slice(at + 1)) {
          // The smaller right edge minus the larger left edge is the shared width. Boxes from 0 to
          // 100 and from 90 to 200 share 10, while boxes from 0 to 100 and from 120 to 200 give
          // -20.
          const width = Math.min(one.box.right, other.box.right) - Math.max(one.box.left, other.box.left);
          const height = Math.min(one.box.bottom, other.box.bottom) - Math.max(one.box.top, other.box.top);
          // Both sizes must be above 1, so neighbours that touch, or that overlap by a fraction of
          // a point after rounding, don't count.
          if (width > 1 && height > 1) found.add(`${one.name} and ${other.name}`);
        }
    };
    // The browser calls resize observers right before it draws a frame. So let an element change its size in each frame.
    const clock = document.body.appendChild(document.createElement('canvas'));
    // A fixed element takes no room in the flow, so its changing size can't move the controls that
    // are being watched.
    clock.style.position = 'fixed';
    new ResizeObserver(look).observe(clock);
    const tick = () => {
      // The width goes back and forth between 1 and 2. Each change gives the observer a reason to
      // call look in that frame.
      clock.width = 1 + (clock.width % 2);
      requestAnimationFrame(tick);
    };
    tick();
    Object.assign(window, { overlaps: () => [...found] });
  }, watched);
  return () => page.evaluate(() => (window as unknown as { overlaps(): string[] }).overlaps());
}

journey(
  'no field lies over another while a form or its lines open, also behind another view',
  async ({ open, server }) => {
    // High enough to show the whole form.
    const page = await open({ viewport: { width: 360, height: 1600 } });
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await results(page, 120).waitFor();
    // The watch starts once the list is complete, so that it covers the opening of the form from
    // its first frame.
    const overlaps = await watch_overlaps(page, 'input, textarea, [aria-label^="More: "], [role="checkbox"]');
    const reading = server.world.faults.hold({ path: '/data/get', query: 'view_id=21&' });
    await page.getByText('S-0001 -').click();
    await reading.ready;
    // The record is still held back here, so the form gets its values while another view covers
    // it.
    await open_route(page, 'Products', 'Warehouse');
    // The wait begins before the release, otherwise the request could pass unnoticed. It is the
    // sign that the form went on after its record arrived.
    const is_read = page.waitForRequest(/attachment\/count/);
    reading.release();
    await is_read;
    await page.goBack();
    await page.getByRole('button', { name: 'Lines (3)' }).waitFor();
    expect(await overlaps()).toEqual([]);

    await button(page, 'Back to the list').click();
    await page.getByText('S-0002 -').click();
    await page.getByRole('button', { name: 'Lines (1)' }).click();
    await page.getByRole('checkbox', { name: /^Select / }).waitFor();
    // The notes still include those of the first sale, so this covers both forms and the opened
    // line.
    expect(await overlaps()).toEqual([]);
  },
);

/** The last text that appears on the start page. */
const second_list = (page: Page) => page.getByText(/^\d+ Results$/).nth(1);

// The phone and the tablet each get a journey of their own, with the width in the name to tell
// them apart.
for (const viewport of [phone, tablet])
  journey(
    `the tiles of the start page keep their places while they load, ${viewport.width} points wide`,
    async ({ open, server }) => {
      const page = await open({ viewport });
      await connect(page, server.url);
      // Both watches start before the user enters, so no early frame of the start page is missed.
      const overlaps = await watch_overlaps(page, '[role="heading"], [role="status"], [role="checkbox"]');
      const moves = await watch_moves(page, '[aria-label="New sale"]');
      // The greeting is held until the second list tells its number of results. So it arrives
      // last, when a change of its height could push the tiles around it.
      const greeting = server.world.faults.hold('/view/render_html_content');
      await enter(page);
      await greeting.ready;
      await second_list(page).waitFor();
      greeting.release();
      await page.frameLocator('iframe[title="Greeting"]').getByText('Tasks today').waitFor();
      expect(await overlaps()).toEqual([]);
      expect(await moves()).toEqual([]);
    },
  );

journey('a tile whose page could not be loaded has room for "Try again"', async ({ page, server }) => {
  await connect(page, server.url);
  server.world.faults.add({ path: '/data/get', status: 500 });
  // This one is never released, so the greeting is still loading while the distance is measured.
  server.world.faults.hold('/view/render_html_content');
  await enter(page);
  const failures = page.getByText("The records couldn't be loaded");
  await expect.poll(() => failures.count()).toBe(3);
  // Measured at one moment: the app tries again by itself, and the page moves meanwhile.
  const measure = async () => {
    // A handle to the element lets the function below read both boxes in a single call, without a
    // frame in between.
    const below = await button(page, 'New sale').elementHandle();
    return button(page, 'Try again')
      .first()
      .evaluate(
        (retry, other) => other!.getBoundingClientRect().top - retry.getBoundingClientRect().bottom,
        below,
      );
  };
  // The distance runs from the bottom of "Try again" to the top of "New sale". With 300 and 308 it
  // is 8, and with an overlap it would be negative.
  await expect.poll(measure).toBeGreaterThan(0);
});

journey('a form that opens shows its loading sign in one place', async ({ page, server }) => {
  const { faults } = server.world;
  await sign_in(page, server.url);
  await second_list(page).waitFor();
  // All three requests are held before the press, so that the form stops at each step of its
  // loading.
  const steps = ['definition', 'fields', 'default_values'].map(path => faults.hold(`/view/${path}`));
  await button(page, 'New sale').click();
  const sign = page.locator('[role="progressbar"]').last();
  await steps[0]!.ready;
  // The place during the first step is the measure for all three.
  const place = await sign.boundingBox();
  for (const { ready, release } of steps) {
    await ready;
    // The sign may be replaced by a new one between two steps, so the box is asked for until it
    // matches. A sign that settles elsewhere fails the test.
    await expect.poll(() => sign.boundingBox()).toEqual(place);
    release();
  }
});

journey('the fields of a new line stay in place when its buttons arrive', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  await page.getByRole('button', { name: 'Lines (3)' }).waitFor();
  // Holding the actions keeps the buttons of the line away until the place of the field is known.
  const actions = server.world.faults.hold('/view/actions');
  await button(page, 'New line').click();
  await actions.ready;
  const quantity = page.getByRole('dialog').getByLabel('Quantity', { exact: true });
  const before = await still_box(quantity);
  actions.release();
  // The form behind the dialog has a "Save" too, so the last one is that of the line. Its arrival
  // shows that the actions were drawn.
  await button(page, 'Save').last().waitFor();
  expect(await quantity.boundingBox()).toEqual(before);
});

journey(
  'a new sale says that its defaults are coming, and "Save" keeps its place',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    const defaults = server.world.faults.hold('/view/default_values');
    await button(page, 'New').click();
    await defaults.ready;
    const waiting = page.getByRole('progressbar', { name: 'Loading' });
    await waiting.waitFor();
    // The user types before the defaults arrive. The last check of this test proves that they did
    // not overwrite the comment.
    await field(page, 'Comment').fill('Typed meanwhile');
    defaults.release();
    await waiting.waitFor({ state: 'detached' });

    await pick(page, 'Customer', 'Castro Tools');
    // Measured after the customer is chosen, so that only the effect of the save itself is
    // compared.
    const before = await button(page, 'Save').boundingBox();
    await button(page, 'Save').click();
    // The first one is in the header.
    await button(page, 'Chat').nth(1).waitFor();
    expect(await button(page, 'Save').boundingBox()).toEqual(before);
    // The new sale is the last one in the store.
    expect(server.world.db.all('sale').at(-1)!.comment).toBe('Typed meanwhile');
  },
);

journey(
  'the search box of a pick list stays in place while the list gets shorter',
  async ({ page, server }) => {
    await sign_in(page, server.url);
    await open_sale(page, 'S-0001');
    await page.getByRole('combobox', { name: 'Customer', exact: true }).click();
    const search = page.getByRole('dialog', { name: 'Customer' }).getByRole('searchbox');
    // One letter finds enough entries for a list that can shrink. The next text finds none, which
    // is the largest change of its height.
    await search.fill('a');
    const before = await search.boundingBox();
    await search.fill('Nobody of this name');
    await page.getByText('No results').waitFor();
    expect(await search.boundingBox()).toEqual(before);
  },
);

const windows = [
  { width: 360, height: 900 },
  { width: 1024, height: 768 },
];
for (const viewport of windows)
  journey(
    `nothing in the window moves after a form has appeared, ${viewport.width} points wide`,
    async ({ open, server }) => {
      const { faults } = server.world;
      const page = await open({ viewport });
      // A list reads the form's description before a row is pressed. The one on the start page may be the first.
      const description = page.waitForResponse(/view\/definition\?view_id=21&/);
      await sign_in(page, server.url);
      await open_route(page, 'Sales', 'Sales and customers');
      await description;
      await results(page, 120).waitFor();
      const moves = await watch_moves(page);

      // Held before the press, so the loading sign is surely there to be looked at.
      const reading = faults.hold({ path: '/data/get', query: 'view_id=21&' });
      await page.getByText('S-0001 -').click();
      await reading.ready;
      const waiting = page.getByRole('progressbar', { name: 'Loading' });
      await waiting.waitFor();
      // This is how browsers report a transparent background, so the sign puts no plate of its own
      // over the form.
      expect(await waiting.evaluate(sign => getComputedStyle(sign).backgroundColor)).toBe('rgba(0, 0, 0, 0)');
      reading.release();
      await page.getByRole('button', { name: 'Lines (3)' }).waitFor();
      expect(await moves()).toEqual([]);

      await button(page, 'Back to the list').click();
      const defaults = faults.hold('/view/default_values');
      await button(page, 'New').click();
      await defaults.ready;
      // The state beside the buttons of the workflow, which come with the defaults.
      const state = field(page, 'State').last();
      // Rounded, because a layout may differ by a fraction of a point without anybody seeing it.
      const width = async () => Math.round((await state.boundingBox())!.width);
      const before = await width();
      defaults.release();
      await button(page, 'Confirm').waitFor();
      // The buttons of the workflow have come, and the state beside them must not have given up
      // any width.
      expect(await width()).toBe(before);
      // This also covers the way back to the list and the opening of the empty form, as the watch
      // has gone on since the first form.
      expect(await moves()).toEqual([]);

      // The picture is held while the text around it is already shown, so a missing placeholder
      // would make the fields below jump on its arrival.
      const picture = faults.hold('/attachment/1');
      await open_specimen(page);
      await picture.ready;
      await page.getByTitle('Intro').waitFor();
      picture.release();
      await page.locator('img[src^="data:image/png"]').waitFor();
      expect(await moves()).toEqual([]);
    },
  );

journey('the room of a picture closes when the picture is refused', async ({ page, server }) => {
  await sign_in(page, server.url);
  // The hold delays the refusal, so the room kept for the picture can be measured first.
  const picture = server.world.faults.hold({ path: '/attachment/1', status: 404 });
  await open_specimen(page);
  await picture.ready;
  const above = await page.getByTitle('Intro').elementHandle();
  const room = () =>
    page
      .getByText('Plain values of Specimen 1')
      .evaluate(
        (below, above) => below.getBoundingClientRect().top - above!.getBoundingClientRect().bottom,
        above,
      );
  const before = await room();
  picture.release();
  // The two texts move closer by the 120 points that were kept for the picture. A distance of 150
  // becomes 30, for example.
  await expect.poll(room).toBe(before - 120);
});
