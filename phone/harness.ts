// The fixture of all journeys on phones: the app as Android and iOS run it, and a server of its own.
import path from 'node:path';
import { expect, test } from 'vitest';
import { type DevServer, start_server } from '../devserver/server.ts';
import { Phone, type System } from './phone.ts';

export { expect } from 'vitest';

/** Where `build_phone_app` of `tools/build.mjs` puts the app. */
const app = path.resolve('.cache', 'phone');

export interface Journey {
  phone: Phone;
  /** The journey's own server with the sample data. Failures: `server.world.faults.add(...)`. */
  server: DevServer;
}

/** A journey that a user makes on both systems. The app must not report an error on the way. */
export function journey(
  name: string,
  steps: (given: Journey) => Promise<void>,
  systems: System[] = ['android', 'ios'],
) {
  test.for(systems)(`${name} (%s)`, async system => {
    const server = await start_server();
    const phone = new Phone(system, path.join(app, system));
    try {
      await phone.start();
      await steps({ phone, server });
      expect(phone.errors).toEqual([]);
    } finally {
      phone.stop();
      await server.close();
    }
  });
}

/** Connects to the server and signs a demo user in, from the first screen of the app on. */
export async function sign_in({ phone, server }: Journey, email = 'ana@example.com') {
  await phone.type('Server URL', server.url);
  await phone.press('Connect');
  await enter(phone, email);
}

/** Fills in the sign-in form and sends it. */
export async function enter(phone: Phone, email = 'ana@example.com') {
  await phone.type(/^(E-mail|Correo)/, email);
  await phone.type(/^(Password|Contraseña)/, 'demo');
  await phone.press(/^(Sign in|Iniciar sesión)$/);
  await phone.see(/^Notifica/);
}

/** Opens a view through the menu. Its categories are given from the outermost to the innermost. */
export async function open_route(phone: Phone, name: string, ...categories: string[]) {
  await phone.press(/^(Open menu|Abrir menú)$/);
  for (const category of categories) await phone.press(category);
  await phone.press(name);
}
