import { expect, journey, open_route, sign_in } from './harness.ts';

journey('the session and the server’s address survive a restart, encrypted on the phone', async given => {
  const { phone } = given;
  await sign_in(given);
  await phone.restart();
  await phone.see(/^Notifica/);
  await open_route(phone, 'Sales', 'Sales and customers');
  await phone.see(/^Open S-0002/);
  expect([...phone.entries.values()].join()).not.toContain('ana@example.com');
  expect(phone.entries.size).toBeGreaterThan(0);
});
