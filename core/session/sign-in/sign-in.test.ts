/*
 * Runs the sign-in classes against a real development server, through a phone connection with a
 * store in memory. Failures are produced by adding faults for a path to the server's world, so
 * requests pass through the same code as in use. Many handlers start their work without returning
 * its promise, which is why the tests wait for visible results with `vi.waitFor`. Server state and
 * store are renewed before each test.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../../devserver/server';
import '../../index';
import { MemoryStore, phone_connection, snack_texts } from '../testing';
import { EmailValidation } from './email-validation';
import { Login } from './login';
import { PreLogin } from './pre-login';
import { ResetPassword } from './reset-password';

let server: DevServer;
let store: MemoryStore;
beforeAll(async () => {
  // Port 0 lets the system choose a free port, so addresses and storage keys are built from
  // `server.url`.
  server = await start_server({ port: 0 });
});
afterAll(() => server.close());
beforeEach(() => {
  server.world.reset();
  store = new MemoryStore();
});

/**
 * Connections made within one test share the store, so a second one acts like the next start of
 * the app.
 */
const connect = () => phone_connection(server.url, store);
/**
 * Gives null when nothing has been stored for this server.
 */
const login_info = () => JSON.parse(store.entries.get(`brimora_login_info::${server.url}`) ?? 'null');

/**
 * Awaits `getLoginView` directly, so the screen and its record exist when this returns.
 */
async function open_login() {
  const connection = await connect();
  const login = new Login(connection);
  await login.getLoginView();
  const screen = login.screen!;
  const record = screen.active_record || undefined;
  const press = (name: string) => screen.actions.find(action => action.name === name)!.execute();
  return { connection, login, screen, record: record!, press };
}

test('keeps the form after a wrong password, and does not store the right one', async () => {
  const { connection, login, screen, record, press } = await open_login();
  expect(screen.fields.map(field => field.name)).toContain('email');
  record.set_value('email', 'ana@example.com');
  record.set_value('password', 'wrong');
  await press('login');
  // The `login` action discards the promise of `getToken`, so awaiting the press doesn't mean that
  // the server has answered.
  await vi.waitFor(() => expect(snack_texts(connection)).toContain('Check provided user and password'));
  // The screen must be the same object, not a reloaded form, and still hold the typed e-mail.
  expect([connection.status, login.screen, record.get_value('email')]).toEqual([
    false,
    screen,
    'ana@example.com',
  ]);
  expect(login_info()).toBeNull();

  record.set_value('password', 'demo');
  await press('login');
  await vi.waitFor(() => expect(login_info()).toEqual({ email: 'ana@example.com' }));
  expect([connection.status, connection.routes.length > 0]).toEqual([true, true]);

  // Removes the session but not the sign-in details, which the next form should read.
  store.entries.delete(`brimora_session::${server.url}`);
  const next = await open_login();
  // The e-mail is filled in again, while the password stays empty because it was not stored.
  expect([next.record.get_value('email'), next.record.get_value('password') || '']).toEqual([
    'ana@example.com',
    '',
  ]);
});

test('signs in though the phone keyboard has added a blank to the e-mail address, but keeps those of passwords', async () => {
  const { connection, login, record } = await open_login();
  // Both values end with a blank. The one after `demo` belongs to the password, so the first
  // attempt has to fail.
  record.set_values({ email: 'ana@example.com ', password: 'demo ' });
  expect(await login.getToken([record])).toBe(false);
  record.set_value('password', 'demo');
  expect(await login.getToken([record])).toBe(true);
  // The e-mail is stored without its blank.
  expect([connection.status, login_info()]).toEqual([true, { email: 'ana@example.com' }]);
});

test('never stores a hidden value of the sign-in form', async () => {
  const field = (name: string, more = {}) => ({ id: name, name, type: 'char', description: name, ...more });
  // Replaces the server's form with one that has a hidden `pin` and an additional `database`
  // field.
  server.world.faults.add({
    path: '/auth/login_view',
    body: {
      view: { id: 'own', type: 'form' },
      fields: [
        field('email'),
        field('password'),
        field('pin', { hide_value: true }),
        field('database', { visible: true }),
      ],
      actions: [{ id: 1, name: 'login', type: 'custom_method' }],
    },
  });
  const { login, record } = await open_login();
  record.set_values({ email: 'ana@example.com', password: 'demo', pin: '1234', database: 'main' });
  expect(await login.getToken([record])).toBe(true);
  // `password` is dropped by its name and `pin` because of `hide_value`, while `database` is kept.
  expect(login_info()).toEqual({ email: 'ana@example.com', database: 'main' });
});

// Four ways for a server to say that it has no form. None of them may count as a failed load.
test.each([{ status: 404 }, { status: 204 }, { body: false }, { body: 'No form' }])(
  'shows the built-in form when the server has none, and answers %j',
  async answer => {
    server.world.faults.add({ path: '/auth/login_view', ...answer });
    const { screen } = await open_login();
    // Names, types and sequences together identify the built-in form.
    const named = screen.fields.map(({ name, type, sequence }) => [name, type, sequence]);
    expect(named).toEqual([
      ['email', 'char', 2],
      ['password', 'char', 3],
      ['login', 'button', 4],
    ]);
  },
);

// A dropped connection and a network's own HTML page say nothing about the server's form, so they
// must set `load_failed` instead of showing the built-in one.
test.each([{ drop: true }, { html: '<!doctype html><title>Hotel</title>' }])(
  'loads the sign-in form again after the failure %j',
  async failure => {
    // The fault applies once, so the second load gets the real answer.
    server.world.faults.add({ path: '/auth/login_view', ...failure, times: 1 });
    const login = new Login(await connect());
    login.loadLoginView();
    await vi.waitFor(() => expect(login.load_failed).toBe(true));
    login.loadLoginView();
    await vi.waitFor(() => expect(login.screen).toBeDefined());
    expect(login.load_failed).toBe(false);
  },
);

test('the form that requests access stays open with the typed values when the request fails', async () => {
  const { connection, login, screen } = await open_login();
  await login.requestSignup();
  const modal = screen.modal_childs.active_screen || undefined;
  const record = modal!.active_record || undefined;
  // The handler is called directly below, so the empty company name doesn't stop the request.
  record!.set_values({ email: 'new@example.com', name: 'New' });

  server.world.faults.add({ path: '/auth/new_signup_request', drop: true, times: 1 });
  await login.submitRequestSignup([record!], modal!);
  // After the lost request the modal is still open, no longer processing, and one message has been
  // shown.
  expect([screen.modal_childs.screens.size, modal!.processing, snack_texts(connection).length]).toEqual([
    1,
    false,
    1,
  ]);
  expect(record!.get_value('email')).toBe('new@example.com');
  // The fault is used up, so the same modal and values now succeed, and the modal closes.
  await login.submitRequestSignup([record!], modal!);
  expect(screen.modal_childs.screens.size).toBe(0);
  expect(snack_texts(connection)).toContain('Thank you ! Please check your email for further instructions.');
});

test('a new password must be typed twice, and is set through the link', async () => {
  const connection = await connect();
  const navigate = vi.fn();
  const reset = new ResetPassword(connection, navigate);
  // The constructor starts loading the form and offers no promise to await.
  await vi.waitFor(() => expect(reset.screen).toBeDefined());
  reset.setUrl('demo-link');
  const record = reset.screen!.active_record || undefined;
  // The entries differ only in the case of the last letter.
  record!.set_values({ new_password: 'secret', repeat_password: 'secreT' });
  await reset.setPassword([record!]);
  expect(snack_texts(connection)).toEqual(['Passwords do not match']);
  record!.set_value('repeat_password', 'secret');
  await reset.setPassword([record!]);
  const [dialog] = connection.notifications.dialog_queue;
  // Runs the dialog's button as a user would, which leads to the sign-in page.
  await dialog!.callbackWrapper(dialog!.actions[0]!.callback);
  expect(navigate).toHaveBeenCalledWith('/login');
  // One request in all shows that the attempt with different passwords never reached the server.
  expect(server.world.requests.filter(({ path }) => path === '/auth/set_password_url')).toHaveLength(1);
});

test.each([
  ['a good link', 'demo-link', {}, true],
  ['an expired one', 'old', {}, false],
  ['a server that fails', 'demo-link', { status: 500 }, false],
  ['an answer that carries an error', 'demo-link', { body: { error: 'Gone' } }, false],
])('a mail address is confirmed by %s: %s', async (_case, url, fault, confirmed) => {
  if (Object.keys(fault).length) server.world.faults.add({ path: '/auth/validate_email', ...fault });
  const validation = new EmailValidation(await connect(), url);
  // The constructor sends the first request by itself.
  await vi.waitFor(() => expect(server.world.requests.at(-1)?.path).toBe('/auth/validate_email'));
  // Asks once more, because this call can be awaited and the constructor's can't.
  await validation.validateEmail();
  expect(validation.status).toBe(confirmed);
});

test('finds the server for an e-mail address, and tells the user when that fails', async () => {
  const connection = await connect();
  // The development server also plays the part of the authentication proxy.
  connection.auth_proxy = server.url;
  const pre_login = new PreLogin(connection);
  // Without an address the result is undefined, while an unknown user below gives false.
  expect(await pre_login.submit()).toBeUndefined();
  pre_login.setEmail('nobody@example.com');
  expect(await pre_login.submit()).toBe(false);
  expect(snack_texts(connection)).toEqual(['Debe ingresar un correo electrónico', 'Usuario no registrado']);

  // Only the next call rejects. After that the spy passes calls on to the real method.
  const ask = vi.spyOn(connection, 'getAvailableHosts').mockRejectedValueOnce(new Error('network'));
  pre_login.setEmail('ana@example.com ');
  expect(await pre_login.submit()).toBe(false);
  expect(snack_texts(connection)).toHaveLength(3);
  // The address lost its blank in the failed attempt, and the only host found is chosen at once.
  expect(await pre_login.submit()).toMatchObject({ address: server.url });
  expect(connection.api_path).toBe(`${server.url}/app/v1`);

  const hosts = ['a', 'b'].map(name => ({ name, address: `https://${name}.example.com` }));
  // With two hosts, `submit` returns false although nothing failed, and the list is offered
  // instead.
  ask.mockResolvedValueOnce(hosts);
  expect(await pre_login.submit()).toBe(false);
  expect([pre_login.select_host, pre_login.hosts]).toEqual([true, hosts]);
  // The e-mail is stored even though no host has been chosen yet.
  expect(login_info()).toEqual({ email: 'ana@example.com' });
  const next = new PreLogin(await connect());
  // The constructor reads the stored address without being awaited, so the field fills a little
  // later.
  await vi.waitFor(() => expect(next.email).toBe('ana@example.com'));
});
