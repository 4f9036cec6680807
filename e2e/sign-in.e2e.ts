/*
 * Covers the way into the app and out of it, and what the app takes from the server on that way:
 * the menu, the company, the language, the colours and the bell's count. Several journeys change
 * `server.world` directly and then check that the page follows, with or without a reload. Faults
 * without `times` last until `clear()`, so the order of adding a fault, acting and clearing it is
 * part of what is tested. The language journey gathers texts over several screens and compares
 * them with the catalogues at its end.
 */
import type { Page } from 'playwright-core';
import { english } from '../core/session/language/catalogue.en.ts';
import { spanish } from '../core/session/language/catalogue.es.ts';
import { terms } from '../devserver/data/terms.ts';
import { users } from '../devserver/data/users.ts';
import { spanish as app_spanish } from '../src/shell/texts.es.ts';
import {
  button,
  connect,
  enter,
  expect,
  field,
  journey,
  open_menu,
  open_route,
  phone,
  sign_in,
  the_bell,
} from './harness.ts';

/**
 * The cast promises the type checker a first entry, so `ana` needs no check for `undefined`. The
 * journeys rely on her staying first in the data.
 */
const [ana] = users as [(typeof users)[number]];

journey('the user signs in, opens the menu and signs out again', async ({ page, server }) => {
  await connect(page, server.url);
  // With the keyboard open, both buttons still fit into the remaining half of the screen.
  await page.setViewportSize({ ...phone, height: phone.height / 2 });
  // The upper edge of a button, in pixels from the top of the screen.
  const edge = async (name: string) => (await page.getByRole('button', { name }).boundingBox())!.y;
  // Upper edges at 300 and 344 are 44 apart and pass. At 300 and 330 the buttons would be squeezed
  // together and fail. The layout follows the new size a moment later, hence the poll.
  await expect
    .poll(async () => (await edge('Use a different server')) - (await edge('Sign in')))
    .toBeGreaterThan(39);
  await page.setViewportSize(phone);
  await enter(page, ana.email, 'wrong');
  await page.getByText('Check provided user and password').waitFor();
  expect(await page.getByLabel('E-mail', { exact: true }).inputValue()).toBe(ana.email);

  // Without a touch on the button: the keyboard's return key goes from field to field, and then signs in.
  const password = page.getByLabel('Password', { exact: true });
  // Typing adds to what a field holds, so the wrong password has to go first.
  await password.fill('');
  await page.getByLabel('E-mail', { exact: true }).press('Enter');
  // `keyboard.type` writes to whatever has the focus, so the move to the password must be finished
  // before.
  await expect.poll(() => password.evaluate(it => it === document.activeElement)).toBe(true);
  await page.keyboard.type('demo');
  await page.keyboard.press('Enter');
  await the_bell(page).waitFor();
  await open_route(page, 'Sales', 'Sales and customers');
  await page.getByRole('heading', { name: 'Sales', exact: true }).waitFor();

  // The user changes the company on another device. The app follows after a restart, still signed in.
  server.world.setting(ana).company = 2;
  await page.reload();
  await the_bell(page).waitFor();
  await open_menu(page);
  await page.getByRole('button', { name: 'Food business' }).waitFor();
  // Read once, which is enough because the new company's name is already on the screen.
  expect(await page.getByRole('button', { name: 'Warehouse' }).count()).toBe(0);
  await button(page, 'Parties').click();
  // The expected row comes from the server's own data: the first name, in sorted order, among the
  // parties of company 2.
  const parties = server.world.db.all('party').filter(({ company }) => company === 2);
  const [first] = parties.map(({ name }) => name).sort();
  await page.getByText(first).first().waitFor();
  await open_menu(page);

  await page.getByRole('button', { name: 'Sign out' }).click();
  const email = page.getByLabel('E-mail', { exact: true });
  await email.waitFor();
  expect(await email.inputValue()).toBe(ana.email);
  expect(await page.getByLabel('Password').inputValue()).toBe('');
  // A restart must lead to the form again, so the sign-out has to outlast the page.
  await page.reload();
  await email.waitFor();
});

journey('signing out in one tab signs out all tabs', async ({ page, server }) => {
  await sign_in(page, server.url);
  // A page of the same context shares its storage and cookies, so the second tab is signed in
  // without the form.
  const second = await page.context().newPage();
  await second.goto(server.url);
  await the_bell(second).waitFor();
  await open_menu(page);
  await button(page, 'Sign out').click();
  // Nothing is done in the second tab. It has to notice the sign-out by itself.
  await second.getByLabel('Password').waitFor();
});

journey("a new notification raises the bell's count, and reading lowers it", async ({ page, server }) => {
  await sign_in(page, server.url);
  const bell = the_bell(page);
  // The data start with one unread notification for Ana, and the counts below build on it.
  await expect.poll(() => bell.getAttribute('aria-label')).toBe('Notifications (1)');
  // The body holds a backslash and an `n`, not a line break.
  server.world.notify(ana.id, { title: 'Stock is low', body: 'Tea\\nCoffee' });
  await expect.poll(() => bell.getAttribute('aria-label')).toBe('Notifications (2)');

  await bell.click();
  await page.getByRole('button', { name: 'Stock is low' }).click();
  await page.getByRole('button', { name: 'Notifications (1)' }).first().waitFor();
  // Once read, the notification has to be found under "Read", and the server must know of it as
  // well.
  await page.getByRole('button', { name: 'Read', exact: true }).click();
  await page.getByRole('button', { name: 'Stock is low' }).waitFor();
  expect(server.world.notifications.find(({ title }) => title === 'Stock is low')?.is_read).toBe(true);
});

journey('the app follows the language of the user', async ({ page, server }) => {
  // No setting is changed here: the Spanish texts follow from Luis's own data.
  await sign_in(page, server.url, 'luis@example.com');
  await open_route(page, 'Hoy');
  await page.getByRole('heading', { name: 'Hoy', exact: true }).waitFor();
  await the_bell(page).click();
  await page.getByText('Notificaciones').first().waitFor();
});

/** All texts of the page that users read or hear. */
const texts_of = (page: Page) =>
  page.evaluate(() => {
    // This runs in the browser, where nothing from the test file is in reach.
    const texts = new Set<string>();
    for (const element of document.querySelectorAll<HTMLElement>('body, body *')) {
      for (const name of ['aria-label', 'placeholder']) texts.add(element.getAttribute(name) ?? '');
      // Takes just the text directly inside an element, so a parent doesn't repeat the texts of
      // its children. A sentence that is split over several elements gives several entries.
      for (const { nodeType, textContent } of element.childNodes)
        if (nodeType === Node.TEXT_NODE) texts.add(textContent!.trim());
    }
    // An array can be passed from the browser to the test.
    return [...texts];
  });

journey.for(['en', 'es', 'pt_BR'] as const)(
  'all texts are in one language: %s',
  async (lang, { page, server }) => {
    // Translates the names from the server's data that the journey has to press. A term without a
    // translation stays as it is, and for `pt_BR` the English names are used.
    const say = (text: string) => (lang === 'es' ? (terms[text] ?? text) : text);
    // Collects over the whole journey, because dialogs and lists are gone again by the time of the
    // comparison.
    const seen = new Set<string>();
    const look = async () => {
      for (const text of await texts_of(page)) seen.add(text);
    };
    // Both changes come before the sign-in, so that the app starts with them.
    server.world.setting(ana).lang = lang;
    server.world.db.get('specimen', 1)!.file = null;
    await sign_in(page, server.url);
    await open_menu(page);
    await look();

    await open_route(page, say('Sales'), say('Sales and customers'));
    await page.getByText('S-0001 -').waitFor();
    // The patterns accept either language, so that a wrong text isn't noticed here but in the
    // comparison at the end.
    await page.getByRole('button', { name: /^(Filters|Filtros)$/ }).click();
    await page.getByRole('button', { name: /^\+ / }).click();
    await page.getByRole('dialog').last().getByText(say('Total'), { exact: true }).click();
    await look();
    await page.getByRole('combobox', { name: /oper/i }).last().click();
    await look();
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');

    await open_route(page, say('Calendar'), say('Work'));
    await page.getByRole('button', { name: /^(Next month|Mes siguiente)$/ }).click();
    await look();

    await open_route(page, say('Every kind of field'), say('Samples'));
    await page.getByText('Specimen 1').first().click();
    await page
      .getByRole('button', { name: /^(Add file|Añadir archivo)/ })
      .first()
      .click();
    await page.getByRole('option').first().waitFor();
    await look();
    await page.getByRole('button', { name: /^(Close|Cerrar)$/ }).click();
    await field(page, say('Day')).click();
    await page.getByRole('dialog').getByRole('grid').waitFor();
    await look();

    // Leaves out entries that read alike in both languages. One with "Total" as both key and text
    // would otherwise count as foreign on a correct Spanish page.
    const translated = Object.entries({ ...spanish, ...app_spanish }).filter(([key, text]) => key !== text);
    // The two catalogues run in opposite directions: `english` has Spanish texts as keys, and
    // `spanish` has English ones. A Spanish page may therefore show no values of the first and no
    // translated keys of the second. Other languages, `pt_BR` included, must show no Spanish keys.
    const foreign =
      lang === 'es' ? [...Object.values(english), ...translated.map(([key]) => key)] : Object.keys(english);
    const own = lang === 'es' ? Object.keys(english) : Object.values(english);
    expect(foreign.filter(text => seen.has(text))).toEqual([]);
    // Guards against an empty success: a page without texts would have no foreign ones either.
    expect(own.filter(text => seen.has(text)).length).toBeGreaterThan(8);
  },
);

journey('a user without a menu can sign out, and a failed menu appears later', async ({ page, server }) => {
  await connect(page, server.url);
  await enter(page, 'nora@example.com');
  await page.getByText('Nothing here for you yet').waitFor();
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByLabel('E-mail').waitFor();

  // Added after the first user's sign-out and without a limit, so the menu keeps failing until the
  // fault is cleared.
  server.world.faults.add({ path: '/user/menu', status: 500 });
  await enter(page, ana.email);
  await page.getByText("The menu couldn't be loaded").waitFor();
  // The menu loads by itself.
  server.world.faults.clear();
  await the_bell(page).waitFor();
});

journey('the app works when the colours of the server are late or fail to load', async ({ page, server }) => {
  // Two faults share one path: this one holds back a single response, and the next, which has no
  // limit, drops requests.
  server.world.faults.add({ path: '/theme/host_theme', delay: 60_000, times: 1 });
  server.world.faults.add({ path: '/theme/host_theme', drop: true });
  await sign_in(page, server.url);
  // Opening the route is the proof. The journey passes if the app gets this far despite both
  // faults.
  await open_route(page, 'Today');
});

journey('edits stay when the colours of the server arrive late', async ({ page, server }) => {
  server.world.faults.add({ path: '/theme/host_theme', drop: true });
  await sign_in(page, server.url);
  await open_route(page, 'Every kind of field', 'Samples');
  await page.getByText('Specimen 1').first().click();
  const text = page.getByLabel('Text line', { exact: true });
  await text.fill('Half typed');

  const colour = () =>
    page
      .getByRole('button', { name: 'Save', exact: true })
      .evaluate(node => getComputedStyle(node).backgroundColor);
  // Must be read while the fault is active, as it is the colour without those of the server.
  const before = await colour();
  server.world.faults.clear();
  // Nothing reloads the page here, so the app has to ask for the colours again by itself.
  await expect.poll(colour).not.toBe(before);
  expect(await text.inputValue()).toBe('Half typed');
});
