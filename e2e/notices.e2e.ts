import { expect, journey, open_route, sign_in } from './harness.ts';

journey('a message stays in sight, and in reach, above a question that is open', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByRole('checkbox', { name: /^Select S-0001/ }).click();

  server.world.faults.add({ path: '*', method: 'POST', error: 'The warehouse is closed', times: 1 });
  await page.getByRole('button', { name: /^Actions S-0002/ }).click();
  await page.getByRole('dialog').getByText('Check credit').click();
  const message = page.getByRole('alert', { name: /The warehouse is closed/ });
  await message.waitFor();

  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  const question = page.getByRole('dialog');
  await question.frameLocator('iframe').getByText('Delete for good?').waitFor();
  // A click goes to what lies on top.
  await message.click();
  await expect.poll(() => message.count()).toBe(0);

  await page.keyboard.press('Escape');
  expect(await question.count()).toBe(1);
  await question.getByRole('button', { name: '< Back' }).click();
  await expect.poll(() => question.count()).toBe(0);
  expect(server.world.db.all('sale').some(({ number }) => number === 'S-0001')).toBe(true);
});
