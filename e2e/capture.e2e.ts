/*
 * Sends comments, photos and files from a sale while connections drop, sessions end or permissions
 * are missing, and checks that each arrives once and nothing the user entered is lost. The tests
 * set a fault in `server.world.faults` before the press that sends, follow what the app tells the
 * user, and then count or compare records in the database. A request dropped `before` leaves
 * nothing on the server; one dropped `after` has been carried out, though the app can't know it.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import {
  button,
  choose_file,
  choose_in_menu,
  enter,
  expect,
  journey,
  open_route,
  open_sale,
  sign_in,
  the_bell,
} from './harness.ts';

/**
 * The same bytes are sent and later compared with the stored record, so the test notices any
 * change on the way.
 */
const photo = readFileSync('src/assets/favicon.png');
const in_gallery = (page: Page) => page.getByRole('option', { name: 'Choose from gallery' });

journey('a comment and a photo are kept when sending fails', async ({ page, server }) => {
  const { db, faults } = server.world;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');

  faults.add({ path: '/record/comments', drop: 'before', times: 1 });
  await choose_in_menu(page, 'Total', 'New comment');
  const sheet = page.getByRole('dialog', { name: 'New comment' });
  const text = sheet.getByRole('textbox');
  // `keyboard.type` writes to whatever has the focus, so the text box must have received it by
  // itself first.
  await expect.poll(() => text.evaluate(node => node === document.activeElement)).toBe(true);
  await page.keyboard.type('The customer expects less.');
  await sheet.getByRole('radio', { name: 'Question' }).click();
  await sheet.getByRole('button', { name: 'Comment', exact: true }).click();
  await sheet.getByText(/It may have done this/).waitFor();
  await page.mouse.click(180, 20); // a press beside the sheet must not lose the text
  expect(await text.inputValue()).toBe('The customer expects less.');
  // The fault was good for one request, so the same press now succeeds with the text that was
  // kept.
  await sheet.getByRole('button', { name: 'Comment', exact: true }).click();
  await sheet.waitFor({ state: 'detached' });

  faults.add({ path: '/attachment/add/*', drop: 'before', times: 1 });
  await choose_in_menu(page, 'Total', 'New Attachment');
  await choose_file(page, in_gallery(page), 'receipt.png', photo);
  await button(page, 'Use photo').click();
  await page
    .getByRole('dialog', { name: 'The file may not have arrived' })
    .getByText('receipt.png')
    .waitFor();
  // The message disappears by itself, so look for it from the start.
  const told = page.getByText('The file is stored.').waitFor();
  await button(page, 'Try again').click();
  await told;

  await button(page, 'Attachments: Total').waitFor();
  const total = page.getByLabel('Total', { exact: true });
  // The field must still be an input, and a difference of 0 between its content and its box means
  // that the counts beside the label don't cut off the amount.
  expect(await total.evaluate(box => [box.tagName, box.scrollWidth - box.clientWidth])).toEqual(['INPUT', 0]);

  // The counts beside the label of a field open its files and its comments.
  await button(page, 'Attachments: Total').click();
  const files = page.getByRole('dialog', { name: 'Attachments: Total' });
  await files.getByText('receipt.png').waitFor();
  await files.getByRole('button', { name: 'Close' }).click();
  await button(page, 'Comments: Total').click();
  const comments = page.getByRole('dialog', { name: 'Comments: Total' });
  await comments.getByText('The customer expects less.').waitFor();

  const stored = db.all('attachment').find(({ filename }) => filename === 'receipt.png')!;
  expect(Buffer.from(stored.data, 'base64').equals(photo)).toBe(true);

  // They may have been meant for another record, so both can be deleted.
  const remove = async (name: string) => {
    await page
      .getByRole('dialog')
      .getByRole('button', { name: `Delete: ${name}` })
      .click();
    // The first "Delete" only opens a question, and this one answers it. The name of the dialog
    // keeps the two apart while both are open.
    await page
      .getByRole('dialog', { name: /for everybody/ })
      .getByRole('button', { name: 'Delete' })
      .click();
  };
  await remove('The customer expects less.');
  await comments.getByText('No comments on this field yet.').waitFor();
  expect(db.all('note').some(({ description }) => description === 'The customer expects less.')).toBe(false);
  await comments.getByRole('button', { name: 'Close' }).click();
  // With the last comment gone, the button with the count must go too.
  await button(page, 'Comments: Total').waitFor({ state: 'detached' });
  await button(page, 'Attachments: Total').click();
  await remove('receipt.png');
  await files.getByText('No attachments on this field yet.').waitFor();
  expect(db.get('attachment', stored.id)).toBeUndefined();
});

journey('a photo that is put off is sent later by itself, and once', async ({ page, server }) => {
  const { db, faults } = server.world;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  // Without `times`, each attempt fails until `clear` is called, so the photo can't arrive early.
  faults.add({ path: '/attachment/*', drop: 'before' });
  await choose_in_menu(page, 'Total', 'New Attachment');
  await choose_file(page, in_gallery(page), 'damage.png', photo);
  await button(page, 'Use photo').click();
  // Both clicks happen in one go inside the page, before the dialog has a chance to close.
  // Separate clicks from the test would be too slow to catch a photo that is queued twice.
  await button(page, 'Send later').evaluate((later: HTMLElement) => {
    later.click();
    later.click();
  });
  // The sale is left before the connection returns, so the sending can't depend on its page being
  // open.
  await open_route(page, 'Sales', 'Sales and customers');
  faults.clear();
  const arrived = () => db.all('attachment').filter(({ filename }) => filename === 'damage.png').length;
  await expect.poll(arrived).toBe(1);
  expect(await page.getByText('may have reached the server').count()).toBe(0);
});

journey('a photo from an ended session waits until its user signs in again', async ({ page, server }) => {
  const { world } = server;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  await choose_in_menu(page, 'Total', 'New Attachment');
  await choose_file(page, in_gallery(page), 'damage.png', photo);
  // The request itself is held, so the session ends before the server deals with it. The upload is
  // then refused rather than stored.
  const sending = world.faults.hold('/attachment/add/*', 'request');
  await button(page, 'Use photo').click();
  await sending.ready;
  world.sign_out();
  sending.release();
  await page.getByText('Your session has ended.').waitFor();
  const arrived = () => world.db.all('attachment').filter(({ filename }) => filename === 'damage.png').length;
  // Another user signs in on the same device. The photo must neither be sent in that user's name
  // nor be dropped.
  await enter(page, 'ben@example.com');
  await the_bell(page).waitFor();
  expect(arrived()).toBe(0);
  world.sign_out();
  await page.getByText('Your session has ended.').waitFor();
  // Without a name, `enter` signs in the first user again, and the waiting photo goes out.
  await enter(page);
  await expect.poll(arrived).toBe(1);
});

journey('a comment whose response was lost is not stored twice', async ({ page, server }) => {
  const { db, faults } = server.world;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  const before = db.all('note').length;
  // The server stores the comment and only its response is lost, so a plain second attempt would
  // store it twice.
  faults.add({ path: '/record/comments', drop: 'after', times: 1 });
  await choose_in_menu(page, 'Total', 'New comment');
  const sheet = page.getByRole('dialog', { name: 'New comment' });
  await sheet.getByRole('textbox').fill('Call before noon.');
  const send = sheet.getByRole('button', { name: 'Comment', exact: true });
  await send.click();
  await sheet.getByText(/It may have done this/).waitFor();
  await send.click();
  // The question must lie above the sheet, which is still open.
  await button(page, "Yes, that's it").click();
  await sheet.waitFor({ state: 'detached' });
  // The first attempt accounts for the one new note. The second must have added none.
  expect(db.all('note')).toHaveLength(before + 1);
});

journey('the photos of a sale have previews, and open when pressed', async ({ page, server }) => {
  const { db } = server.world;
  const data = photo.toString('base64');
  const { id } = db.insert('attachment', { filename: 'pallet.png', type: 'image/png', data });
  db.get('sale', 1)!.documents = [id];
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  const row = button(page, 'pallet.png');
  // The image only has to be in the document; it needn't be visible yet.
  await row.locator('img').waitFor({ state: 'attached' });
  // The wait for the download begins before the press, since an event that fires earlier would be
  // missed.
  const saved = page.waitForEvent('download');
  await row.click();
  await saved;
});

journey('a file can be picked when the app may not use the camera', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0001');
  await page.evaluate(() => {
    // Every permission now reads as denied, whichever one the app asks about.
    navigator.permissions.query = async () => ({ state: 'denied' }) as PermissionStatus;
  });
  await choose_in_menu(page, 'Total', 'New Attachment');
  await page.getByRole('option', { name: 'Take photo' }).click();
  const refusal = page.getByRole('dialog', { name: 'Access to the camera' });
  await refusal.getByRole('button', { name: 'Cancel' }).click();
  await refusal.waitFor({ state: 'detached' });

  // After the refusal is cancelled, the other ways to add a file must still be on offer.
  await choose_file(page, page.getByRole('option', { name: 'Choose file' }), 'terms.pdf', '%PDF-');
  await button(page, 'Attachments: Total').waitFor();
  expect(server.world.db.all('attachment').at(-1)).toMatchObject({
    filename: 'terms.pdf',
    type: 'application/pdf',
  });
});
