import { expect, journey, open_route, sign_in } from './harness.ts';

journey('a movement entered without a network is sent when it is back, also after a restart', async given => {
  const { phone, server } = given;
  await sign_in(given, 'eva@example.com');
  const count = server.world.db.all('movement').length;
  await phone.press(/^(Open|Abrir) men/);
  await phone.press(/ONLINE/);
  await phone.see(/Last synchronisation: \d/);

  phone.set_network(false);
  await open_route(phone, 'Stock movements');
  await phone.press('New');
  await phone.type('Reference', 'NEW-1');
  await phone.press('Save');
  await phone.see('Saved');
  await phone.restart();
  await phone.see(/^Notifica/);
  expect(server.world.db.all('movement')).toHaveLength(count);

  phone.set_network(true);
  await phone.until(() => server.world.db.all('movement').length > count, 'movement on the server');
  expect(server.world.db.all('movement').at(-1)).toMatchObject({ reference: 'NEW-1' });
});
