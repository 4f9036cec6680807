/*
 * Checks conversations on the phone: with an agent, with another person and with files. The phone
 * plays one side, while the test lets Ben write directly through the server's `rooms`, without a
 * second phone.
 */
import { users } from '../devserver/data/users.ts';
import { expect, journey, sign_in } from './harness.ts';

journey('the user asks an agent, and answers its question', async given => {
  const { phone, server } = given;
  server.world.agents.pace = 50;
  await sign_in(given);
  await phone.press('Agent sessions');
  await phone.press('New session');
  await phone.press('Operations');
  await phone.type('Message', 'Ask me plainly');
  await phone.press('Send');
  await phone.see('For which day?');
  await phone.type('Message', 'Friday');
  await phone.press('Send');
  await phone.see('Friday it is.');
});

journey('two people write to each other in a room', async given => {
  const { phone, server } = given;
  const { rooms } = server.world;
  await sign_in(given);
  await phone.press('Chat');
  await phone.press(/^Warehouse desk/);
  await phone.type('Message', 'Is the truck there?');
  await phone.press('Send');
  const ben = users.find(({ id }) => id === 4)!;
  const room = rooms.inbox(ben, false).find(({ name }) => name === 'Warehouse desk')!;
  // Sent while the room is open on the phone, so the message must appear without any action of the
  // user.
  rooms.send(ben, room.uuid, { content: 'Since eight' });
  await phone.see('Since eight');
  await phone.see('Is the truck there?');
});

journey('a file in a room opens in another app, whatever its name', async given => {
  const { phone, server } = given;
  const { db, rooms } = server.world;
  // Brackets, blanks, "%", "#" and "ü" have a meaning of their own or need encoding in an address,
  // so a name put into it unchanged would go wrong.
  const names = ['scan[1].pdf', '50% & more {ü} #2.pdf'];
  const files = names.map(filename =>
    db.insert('attachment', { filename, type: 'application/pdf', data: btoa('%PDF') }),
  );
  const ben = users.find(({ id }) => id === 4)!;
  const room = rooms.inbox(ben, false).find(({ name }) => name === 'Warehouse desk')!;
  rooms.send(ben, room.uuid, { content: 'For you', attachment_ids: files.map(({ id }) => id) });
  await sign_in(given);
  await phone.press('Chat');
  await phone.press(/^Warehouse desk/);
  for (const [place, name] of names.entries()) {
    await phone.press(name);
    if (phone.system === 'ios') await phone.choose('share');
    // `place` counts from 0: the first file needs one entry in `opened`, the second needs two, so
    // an earlier file cannot pass for the current one.
    await phone.until(() => phone.opened.length > place, 'opened file');
    const file = phone.opened.at(-1)!.replace('content:', 'file:');
    // Decoding turns "50%25" back into "50%". A bare "%" before a blank would make it throw.
    expect(decodeURIComponent(file).endsWith(`/${name}`)).toBe(true);
    expect(phone.read_file(file).toString()).toBe('%PDF');
  }
});
