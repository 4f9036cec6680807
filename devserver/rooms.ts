/*
 * Keeps chat rooms and their messages in memory and plays the agents that answer in them. Requests
 * that name a room reach it through one lookup, which first adds the agent answers that have come
 * due and then checks access. New messages are numbered and stamped in one place, and these stamps
 * are later compared as text to find what is unread, changed or latest. Mentioning an agent merely
 * queues its answer, which becomes a message when a later call runs advance. What clients get is
 * built for the reader, so one message can look different to two users.
 */
import { randomUUID } from 'node:crypto';
import { file_entries, propose_plan } from './agents/entries.ts';
import { agents } from './data/agents.ts';
import { type User, users } from './data/users.ts';
import { not_found, type Values } from './http.ts';
import { translated, views } from './views/index.ts';
import type { World } from './world.ts';

/**
 * Fields that depend on the sort of message, such as plan_id, status or agent_session_uuid, come
 * in through Values.
 */
interface Message extends Values {
  id: string;
  /**
   * Counted across all rooms, not per room. A decision names its question by this number.
   */
  db_id: number;
  /** Id of the user who wrote the message. Messages of agents have none. */
  author?: number;
  /**
   * Set once when the message is added. A later change moves cursor_ts but not this, so the
   * message doesn't become unread again.
   */
  timestamp: string;
  /** When the message last changed. Polls ask for everything that changed after a given time. */
  cursor_ts: string;
}

interface Room {
  uuid: string;
  name: string | null;
  kind: string;
  view_id?: number;
  record_id?: number;
  creator_id: number;
  participants: Set<number>;
  /**
   * Users who archived the room. It leaves the inbox of these users, not that of the others.
   */
  archived: Set<number>;
  /** When each user last read the room, by user id. */
  read: Map<number, string>;
  messages: Message[];
  /**
   * Stands in for the time of the last message when a room without messages is sorted.
   */
  created: string;
}

interface Sent {
  content: string;
  client_msg_id?: string;
  mentions?: { users?: number[]; agents?: number[] } | null;
  attachment_ids?: number[];
}

/**
 * An id without a user still gives an entry, with the name "?", so a room with an unknown
 * participant can be listed.
 */
const person = (id: number) => {
  const user = users.find(each => each.id === id);
  return { id, name: user?.name ?? '?', email: user?.email };
};

/** Chat rooms. An agent that is mentioned answers, and proposes a plan if the message contains "plan". */
export class Rooms {
  /** Milliseconds until an agent answers. */
  pace = 1500;
  private readonly rooms = new Map<string, Room>();
  private last_db_id = 0;
  /**
   * Answers that wait for their time, with due in milliseconds like Date.now(). Nothing here runs
   * by itself: advance has to be called.
   */
  private pending: { due: number; act(): void }[] = [];

  constructor(private readonly world: World) {
    const desk = this.create(users[3]!, {
      anchor: 'standalone',
      name: 'Warehouse desk',
      participant_ids: [1, 2],
    });
    this.add(desk, { author: 4, content: 'The truck for the harbour leaves at two today.' });
    this.add(desk, { author: 2, content: 'Gracias. S-0003 has to be on it.' });
    this.add(desk, { author: 4, content: 'It is loaded already.' });
    // The sample room needs a view with this key. Without one, reading its id below throws and no
    // Rooms object is made.
    const sale = [...views.values()].find(view => view.key === 'sale.form')!;
    const about = this.create(users[3]!, { anchor: 'record', view_id: sale.id, record_id: 3, name: null });
    about.participants.add(1);
    this.add(about, { author: 4, content: 'Who signs for this one?' });
  }

  /**
   * Without a user, access isn't checked. A room that the user may not see gives the same error as
   * one that doesn't exist.
   */
  private room(uuid: unknown, user?: User): Room {
    this.advance();
    const room = this.rooms.get(String(uuid));
    if (!room || (user && !this.may_see(room, user))) throw not_found('No such room');
    return room;
  }
  kind_of(uuid: unknown): string {
    return this.room(uuid).kind;
  }
  /** Rooms about a view or a record are open to everybody, all others only to their participants. */
  private may_see(room: Room, user: User) {
    return room.kind !== 'standalone' || room.participants.has(user.id);
  }

  /** Whether a room belongs to a view. A room about a record belongs to all views of the record's model. */
  private is_of_view({ kind, view_id }: Room, other: unknown) {
    // Record rooms compare models, so a room opened from a form is also found from a list of the
    // same model. Other rooms need the very same view id.
    const model = (id: unknown) => views.get(Number(id))?.model;
    return kind === 'record' ? model(view_id) === model(other) : view_id === Number(other);
  }

  private add(room: Room, values: Values): Message {
    const timestamp = this.world.stamp();
    // The order of the fields matters. Values may replace the id and content_type above them, but
    // not the number and stamps below. The id is built before the counter goes up, so the first
    // message gets "msg_1" and db_id 1.
    const message: Message = {
      id: `msg_${this.last_db_id + 1}`,
      content_type: 'text',
      ...values,
      db_id: ++this.last_db_id,
      timestamp,
      cursor_ts: timestamp,
    };
    room.messages.push(message);
    return message;
  }

  private is_unread(room: Room, user: User) {
    // The empty text sorts before any other, so in a room the user has never read, each message by
    // somebody else is unread. Messages of agents have no author and therefore count too.
    const read = room.read.get(user.id) ?? '';
    return room.messages.some(message => message.author !== user.id && message.timestamp > read);
  }

  /** A message as clients read it. Its role is "user" only for the person who wrote it. */
  private shown({ author, ...message }: Message, reader: User): Values {
    // The author's id is taken out and replaced by a name. For reader 1, a message by user 4 has
    // the kind "human" but the role "assistant".
    return {
      ...message,
      kind: author ? 'human' : 'agent',
      role: author === reader.id ? 'user' : 'assistant',
      author_name: author ? person(author).name : message.author_name,
    };
  }

  private listed(room: Room, reader: User): Values {
    const { uuid, name, kind, creator_id, record_id, participants } = room;
    // The link is added if the room has a record and its view is known. Otherwise the spread below
    // adds nothing and the key is missing from the result.
    const view = views.get(room.view_id ?? 0);
    return {
      uuid,
      name,
      kind,
      creator_id,
      unread: this.is_unread(room, reader),
      participants: [...participants].map(person),
      ...(record_id &&
        view && {
          record_link: {
            // Clients find a route by its name in the user's language.
            route: translated({ title: view.definition.name }, reader.lang).title,
            record_id,
            record_name: this.world.db.rec_name(view.model, this.world.db.get(view.model, record_id)),
          },
        }),
    };
  }

  private sorted(rooms: Room[]) {
    const last = (room: Room) => room.messages.at(-1)?.timestamp ?? room.created;
    // Puts the latest activity first. This sorts the given array in place, which is fine because
    // both callers pass one freshly made by filter.
    return rooms.sort((a, b) => (last(a) < last(b) ? 1 : -1));
  }

  of_anchor(user: User, { anchor, view_id, record_ids }: Values): Values[] {
    this.advance();
    // Accepts a single id or a list, as numbers or text: 3 and ["3"] both become [3].
    const records = [record_ids].flat().map(Number);
    const found = [...this.rooms.values()].filter(
      room =>
        room.kind === anchor &&
        this.may_see(room, user) &&
        (anchor === 'standalone' || this.is_of_view(room, view_id)) &&
        (anchor !== 'record' || records.includes(room.record_id!)),
    );
    return this.sorted(found).map(room => this.listed(room, user));
  }
  inbox(user: User, archived: boolean): Values[] {
    this.advance();
    // This asks for participants rather than for who may see the room. An open room about a record
    // appears here once the user has been added, written in it or been mentioned.
    const own = [...this.rooms.values()].filter(
      room => room.participants.has(user.id) && room.archived.has(user.id) === archived,
    );
    return this.sorted(own).map(room => this.listed(room, user));
  }
  /** Those of the given records that have a room with unread messages. */
  unread(user: User, view_id: unknown, record_ids: number[]): number[] {
    this.advance();
    const rooms = [...this.rooms.values()].filter(
      room => room.kind === 'record' && this.is_of_view(room, view_id) && this.is_unread(room, user),
    );
    // The result keeps the order of the request, and several unread rooms about one record still
    // give its id once.
    return record_ids.map(Number).filter(id => rooms.some(room => room.record_id === id));
  }

  private create(user: User, values: Values): Room {
    // A view_id or record_id that is missing or 0 leaves its key out. The creator is always a
    // participant, and the set drops the id if participant_ids repeats it.
    const room: Room = {
      uuid: randomUUID(),
      name: values.name ?? null,
      kind: values.anchor ?? 'record',
      ...(values.view_id && { view_id: Number(values.view_id) }),
      ...(values.record_id && { record_id: Number(values.record_id) }),
      creator_id: user.id,
      participants: new Set([user.id, ...((values.participant_ids as number[]) ?? []).map(Number)]),
      archived: new Set(),
      read: new Map(),
      messages: [],
      created: this.world.stamp(),
    };
    this.rooms.set(room.uuid, room);
    return room;
  }
  open(user: User, values: Values): Values {
    return this.listed(this.create(user, values), user);
  }
  rename(user: User, uuid: unknown, name: string): Values {
    const room = this.room(uuid, user);
    room.name = name;
    return this.listed(room, user);
  }
  remove(user: User, uuid: unknown) {
    // This removes the room for everybody, while archiving is per user. An answer still pending
    // keeps its hold on the room object and is added there, but no request can reach it any more.
    this.rooms.delete(this.room(uuid, user).uuid);
  }
  archive(user: User, uuid: unknown, archived: boolean) {
    const room = this.room(uuid, user);
    if (archived) room.archived.add(user.id);
    else room.archived.delete(user.id);
  }
  mark_read(user: User, uuid: unknown) {
    // The lookup runs before the stamp is taken, so answers that come due with this very request
    // are already in the room when it is marked.
    this.room(uuid, user).read.set(user.id, this.world.stamp());
  }
  change_participants(user: User, uuid: unknown, add: number[], remove: number[]): Values {
    const room = this.room(uuid, user);
    for (const id of add) room.participants.add(Number(id));
    // Removal comes second, so an id in both lists ends up outside the room.
    for (const id of remove) room.participants.delete(Number(id));
    return this.listed(room, user);
  }

  messages(user: User, uuid: unknown, since?: string): Values {
    const room = this.room(uuid, user);
    // Compares cursor_ts, not timestamp, so a poll also gets old messages whose status has
    // changed. Without since, the whole room is returned.
    const found = room.messages.filter(message => !since || message.cursor_ts > since);
    // Built from the whole room and not from the messages found, so a poll without news still
    // reports the plans. If several messages share a plan_id, the last one counts.
    const plans = new Map(room.messages.filter(each => each.plan_id).map(each => [each.plan_id, each]));
    const plan_refs = [...plans.values()].map(({ plan_id, plan_summary, status }) => ({
      plan_id,
      plan_view_key: 'agent_plan',
      number: plan_summary.number,
      name: plan_summary.title,
      status: status === 'done' ? 'approved' : 'proposed',
    }));
    return {
      messages: found.map(message => this.shown(message, user)),
      plan_ref: plan_refs.at(-1) ?? null,
      plan_refs,
      server_time: this.world.stamp(),
    };
  }

  /** Stores a message. A client that lost the response sends it again, and it isn't stored twice. */
  send(user: User, uuid: unknown, sent: Sent): Values {
    const room = this.room(uuid, user);
    // Must come before anything is stored. A repeated message returns here, so its files aren't
    // added, nobody is notified and no agent answers a second time.
    const known = room.messages.find(message => message.id === sent.client_msg_id);
    if (known) return this.shown(known, user);
    // The client's id becomes the message's id, which is what the check above finds on a repeat.
    // An empty id is replaced like a missing one.
    const id = sent.client_msg_id || randomUUID();
    const message = this.add(room, { id, author: user.id, content: String(sent.content) });
    for (const file of file_entries(this.world, id, sent.attachment_ids))
      this.add(room, { ...file, author: user.id });
    room.participants.add(user.id);
    // A new message brings the room back into the inbox of everyone who had archived it.
    room.archived.clear();
    // Writing counts as having read what came before.
    room.read.set(user.id, message.timestamp);
    for (const mentioned of sent.mentions?.users ?? [])
      this.notify(room, user, Number(mentioned), sent.content);
    for (const mentioned of sent.mentions?.agents ?? [])
      this.let_answer(room, Number(mentioned), sent.content);
    return this.shown(message, user);
  }

  private notify(room: Room, author: User, reader: number, text: string) {
    // Comes with the notification because a standalone room can be opened only by its
    // participants.
    room.participants.add(reader);
    const view = views.get(room.view_id ?? 0);
    this.world.notify(reader, {
      title: `${author.name} mentioned you`,
      body: text,
      reference: `chat:${room.kind}:${room.uuid}`,
      metadata: {
        chat_session_uuid: room.uuid,
        ...(view && { route: view.definition.name, record_id: room.record_id }),
      },
    });
  }

  private let_answer(room: Room, agent_id: number, text: string) {
    const agent = agents.find(each => each.id === agent_id);
    // A mention of an unknown agent is ignored, and the message itself stays stored.
    if (!agent) return;
    // One session id per answer. A decision about the answer must send it back.
    const own = { author_name: agent.name, agent_session_uuid: randomUUID() };
    this.pending.push({
      due: Date.now() + this.pace,
      // The words are tested in order and the first hit wins: "Ask for a plan" gets the question,
      // not a plan. Whole words are needed, so "planning" doesn't count as "plan". The message is
      // stamped when this runs, not when the agent was mentioned.
      act: () => {
        if (/\bask\b/i.test(text))
          return void this.add(room, {
            ...own,
            content_type: 'hitl_question',
            content: 'Which warehouse do you mean?',
            options: [{ id: 'harbour', label: 'Harbour' }],
            status: 'pending',
          });
        if (/\blink\b/i.test(text))
          return void this.add(room, {
            ...own,
            content_type: 'view_link',
            target_view_id: room.view_id,
            record_id: 2,
            summary: 'Look at S-0002 first',
          });
        if (!/\bplan\b/i.test(text))
          return void this.add(room, {
            ...own,
            content_type: 'md',
            content: 'I have looked at it: **nothing is missing**. Ask for a *plan* if you want me to go on.',
          });
        this.add(room, { ...own, ...propose_plan(this.world), status: 'pending' });
      },
    });
  }

  decide(user: User, uuid: unknown, values: Values) {
    const room = this.room(uuid, user);
    const asked = room.messages.find(message => message.db_id === Number(values.message_db_id));
    if (!asked || asked.agent_session_uuid !== values.agent_session_uuid) throw not_found('No such question');
    const status = { approve: 'done', build: 'done', reject: 'rejected', request_changes: 'revised' }[
      String(values.action)
    ];
    // An approved plan is final, while a rejected or revised one can still be decided again. An
    // unknown action changes nothing and raises no error.
    if (asked.status === 'done' || !status) return;
    // The new cursor_ts makes polls deliver the message again with its changed status.
    Object.assign(asked, { status, cursor_ts: this.world.stamp() });
    const text = { done: 'approved the plan', rejected: 'rejected the plan', revised: 'wants changes' }[
      status
    ];
    // Has no author, so clients see it as a message of the agent, although the text names the
    // user: "Ana approved the plan."
    this.add(room, { content: `${user.name} ${text}.`, author_name: asked.author_name });
  }

  /** Adds the answers of agents that are due by now. Requests call this first, so no timer is needed. */
  advance(now = Date.now()) {
    const due = this.pending.filter(each => each.due <= now);
    // The due answers leave the queue before they run, so none can be added twice. With a pace of
    // 1500, the first call at least 1.5 seconds after the mention adds the answer.
    this.pending = this.pending.filter(each => each.due > now);
    for (const each of due) each.act();
  }
}
