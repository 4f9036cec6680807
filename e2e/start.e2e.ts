/*
 * Follows the app from its first screen, which asks for a server, to the sign-in form and back to
 * the saved servers. A reload stands for a restart, so whatever appears after it must come from
 * what the app has stored. The journey with a server that is down uses the server's faults and its
 * log of requests to see when the app asks again.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, journey } from './harness.ts';

/** An address without a server. */
async function dead_address() {
  // Port 0 lets the system choose a free port, which is known only after `listening` and must be
  // read before `close`. Afterwards nothing listens there, so a connection fails as long as no
  // other process takes the port.
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise(done => server.once('listening', done));
  const { port } = server.address() as AddressInfo;
  await new Promise(done => server.close(done));
  return `http://127.0.0.1:${port}`;
}

journey('the user enters the address of a server, and the app remembers it', async ({ page, server }) => {
  const address = page.getByLabel('Server URL');
  const connect = page.getByRole('button', { name: 'Connect', exact: true });
  const alert = page.getByRole('alert');

  await address.fill('htp://127.0.0.1');
  await connect.click();
  await expect.poll(() => alert.textContent()).toBe('Use http:// or https://');
  await address.fill(`${server.url}/app`);
  // Read once: changing the address has to remove the alert without another press.
  expect(await alert.count()).toBe(0);
  await connect.click();
  await expect.poll(() => alert.textContent()).toContain('Enter only the server address');

  await address.fill(await dead_address());
  await connect.click();
  await expect.poll(() => alert.textContent()).toContain("Couldn't reach this server");

  // The spaces and the final slash must be dropped. The saved address is later compared with the
  // plain `server.url`.
  await address.fill(`  ${server.url}/ `);
  await page.getByLabel('Label (optional)').fill('Harbour');
  await page.getByLabel('Email (optional)').fill('ana@example.com');
  await connect.click();
  const email = page.getByLabel('E-mail');
  await email.waitFor();
  expect(await email.inputValue()).toBe('ana@example.com');

  // After the restart the app must go straight to the sign-in form, without asking for the
  // address.
  await page.reload();
  await email.waitFor();

  await page.getByRole('button', { name: 'Use a different server' }).click();
  await address.waitFor();
  expect(await address.inputValue()).toBe(server.url);
  await page.getByRole('button', { name: 'Connect to Harbour' }).click();
  await email.waitFor();
});

journey('the user can retry when the server is down at the start of the app', async ({ page, server }) => {
  const probe = '/auth/login_view';
  await page.getByLabel('Server URL').fill(server.url);
  await page.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByLabel('E-mail').waitFor();

  server.world.faults.add({ path: probe, drop: true });
  await page.reload();
  await page.getByText('Can’t reach server').waitFor();
  // Counted once the failure is on the screen. If the number is the same 500 ms later, the app
  // didn't repeat the request by itself in that time, and it is left to "Retry".
  const asked = server.world.requests.filter(({ path }) => path === probe).length;
  await page.waitForTimeout(500);
  expect(server.world.requests.filter(({ path }) => path === probe)).toHaveLength(asked);

  server.world.faults.clear();
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByLabel('E-mail').waitFor();
});

journey('the user can rename and remove saved servers', async ({ page, server }) => {
  await page.getByLabel('Server URL').fill(server.url);
  await page.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByRole('button', { name: 'Use a different server' }).click();

  // No label was given, so the list names the server by its host, including the port.
  const host = new URL(server.url).host;
  await page.getByRole('button', { name: `Edit ${host}` }).click();
  await page.getByLabel('Label', { exact: true }).fill('Test');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  // The new label has to survive a restart, and so does the removal below.
  await page.reload();
  await page.getByRole('button', { name: 'Remove Test' }).click();
  await expect.poll(() => page.getByText('SAVED SERVERS').count()).toBe(0);
  await page.reload();
  await page.getByLabel('Server URL').waitFor();
  expect(await page.getByRole('button', { name: 'Connect to Test' }).count()).toBe(0);
});
