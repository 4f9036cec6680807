/*
 * Runs the app in a browser against a server that `behind_https` puts behind a plain and a secure
 * address. Setting `line.redirect` to a status makes the plain address redirect, and 0 stops that.
 * `line.overheard` collects what went over plain HTTP; tests empty it where a new phase begins,
 * then compare it with `harmless`. Each test hands `line.close` to `onTestFinished` at once, so
 * the line is closed even if a later step fails.
 */
import {
  button,
  connect,
  enter,
  expect,
  field,
  journey,
  open_menu,
  open_route,
  sign_in,
  the_bell,
} from './harness.ts';
import { behind_https } from './https-server.ts';

const certificate_of_a_test = { ignoreHTTPSErrors: true };
/**
 * `toEqual` treats an undefined property like a missing one, so a request without a token matches,
 * and one with a token does not.
 */
const harmless = { request: 'GET /app/v1/auth/login_view?lang=en', token: undefined };

journey.for([301, 308])(
  'a server that redirects to HTTPS with %i gets the password only there',
  async (status, { open, server, onTestFinished }) => {
    const line = await behind_https(server.url);
    onTestFinished(line.close);
    // Set before the page opens, so that even the first contact is redirected.
    line.redirect = status;
    const page = await open(certificate_of_a_test);
    await sign_in(page, line.url);
    await open_route(page, 'Sales', 'Sales and customers');
    await page.getByText('S-0001 -').waitFor();
    await open_menu(page);
    await button(page, 'Sign out').click();
    await enter(page);
    await the_bell(page).waitFor();
    // One token request for each of the two sign-ins.
    expect(server.world.requests.filter(({ path }) => path === '/auth/token')).toHaveLength(2);
    // The comparison covers the length too: a second plain request would fail, even a harmless
    // one.
    expect(line.overheard).toEqual([harmless]);

    // From now on, the device knows only the secure address.
    await page.reload();
    await the_bell(page).waitFor();
    await open_menu(page);
    await button(page, 'Sign out').click();
    await button(page, 'Use a different server').click();
    expect(await field(page, 'Server URL').inputValue()).toBe(line.secure_url);
    await page.getByText(line.secure_url, { exact: true }).waitFor();
    expect(line.overheard).toEqual([harmless]);
  },
);

journey('a device that has stored a plain address changes over', async ({ open, server, onTestFinished }) => {
  const line = await behind_https(server.url);
  onTestFinished(line.close);
  const page = await open(certificate_of_a_test);
  // The sign-in page must have all its answers. Late requests would count as those of the next page.
  const last = [/login_view\?lang=en&/, /theme_logo/, /tooltip_templates/];
  // The waits start together with `connect`, as an answer that came before its wait would be
  // missed. The trailing "&" in the first pattern skips the `harmless` request, which ends after
  // "en".
  await Promise.all([connect(page, line.url), ...last.map(each => page.waitForResponse(each))]);
  line.redirect = 301;
  line.overheard = [];
  await page.goto(server.url);
  await enter(page);
  await the_bell(page).waitFor();
  await open_menu(page);
  await button(page, 'Sign out').click();
  await button(page, 'Use a different server').click();
  await page.getByText(line.secure_url, { exact: true }).waitFor();
  expect(await page.getByText(line.url, { exact: true }).count()).toBe(0);
  expect(line.overheard).toEqual([harmless]);
});

journey(
  'a device sends nothing over plain HTTP to a server that has once redirected it',
  async ({ open, server, onTestFinished }) => {
    const line = await behind_https(server.url);
    onTestFinished(line.close);
    const page = await open(certificate_of_a_test);
    await sign_in(page, line.url);
    line.redirect = 301;
    await page.reload();
    await the_bell(page).waitFor();

    // As in a hotel: until the guest signs in to the network, only plain HTTP is answered.
    line.redirect = 0;
    line.overheard = [];
    const over_https = `${line.secure_url}/**`;
    // Now the secure address fails while the plain one would answer, which tempts the app to fall
    // back.
    await page.route(over_https, route => route.abort());
    await page.reload();
    await page.getByText("Couldn't reach this server.").waitFor();
    await page.unroute(over_https);
    await button(page, 'Retry').click();
    await the_bell(page).waitFor();
    // Not even the `harmless` request is allowed here.
    expect(line.overheard).toEqual([]);
  },
);

journey('work waits for the server while that moves to HTTPS', async ({ open, server, onTestFinished }) => {
  const line = await behind_https(server.url);
  onTestFinished(line.close);
  const page = await open(certificate_of_a_test);
  await sign_in(page, line.url, 'eva@example.com');
  const read_status = async (text: string | RegExp) => {
    await open_menu(page);
    await page.getByRole('button', { name: /(ON|OFF)LINE/ }).click();
    await page.getByText(text).waitFor();
  };
  await read_status(/Last synchronisation: \d/);

  const to_server = /\/(app\/v1|sync)\//;
  await page.route(to_server, route => route.abort('internetdisconnected'));
  // Blocked routes do not tell the page that it is offline, so the event is sent by hand.
  await page.evaluate(() => dispatchEvent(new Event('offline')));
  await open_route(page, 'Stock movements');
  await page.getByText('M-00001').first().click();
  await field(page, 'Remark').fill('Damp');
  await button(page, 'Save').click();
  await read_status('Changes to send: 1');

  // Redirects before the routes open again, so the waiting change meets the redirect on its way.
  line.redirect = 301;
  line.overheard = [];
  await page.unroute(to_server);
  await page.reload();
  await the_bell(page).waitFor();
  await expect.poll(() => server.world.db.get('movement', 1)!.remark).toBe('Damp');

  await read_status('Changes to send: 0');

  // The device still knows the server by its plain address, and uses it for nothing that is secret.
  await open_menu(page);
  await button(page, 'Sign out').click();
  await enter(page, 'eva@example.com');
  await the_bell(page).waitFor();
  // The number of plain requests is left open here; only their content counts.
  for (const each of line.overheard) expect(each).toEqual(harmless);
});
