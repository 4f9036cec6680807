/*
 * Drives the chat in browser pages against a development server: messages, mentions, files,
 * drafts, read marks, and plans by agents. What the signed-in user does goes through a page, while
 * `server.world` plays the colleagues, tells what the server has stored and injects faults. The
 * helpers at the top enter a room and send a text, and they need a page that is signed in already.
 * Page and server react with a delay, so the journeys wait for a visible text or poll before they
 * read a count or a value once.
 */
import type { Page } from 'playwright-core';
import { users } from '../devserver/data/users.ts';
import {
  button,
  choose_file,
  expect,
  field,
  journey,
  open_menu,
  open_sale,
  sign_in,
  the_bell,
} from './harness.ts';

/**
 * The pattern is tied to the start of the button's label only, so a label may go on after the
 * room's name. The name enters the pattern unescaped and must therefore hold no characters that
 * are special in a regular expression.
 */
async function open_room(page: Page, name: string) {
  await button(page, 'Chat').first().click();
  await page.getByRole('button', { name: new RegExp(`^${name}`) }).click();
}

/**
 * Returns after the press on "Send", which doesn't mean that the message has arrived: callers wait
 * for its text or poll the server. `fill` replaces what the field held, so a draft in it is lost.
 */
async function say(page: Page, text: string) {
  await field(page, 'Message').fill(text);
  await button(page, 'Send').click();
}

/**
 * The `!` only satisfies the type checker. An id that isn't in the data gives `undefined`, which
 * shows up later, where the user is needed.
 */
const user = (id: number) => users.find(each => each.id === id)!;
/**
 * These two act or look at the server without a page. Their ids, 1 and 4, return as bare numbers
 * in the mentions and notifications below, and have to agree with them.
 */
const [ana, ben] = [user(1), user(4)];

journey('two people exchange messages, a mention and a file', async ({ page, open, server }) => {
  // Within this journey `ben` is a page, and hides the user of the same name.
  const ben = await open();
  await Promise.all([sign_in(page, server.url), sign_in(ben, server.url, 'ben@example.com')]);
  await Promise.all([open_room(page, 'Warehouse desk'), open_room(ben, 'Warehouse desk')]);

  await field(page, 'Message').fill('Look at this, @be');
  await button(page, '👤 Ben Tanaka').click();
  await choose_file(page, button(page, 'Add file'), 'load.pdf', '%PDF');
  await button(page, 'Send').click();
  await ben.getByText('Look at this, @Ben Tanaka').waitFor();
  // The wait has to begin before the click. A download that started earlier would be missed, and
  // the journey would hang until its timeout.
  const download = ben.waitForEvent('download');
  await button(ben, 'load.pdf').click();
  expect((await download).suggestedFilename()).toBe('load.pdf');
  // A function, so that each call filters the present list again and the poll below can see it
  // grow from 1 to 2.
  const mentions = () =>
    server.world.notifications.filter(
      ({ user, title }) => user === 4 && title === 'Ana Weller mentioned you',
    );
  expect(mentions()).toHaveLength(1);
  // A keyboard can complete the name, so that nobody is chosen from the suggestions.
  await say(page, '@Ben Tanaka got it?');
  // `say` may return before the server has handled the message, hence the poll.
  await expect.poll(() => mentions().length).toBe(2);

  // Brackets and a full stop surround the address. The exact name of the link below proves that
  // neither became part of it, and that `?to=2` did.
  await say(page, 'The way there (https://example.com/map?to=2).');
  const map = 'https://example.com/map?to=2';
  // Listens to the whole context, because the link may open in a page other than this one.
  const opened = ben.context().waitForEvent('request', request => request.url() === map);
  await ben.getByRole('link', { name: map, exact: true }).click();
  await opened;

  // Messages that were written offline are sent by themselves, once and in order.
  await page.context().setOffline(true);
  await say(page, 'First');
  // Once this notice shows, the first message is known to wait, so the second one joins it while
  // the connection is still down.
  await page.getByText('Waiting for the connection…').waitFor();
  await say(page, 'Second');
  // The offline switch applies to the context of Ana's page. She must get this message after her
  // return, though it was sent while she was away.
  await say(ben, 'Meanwhile');
  await page.context().setOffline(false);
  await ben.getByText('Second', { exact: true }).waitFor();
  await page.getByText('Meanwhile', { exact: true }).waitFor();
  // The pattern matches whole texts. A message that was delivered twice would add a third entry
  // and fail the comparison.
  const texts = await ben.getByText(/^(First|Second)$/).allTextContents();
  expect(texts.toSorted()).toEqual(['First', 'Second']);
  await expect.poll(() => page.getByText('Waiting for the connection…').count()).toBe(0);
});

journey('a record shows that its chat has unread messages', async ({ page, server }) => {
  const { rooms } = server.world;
  await sign_in(page, server.url);
  await open_sale(page, 'S-0003');
  // The unread mark is part of the button's name, so finding the button proves the mark.
  await button(page, 'Chat, unread').click();
  const chat = page.getByRole('dialog', { name: 'Chat' });
  await chat.getByText('Who signs for this one?').waitFor();
  await button(page, 'Rename conversation: S-0003').waitFor();
  await say(page, 'I do');
  await chat.getByText('I do', { exact: true }).waitFor();
  await button(page, 'Back').click();
  // `count()` doesn't wait. The dialog has to be gone before the mark is looked for.
  await chat.waitFor({ state: 'detached' });
  expect(await button(page, 'Chat, unread').count()).toBe(0);

  // Takes the first conversation in Ben's inbox that belongs to a record. This finds the chat of
  // S-0003 as long as the data gives him no other such chat before it.
  const room = rooms.inbox(ben, false).find(each => each.record_link)!;
  rooms.send(ben, room.uuid, { content: 'Then sign, @Ana Weller', mentions: { users: [1] } });
  await the_bell(page).click();
  const notification = page.getByRole('button', { name: /Ben Tanaka mentioned you/ });
  await notification.waitFor();
  // The notification is on the screen before the connection goes, so the click itself happens
  // offline. What it opens has to recover by itself when the connection returns.
  await page.context().setOffline(true);
  await notification.click();
  await page.context().setOffline(false);
  // The form was already open, but without its chat.
  await chat.getByText('Then sign, @Ana Weller').waitFor();
  await page.context().setOffline(true);
  await say(page, 'Signed');
  await page.context().setOffline(false);
  // The server is asked and not the page, which could show the message before it was sent. The
  // list is read as Ben, and the author's name confirms that Ana sent it.
  await expect
    .poll(() => rooms.messages(ben, room.uuid).messages.at(-1))
    .toMatchObject({ content: 'Signed', author_name: 'Ana Weller' });
});

journey('the user creates, fills, renames, archives and deletes a room', async ({ page, server }) => {
  await sign_in(page, server.url);
  await button(page, 'Chat').first().click();
  await page.getByRole('tab', { name: 'Archived' }).click();
  await page.getByText('No archived conversations.').waitFor();
  // The typed name stays when the request fails.
  server.world.faults.add({ path: '/chat/rooms', method: 'POST', drop: 'before', times: 1 });
  await button(page, 'New room').click();
  await field(page, 'Room name').fill('Fair');
  await button(page, 'Create').click();
  await page.getByRole('alert', { name: /Can't reach the server/ }).waitFor();
  expect(await field(page, 'Room name').inputValue()).toBe('Fair');
  // The fault had `times: 1` and was used up by the first attempt, so this one gets through
  // without `clear()`.
  await button(page, 'Create').click();
  await page.getByText('No messages yet').waitFor();

  // The room's name alone invites nobody.
  await page.getByText('Nobody else is here yet').waitFor();
  await button(page, 'Add').click();
  await field(page, 'Search people to add…').fill('lui');
  await button(page, 'Add Luis Ortega').click();
  await button(page, 'Save').click();
  // Ana made the room and was not added by hand, yet she is listed as a member beside Luis.
  await page.getByLabel('Ana Weller, Luis Ortega').waitFor();
  expect(await page.getByText('Nobody else is here yet').count()).toBe(0);
  await button(page, 'Rename conversation: Fair').click();
  await field(page, 'Conversation name').fill('Spring fair');
  await button(page, 'Rename').click();
  await button(page, 'Inbox').click();
  // The room is archived first, and then deleted from the "Archived" tab.
  await button(page, 'Archive: Spring fair').click();
  await page.getByRole('tab', { name: 'Archived' }).click();
  await button(page, 'Delete: Spring fair').click();
  // The deletion takes two presses: one on the button that names the room, and this one to
  // confirm.
  await button(page, 'Delete').click();
  await page.getByText('No archived conversations.').waitFor();
});

journey('a room keeps its draft, and a button leads to the newest message', async ({ page, server }) => {
  const { rooms } = server.world;
  const { uuid } = rooms.open(ben, { anchor: 'standalone', name: 'Long talk', participant_ids: [1] });
  // The messages go straight to the server before the sign-in, so the room has its long history
  // when the page first opens it.
  for (let i = 1; i <= 500; i++) rooms.send(ben, uuid, { content: `Message ${i}` });
  await sign_in(page, server.url);
  await open_room(page, 'Long talk');
  await page.getByText('Message 500', { exact: true }).waitFor();
  await field(page, 'Message').fill('Half a thou');
  await button(page, 'Inbox').click();
  await page.getByRole('button', { name: /^Warehouse desk/ }).click();
  // A message of the other room must be there before the field is read. Otherwise the value could
  // still be that of the room just left.
  await page.getByText('It is loaded already.').waitFor();
  expect(await field(page, 'Message').inputValue()).toBe('');
  await button(page, 'Inbox').click();
  await button(page, 'Long talk').click();
  // The draft was neither sent nor saved by a press, and it comes back only in its own room.
  expect(await field(page, 'Message').inputValue()).toBe('Half a thou');

  // The wheel acts on what lies under the pointer, so the pointer has to be over the messages
  // first.
  await page.getByText('Message 498', { exact: true }).hover();
  await page.mouse.wheel(0, -2000);
  await button(page, 'Newest messages').waitFor();
  rooms.send(ben, uuid, { content: 'And one more' });
  // While the user is away from the end, a message that arrives adds "unread" to the name of this
  // button.
  await button(page, 'Newest messages, unread').click();
  await page.getByText('And one more').waitFor();
  await expect.poll(() => button(page, 'Newest messages').count()).toBe(0);
});

journey('a new message counts as read only after it was visible', async ({ page, server }) => {
  const { rooms, notifications } = server.world;
  const { uuid } = rooms.open(ben, { anchor: 'standalone', name: 'Long talk', participant_ids: [1] });
  for (let i = 1; i <= 40; i++) rooms.send(ben, uuid, { content: `Message ${i}` });
  // Asks the server for Ana's state, so it tells what was recorded there and not what the page
  // shows.
  const is_unread = () => rooms.inbox(ana, false).find(room => room.uuid === uuid)!.unread;
  const mentions = () =>
    notifications.filter(each => each.user === 1 && !each.is_read && /mention/.test(each.title));
  await sign_in(page, server.url);
  await open_room(page, 'Long talk');
  // The first 40 messages have to count as read before the list is scrolled. Otherwise the unread
  // state that is expected below could stem from them.
  await expect.poll(is_unread).toBe(false);

  const message = page.getByText('Message 39', { exact: true });
  const top = async () => (await message.boundingBox())!.y;
  const before = await top();
  await message.hover();
  await page.mouse.wheel(0, -150);
  // Scrolling up moves a message down the screen, so its `y` grows. From 400, a wheel of -150
  // leads to about 550, which passes the limit of 500.
  await expect.poll(top).toBeGreaterThan(before + 100);
  // The app learns the new place a moment later.
  await page.waitForTimeout(300);
  rooms.send(ben, uuid, { content: 'Come, @Ana Weller', mentions: { users: [1] } });
  await button(page, 'Newest messages, unread').waitFor();
  // There is no event to wait for when nothing should happen. The pause gives a read mark that was
  // set too early the time to reach the server.
  await page.waitForTimeout(1000);
  expect([is_unread(), mentions().length]).toEqual([true, 1]);
  await button(page, 'Newest messages, unread').click();
  // The press brings the message into view, which has to settle both at once: the room is read,
  // and so is the mention.
  await expect.poll(() => [is_unread(), mentions().length]).toEqual([false, 0]);
});

journey('a file that failed to upload can be sent at a second attempt', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_room(page, 'Warehouse desk');
  server.world.faults.add({ path: '*/attachments', drop: 'before', times: 1 });
  const pixel =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  await choose_file(page, button(page, 'Add file'), 'load.png', Buffer.from(pixel, 'base64'));
  await page.getByRole('alert', { name: /^load.png: Can't reach the server/ }).waitFor();
  // This press on "Send" sends nothing yet. With a failed file it leads to the question below, and
  // "Cancel" leaves the file in place for another attempt.
  await say(page, 'Look');
  await page.getByText('Send without the file?').waitFor();
  await button(page, 'Cancel').click();
  await button(page, 'Try again: load.png').click();
  // The alert must be gone before the next press on "Send", which could otherwise lead to the same
  // question again.
  await page.getByRole('alert', { name: /^load.png/ }).waitFor({ state: 'detached' });
  await button(page, 'Send').click();
  // Looks for a picture within the labelled element, so a mere link with the file's name would not
  // pass.
  await page.locator('[aria-label="load.png"] img').waitFor();

  // A photo can be sent without a text.
  await choose_file(page, button(page, 'Add file'), 'seal.png', Buffer.from(pixel, 'base64'));
  await button(page, 'Send').click();
  await page.locator('[aria-label="seal.png"] img').waitFor();
});

journey('while a plan waits in a room, only a text for the agent answers it', async ({ page, server }) => {
  const { rooms } = server.world;
  rooms.pace = 0;
  await sign_in(page, server.url);
  await open_room(page, 'Warehouse desk');
  const { uuid } = rooms.inbox(ben, false).find(({ name }) => name === 'Warehouse desk')!;
  // Reads the newest message from the server at each call, whoever wrote it.
  const last = () => rooms.messages(ben, uuid).messages.at(-1)!.content;
  rooms.send(ben, uuid, { content: 'a plan, please', mentions: { agents: [1] } });
  await button(page, 'Approve').waitFor();
  // Without a mention of the agent this is ordinary talk, and the plan goes on waiting.
  await say(page, 'The truck comes at three');
  await expect.poll(last).toBe('The truck comes at three');

  // The name is typed in lower case, with a comma right after it and without a choice from the
  // suggestions. It must still tick the box.
  await field(page, 'Message').fill('@operations, take the van');
  expect(await page.getByRole('checkbox', { name: 'Reply to the plan' }).isChecked()).toBe(true);
  await button(page, 'Send').click();
  await page.getByText('Changes requested').waitFor();
  // The newest message is now the notice about Ana's answer and not the text that she typed.
  expect(last()).toBe('Ana Weller wants changes.');
});

journey(
  'a question to an agent that was begun before a plan arrived is no answer to the plan',
  async ({ page, server }) => {
    const { rooms } = server.world;
    rooms.pace = 0;
    await sign_in(page, server.url);
    await open_room(page, 'Warehouse desk');
    // The order matters: the question is typed before the plan exists, and sent after it has
    // arrived. Typed later, it would be the case of the journey above, where the box ticks itself.
    await field(page, 'Message').fill('@Operations what is missing?');
    const { uuid } = rooms.inbox(ben, false).find(({ name }) => name === 'Warehouse desk')!;
    rooms.send(ben, uuid, { content: 'a plan, please', mentions: { agents: [1] } });
    await button(page, 'Approve').waitFor();
    await button(page, 'Send').click();
    await page.getByText('nothing is missing').waitFor();
    // The plan can still be approved after the agent's reply, so the question wasn't taken for a
    // request for changes.
    await button(page, 'Approve').waitFor();
  },
);

journey('with the keyboard open, the messages keep half of the space', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_sale(page, 'S-0003');
  await button(page, 'Chat, unread').click();
  await page.getByRole('dialog', { name: 'Chat' }).getByText('Who signs for this one?').waitFor();
  await page.getByText('About: S-0003').waitFor();
  // The lower height stands for the space that an open keyboard leaves.
  await page.setViewportSize({ width: 360, height: 420 });
  // Twelve lines make the field want to grow at the expense of the messages.
  await field(page, 'Message').fill('a long text\n'.repeat(12));
  await page.getByText('About: S-0003').waitFor({ state: 'detached' });
  const { height } = (await page.getByLabel('Messages').boundingBox())!;
  // With these numbers the messages must be higher than (420 - 56) / 2 = 182 pixels.
  expect(height).toBeGreaterThan((420 - 56) / 2);
});

journey(
  'a new chat about a record appears to colleagues with its first message',
  async ({ page, server }) => {
    const { rooms } = server.world;
    // Counts the chats about records that the server lists for Ana, so a chat that exists only on
    // the page doesn't count.
    const chats = () => rooms.inbox(ana, false).filter(each => each.record_link);
    await sign_in(page, server.url);
    await open_sale(page, 'S-0003');
    await button(page, 'Chat, unread').click();
    const chat = page.getByRole('dialog', { name: 'Chat' });
    await chat.getByText('Who signs for this one?').waitFor();
    await button(page, 'New chat').click();
    await chat.getByText('No messages yet').waitFor();
    // The new chat is open on the page, but the server still knows just the old one.
    expect(chats()).toHaveLength(1);

    // A draft stays with the new chat, also if the user looks at the other one.
    await field(page, 'Message').fill('About the');
    await chat.getByRole('tab', { name: 'S-0003', exact: true }).click();
    await chat.getByText('Who signs for this one?').waitFor();
    expect(await field(page, 'Message').inputValue()).toBe('');
    // A second press returns to the chat that was begun, with its draft, and doesn't start
    // another.
    await button(page, 'New chat').click();
    expect(await field(page, 'Message').inputValue()).toBe('About the');
    await say(page, 'About the invoice');
    await expect.poll(() => chats().length).toBe(2);
    await chat.getByText('About the invoice').waitFor();
    // One tab for the old chat and one for the new: the second press on "New chat" left nothing
    // behind.
    expect(await chat.getByRole('tab').count()).toBe(2);
  },
);

journey('unsent messages survive a restart, and signing out asks about them', async ({ page, server }) => {
  await sign_in(page, server.url);
  await open_room(page, 'Warehouse desk');
  await page.getByText('It is loaded already.').waitFor();
  // Without `times` the fault lasts until `clear()`, so the message stays unsent across the reload
  // too.
  server.world.faults.add({ path: '*/messages', method: 'POST', drop: 'before' });
  await say(page, 'On its way');
  await page.getByText('Waiting for the connection…').waitFor();
  await choose_file(page, button(page, 'Add file'), 'load.pdf', '%PDF');
  await field(page, 'Message').fill('Half a thou');

  // The reload discards the page's memory. The waiting message, the draft and its file must come
  // back from what the app has stored.
  await page.reload();
  await the_bell(page).waitFor();
  await open_menu(page);
  await button(page, 'Sign out').click();
  const question = page.getByRole('dialog').filter({ hasText: 'Some of your messages have not been sent.' });
  // After "Cancel" the user is still signed in, which the delivery below depends on.
  await question.getByRole('button', { name: 'Cancel' }).click();

  server.world.faults.clear();
  const ben = { id: 4, name: 'Ben Tanaka' } as Parameters<typeof server.world.rooms.inbox>[0];
  const desk = server.world.rooms.inbox(ben, false).find(({ name }) => name === 'Warehouse desk')!;
  // The message is sent although the room isn't open.
  await expect
    .poll(() => server.world.rooms.messages(ben, desk.uuid).messages.at(-1))
    .toMatchObject({ content: 'On its way' });
  await page.keyboard.press('Escape');
  await open_room(page, 'Warehouse desk');
  expect(await field(page, 'Message').inputValue()).toBe('Half a thou');
  await page.getByText('load.pdf').waitFor();
  await button(page, 'Send').click();
  await expect.poll(() => page.getByText('Half a thou', { exact: true }).count()).toBe(1);
});

journey('the lists of conversations appear on a slow connection, too', async ({ page, server }) => {
  // The reload comes after the installation, so that the app sets its timers on the controlled
  // clock from the start.
  await page.clock.install();
  await page.reload();
  await sign_in(page, server.url);
  for (const [list, path, row] of [
    ['Chat', '/chat/inbox', 'Warehouse desk'],
    ['Agent sessions', '/ai/sessions', 'No sessions.'],
  ] as const) {
    // The fault has no `times`, so the responses to later polls are late as well.
    server.world.faults.add({ path, delay: 1000 });
    await button(page, list).first().click();
    const is_there = async () => {
      // The app polls every 15 seconds. A poll must not discard the slow first response.
      await page.clock.fastForward(15_000);
      return page.getByText(row).filter({ visible: true }).count();
    };
    // Each try moves the page's clock by 15 seconds, but real time by about 500 ms. So the app's
    // polls fall due while the first response, delayed by 1000, is still on its way.
    await expect.poll(is_there, { interval: 500 }).toBeGreaterThan(0);
  }
});
