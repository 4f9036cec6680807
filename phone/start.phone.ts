/*
 * Signs in, then restarts the app or changes its user, and checks by the next screens what has
 * carried over. A restart ends the app but leaves the phone's stored entries, so the app has only
 * those to go on.
 */
import { users } from '../devserver/data/users.ts';
import { enter, expect, journey, open_route, sign_in } from './harness.ts';

journey('the session and the server’s address survive a restart, encrypted on the phone', async given => {
  const { phone } = given;
  await sign_in(given);
  await phone.restart();
  await phone.see(/^Notifica/);
  await open_route(phone, 'Sales', 'Sales and customers');
  await phone.see(/^Open S-0002/);
  expect([...phone.entries.values()].join()).not.toContain('ana@example.com');
  // An empty store would pass the check above, too.
  expect(phone.entries.size).toBeGreaterThan(0);
});

journey('the texts of the app change their language with the user', async given => {
  const { phone, server } = given;
  await sign_in(given, 'luis@example.com');
  await phone.press('Abrir menú');
  await phone.press('Cerrar sesión');
  // Set between the two sign-ins, so that the second one already meets the new language.
  server.world.setting(users[0]!).lang = 'pt_BR';
  await enter(phone, 'ana@example.com');
  await phone.press('Open menu');
  await phone.see('Sign out');
  await phone.press('Work');
  await phone.press('Calendar');
  await phone.see(/^(segunda|terça|quarta|quinta|sexta|sábado|domingo)/i);
});

journey('while the server is slow to answer at the start, the user can choose another one', async given => {
  const { phone, server } = given;
  await sign_in(given);
  // Held only now, as the sign-in above needs its answers.
  const probe = server.world.faults.hold('/auth/login_view');
  await phone.restart();
  await phone.see('Connecting…');
  await phone.press('Use a different server');
  await phone.see('Server URL');
  probe.release();
});
