// What users see while a form opens, and in the moment after.
import type { Page } from 'playwright-core';
import { button, expect, field, journey, open_route, open_sale, pick, results, sign_in } from './harness.ts';

/** Notes in each frame from now on which fields lie over each other. Returns a function that tells them. */
async function watch_overlaps(page: Page) {
  await page.evaluate(() => {
    const found = new Set<string>();
    const look = () => {
      const controls = [...document.querySelectorAll('input, textarea, [aria-label^="More: "]')]
        .filter(control => control.checkVisibility({ opacityProperty: true }))
        .map(control => ({ name: control.ariaLabel, box: control.getBoundingClientRect() }));
      for (const [at, one] of controls.entries())
        for (const other of controls.slice(at + 1)) {
          const width = Math.min(one.box.right, other.box.right) - Math.max(one.box.left, other.box.left);
          const height = Math.min(one.box.bottom, other.box.bottom) - Math.max(one.box.top, other.box.top);
          if (width > 1 && height > 1) found.add(`${one.name} and ${other.name}`);
        }
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
    Object.assign(window, { overlaps: () => [...found] });
  });
  return () => page.evaluate(() => (window as unknown as { overlaps(): string[] }).overlaps());
}

journey(
  'no field lies over another while a form opens, also behind another view',
  async ({ open, server }) => {
    // High enough to show the whole form.
    const page = await open({ viewport: { width: 360, height: 1600 } });
    await sign_in(page, server.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await results(page, 120).waitFor();
    const overlaps = await watch_overlaps(page);
    const reading = server.world.faults.hold('/data/get');
    await page.getByText('S-0001 -').click();
    await reading.ready;
    await open_route(page, 'Products', 'Warehouse');
    const is_read = page.waitForRequest(/attachment\/count/);
    reading.release();
    await is_read;
    await page.goBack();
    await page.getByRole('button', { name: 'Lines (3)' }).waitFor();
    expect(await overlaps()).toEqual([]);

    await button(page, 'Back to the list').click();
    await page.getByText('S-0002 -').click();
    await page.getByRole('button', { name: 'Lines (1)' }).waitFor();
    expect(await overlaps()).toEqual([]);
  },
);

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
    await field(page, 'Comment').fill('Typed meanwhile');
    defaults.release();
    await waiting.waitFor({ state: 'detached' });

    await pick(page, 'Customer', 'Castro Tools');
    const before = await button(page, 'Save').boundingBox();
    await button(page, 'Save').click();
    // The first one is in the header.
    await button(page, 'Chat').nth(1).waitFor();
    expect(await button(page, 'Save').boundingBox()).toEqual(before);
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
    await search.fill('a');
    const before = await search.boundingBox();
    await search.fill('Nobody of this name');
    await page.getByText('No results').waitFor();
    expect(await search.boundingBox()).toEqual(before);
  },
);
