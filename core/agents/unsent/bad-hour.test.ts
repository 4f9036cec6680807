/*
 * Drives two people through 250 random steps on a failing network, then checks that the server and
 * both views hold the same messages. A seeded generator picks each step: a room message, a prompt,
 * a stop, a network trouble, leaving and reopening the room, an app restart or a pause. Both
 * phones keep their unsent texts on one shared device, and a restart has to pick them up from
 * there. Once the troubles end, room messages must arrive without help, while failed prompts wait
 * until the test sends them again.
 */
import { afterAll, expect, test, vi } from 'vitest';
import type { Fault } from '../../../devserver/faults';
import { server, until, with_server } from '../../screens/testing';
import { SESSION_STORAGE_KEY } from '../../session/storage';
import { MemoryStore, signed_in } from '../../session/testing';
import { real_clock } from '../clock';
import { ChatRoomManager } from '../rooms/manager';
import { StandaloneAgentManager } from '../standalone-manager';
import { fast_clock, texts } from '../testing';
import { unsent_of } from './store';

with_server();
// Messages that go out at the start of the app belong to no view whose clock the test could set.
const { setTimer } = real_clock;
real_clock.setTimer = fast_clock.setTimer;
afterAll(() => {
  real_clock.setTimer = setTimer;
});

/** Gives random numbers from 0 to 1, which are the same for the same seed. */
function dice(seed: number) {
  let state = seed;
  return () => {
    // `Math.imul` keeps the low 32 bits of the product, and `>>> 0` makes the sum unsigned, so the
    // result stays below 1 and `one_of` can't index past its list. Seed 1 gives the state
    // 1015568748 and the number 0.236.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

/** The storage of both phones, new for each test. */
let device: MemoryStore;

/** A person's phone. Its app may be ended at any moment. */
class Phone {
  room!: ChatRoomManager;
  agent!: StandaloneAgentManager;
  /**
   * Null until the first prompt has created a session; later starts reopen that session.
   */
  session: string | null = null;

  constructor(
    readonly email: string,
    readonly uuid: string,
  ) {}

  async start() {
    // Both phones share one login entry for this server. It is removed so that this person's
    // sign-in doesn't meet the other's.
    device.entries.delete(`${SESSION_STORAGE_KEY}::${server.url}`);
    const connection = await signed_in(server.url, this.email, device);
    await unsent_of(connection).loaded;
    this.room = new ChatRoomManager({ connection }, { anchor: { kind: 'standalone' } });
    this.room.switch_session(this.uuid);
    const agent = { id: 1, name: 'Operations' };
    this.agent = new StandaloneAgentManager(agent, connection, { session_uuid: this.session });
    await this.agent.start_session();
  }
  end() {
    const { connection } = this.room;
    connection.token = 'ended';
    // Code of the ended app may still be running. Its writes must not replace what the next start
    // reads or stores.
    connection.storage.setItem = connection.storage.removeItem = async () => true;
    connection.initialize = async () => undefined;
    this.room.dispose();
    this.agent.dispose();
  }
}

test.each([1, 2, 3])(
  'after an hour on a bad network, both people have each message once, in the same order (%i)',
  async seed => {
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    device = new MemoryStore();
    const random = dice(seed);
    const one_of = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
    const { rooms, faults } = server.world;
    server.world.agents.pace = 10;
    const ana = { id: 1, name: 'Ana Weller' } as Parameters<typeof rooms.open>[0];
    const { uuid } = rooms.open(ana, { anchor: 'standalone', name: 'Two of us', participant_ids: [4] });
    const phones = [new Phone('ana@example.com', uuid), new Phone('ben@example.com', uuid)] as const;
    for (const phone of phones) {
      await phone.start();
      await phone.agent.submit('now');
      phone.session = phone.agent.session_uuid;
    }

    // With "before" the server never gets the request. With "after" it has handled it and only the
    // answer is lost, so sending again must not store a second copy. The last one looks like
    // success by its status but carries a web page.
    const troubles: Partial<Fault>[] = [
      { drop: 'before' },
      { drop: 'after' },
      { delay: 60 },
      { delay: 60, drop: 'after' },
      { status: 503 },
      { status: 200, html: '<p>Sign in to this network</p>' },
    ];
    const said: string[][] = [[], []];
    const asked: string[][] = [[], []];
    for (let step = 0; step < 250; step++) {
      const place = random() < 0.5 ? 0 : 1;
      const phone = phones[place];
      const chance = random();
      // One number selects the branch. With 0.42 a prompt goes out if the agent is idle; while it
      // is loading, the same 0.42 falls through and stops the run.
      if (chance < 0.4) {
        // "1.3" is the fourth message of the second person: each text is unique and shows its
        // author and position.
        const text = `${place}.${said[place]!.length}`;
        said[place]!.push(text);
        void phone.room.send(text);
      } else if (chance < 0.45 && !phone.agent.loading) {
        const text = `now ${asked[place]!.length}`;
        asked[place]!.push(text);
        void phone.agent.submit(text);
      } else if (chance < 0.5) void phone.agent.cancel_current_run();
      else if (chance < 0.75)
        faults.add({
          ...one_of(troubles),
          path: one_of(['/chat/*', '/ai/*']),
          times: 1 + Math.floor(random() * 4),
        });
      else if (chance < 0.8) {
        phone.room.switch_session(null);
        phone.room.switch_session(uuid);
      } else if (chance < 0.84) {
        // The last press needs a moment to be stored on the device.
        await new Promise(resolve => setTimeout(resolve, 5));
        phone.end();
        // Starting waits for answers from the server, so troubles left from earlier steps are
        // removed first.
        faults.clear();
        await phone.start();
      } else await new Promise(resolve => setTimeout(resolve, random() * 30));
    }
    faults.clear();

    const stored = () =>
      rooms.messages(ana, uuid).messages.map((message: { content: string }) => message.content);
    // `>=` lets a duplicate through to the comparison below, which then shows it instead of a
    // timeout.
    await until(() => stored().length >= said.flat().length, 'all messages to arrive');
    expect(stored().toSorted()).toEqual(said.flat().toSorted());
    // How the two people's messages interleave is open, but each person's own must be in the order
    // of writing.
    for (const [place, own] of said.entries())
      expect(stored().filter((text: string) => text.startsWith(`${place}.`))).toEqual(own);
    for (const { room } of phones) {
      await until(
        () => texts(room).length === stored().length && !room.loading_session,
        'a phone to show them',
      );
      await until(() => !room.entries.some(({ delivery }) => delivery), 'a phone to know that they arrived');
      expect(texts(room)).toEqual(stored());
      await until(
        () => !rooms.inbox(ana, false).some(each => each.uuid === uuid && each.unread),
        'all to be read',
      );
    }

    // Prompts that did not reach the agent are still there to be sent again.
    for (const [place, phone] of phones.entries()) {
      phone.agent.dispose();
      // A new manager reads the session afresh, so prompts marked with `delivery` come from the
      // store and not from the old view.
      phone.agent = new StandaloneAgentManager(phone.agent.agent!, phone.room.connection, {
        session_uuid: phone.session,
      });
      await phone.agent.start_session();
      for (const entry of phone.agent.entries.filter(({ delivery }) => delivery)) {
        await phone.agent.resend_entry(entry);
        await until(() => !phone.agent.loading, 'the run to end');
      }
      const prompts = phone.agent.entries.filter(({ role }) => role === 'user').map(({ content }) => content);
      // A prompt whose answer was lost may have reached the server already. Comparing the whole
      // list shows a second copy as well as a missing prompt.
      expect(prompts.toSorted()).toEqual(['now', ...asked[place]!].toSorted());
      expect(unsent_of(phone.room.connection).is_empty).toBe(true);
      phone.room.dispose();
      phone.agent.dispose();
    }
  },
);
