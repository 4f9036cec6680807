/*
 * Takes photos in the app's camera view and follows them into the server's records, once as the
 * value of a file field and once as an attachment to a field of a sale. A second test makes the
 * browser refuse the camera and checks that the user can carry on.
 */
import { button, expect, field, journey, open_sale, open_specimen, sign_in } from './harness.ts';

/**
 * Compares the first three bytes with those that begin a JPEG, so it tells a photo from empty or
 * other data but not whether the image is complete.
 */
const is_photo = (data: string) => Buffer.from(data, 'base64').subarray(0, 3).toString('hex') === 'ffd8ff';

journey('a photo is saved in a file field, and attached to a record', async ({ page, server }) => {
  const { db } = server.world;
  await sign_in(page, server.url);
  await open_specimen(page);
  // The old value is kept because the specimen already has a file: only a changed value shows that
  // the save has arrived.
  const former = db.get('specimen', 1)!.file;

  await button(page, 'Remove file: File').click();
  await button(page, 'Add file: File').click();
  await page.getByRole('option', { name: 'Take photo' }).click();
  await button(page, 'Take photo').click();
  await button(page, 'Discard').click();
  await button(page, 'Other camera').click();
  await button(page, 'Take photo').click();
  await button(page, 'Use photo').click();
  await page.getByText(/^photo\.jp/).waitFor();
  await field(page, 'Text line').waitFor();
  await button(page, 'Save').click();
  await expect.poll(() => db.get('specimen', 1)!.file).not.toEqual(former);
  expect(is_photo(db.get('specimen', 1)!.file.data ?? '')).toBe(true);

  await open_sale(page, 'S-0001');
  await button(page, 'More: Total').click();
  await page.getByRole('menuitem', { name: 'New Attachment', exact: true }).click();
  await page.getByRole('option', { name: 'Take photo' }).click();
  await button(page, 'Take photo').click();
  await button(page, 'Use photo').click();
  await button(page, 'Attachments: Total').waitFor();
  expect(is_photo(db.all('attachment').at(-1)!.data)).toBe(true);
});

journey('an error appears when no camera of the phone can be used', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_specimen(page);
  // The replacement must be in place before the camera is opened. It fails as a browser does when
  // the camera can't be read.
  await page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = async () => {
      throw new DOMException('In use', 'NotReadableError');
    };
  });
  await button(page, 'Remove file: File').click();
  await button(page, 'Add file: File').click();
  await page.getByRole('option', { name: 'Take photo' }).click();
  await page.getByRole('alert').getByText("The camera can't be used").waitFor();
  await button(page, 'Close').last().click();
  await button(page, 'Add file: File').waitFor();
});
