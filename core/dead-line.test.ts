/*
 * Runs each action in `acts` once undisturbed, then again for each request it made and each way in
 * `deaths` to lose the response. `run` signs in anew, prepares the place, presses, waits until the
 * action has succeeded or the user is told, and then tries again on a working line. What goes
 * wrong is collected as text, so one test reports all its faults together. The actions and helpers
 * share `connection`, `screen`, `got` and `tries`, which `run` sets for each try, so tries must
 * not overlap.
 */
import { when } from 'mobx';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../devserver/server';
import { StandaloneAgentManager } from './agents/standalone-manager';
import { type Death, deaths, Line } from './testing';
import './index';
import type { Many2OneField } from './fields/many2one';
import type { One2ManyField } from './fields/one2many/one2many';
import { NotificationStore } from './notifications/notification-store';
import { unsent_files } from './offline/unsent-files';
import type { Record } from './records/record/record';
import type { Screen } from './screens/screen/screen';
import { reorder_record } from './screens/screen/search';
import type { ViewDefinition } from './screens/types';
import type { Connection } from './session/connection/connection';
import { add_screen } from './session/open-screens/add-screen';
import { ScreenGroup } from './session/open-screens/screen-group';
import { Login } from './session/sign-in/login';
import { MemoryStore, NodeFileReader, new_connection, phone_connection, signed_in } from './session/testing';
import type { UserContext } from './session/user-context';

/**
 * Performs common actions of users, such as saving or printing. For each request of an action, one run gets no
 * response, and one gets half a response. The action must end, the user must be told, trying again must work, and
 * nothing may stay busy.
 */

type Json = any;

/**
 * `begin` runs before any response is lost. `done` and `told` are asked again and again while
 * waiting, so they must only look and not change anything.
 */
interface Act {
  /** Prepares the place where the action starts. */
  begin?(): unknown;
  /**
   * Unless there is `again`, this is pressed a second time after a failure, so it has to cope with
   * what the first press left behind, such as an open form.
   */
  press(): unknown;
  /** Whether the action has succeeded. */
  done(): unknown;
  /** Whether the screen shows the failure, if there is no message. */
  told?(): unknown;
  /** What the user presses to try again, if it is not the same button. */
  again?(): unknown;
}

let server: DevServer;
let connection: Connection;
let screen: Screen;
/** A result or an object that the current action works with. */
let got: Json;
/** Number of runs so far. Each run uses other data, because the server keeps earlier changes. */
let tries = 0;
let line: Line;
// Node has no `FileReader` of its own, so one is put in place before a test handles files.
Object.assign(globalThis, { FileReader: NodeFileReader });
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
  line = new Line(server);
  // Lost responses are logged as warnings and errors, which would bury the test's own output.
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterAll(() => server.close());

// Screens, and what the user does there

const record = () => screen.active_record as Record;
/**
 * Reads the server's data directly, so it shows what really arrived there and not what the client
 * believes.
 */
const rows = (model: string) => server.world.db.all(model) as Json[];
/** The id of a record that no earlier run has used. */
const next = (model: string, fits: (row: Json) => unknown = () => true): number =>
  rows(model).filter(row => row.company === 1 && fits(row))[tries]!.id;
const stored = () => server.world.db.get('sale', record().id) as Json;
/**
 * Differs in each run of an action: "text 3" in the third. A value left by an earlier run can't
 * pass for success.
 */
const text = () => `text ${tries}`;

/**
 * Meant for preparations. If the wait is in vain it throws, which fails the test at once instead
 * of being listed as a fault of the action.
 */
async function until(done: () => unknown) {
  if (!(await line.until(done, 1))) throw new Error(`In vain: ${done}`);
}
async function open(view_id: number, id?: number) {
  const view = (await connection.ensureRouteDefinition(view_id)) as ViewDefinition;
  const group = connection.main_screen_group || new ScreenGroup(connection);
  // With an id, the search narrows the view to that one record.
  const search = { current_search: id ? [['id', '=', id]] : [] } as Json;
  screen = add_screen(group, view, { search }) as Screen;
  // A file that the screen hands out, such as a printout, lands in `got`. This is how `print` and
  // `export` know that they are done.
  screen.set_file_handler(file => (got = file));
}
/**
 * An empty list counts as loaded, but a screen for a single record needs its active record too.
 */
const has_records = ({ data, single_record, active_record }: Screen) =>
  !data.loading && !data.load_failure && (!single_record || active_record);
/**
 * The actions must be there as well, because `press` looks up its button among them.
 */
const is_open = (of?: Screen) => of?.initialized && of.actions.length > 0 && has_records(of);
/** Whether the screen shows that it failed to load. */
const is_unread = (of?: Screen) => !of || of.load_failed || of.actions_failed || of.data.load_failure;
/**
 * The order matters: a screen that failed to load as a whole is loaded again first, then missing
 * actions are fetched, and only if both are there is the search repeated.
 */
const try_again = (of: Screen): unknown => {
  if (of.load_failed) return of.retry_load();
  return of.actions_failed ? of.loadActions(false) : of.do_search();
};
/** An action that opens a view. Trying again loads what is missing there. */
const view = (
  shown: () => Screen | undefined,
  open_it: () => unknown,
): Pick<Act, 'press' | 'done' | 'told'> => ({
  press: () => {
    // A screen left by a failed press is repaired instead of opening a second one. If the failure
    // came before there was a screen, it is opened from scratch.
    const there = shown();
    return there ? try_again(there) : open_it();
  },
  done: () => is_open(shown()),
  told: () => is_unread(shown()),
});
/**
 * `run` clears `screen` first, so the first press finds none and opens the view.
 */
const go_to = (view_id: number, id?: number) =>
  view(
    () => screen,
    () => open(view_id, id),
  );
/**
 * For preparations: unlike `go_to`, it waits until the screen is ready for use.
 */
async function go_in(view_id: number, id?: number) {
  await open(view_id, id);
  await until(() => is_open(screen));
}
/**
 * `begin` is called without arguments, so an action that names this function directly works with
 * sale 1.
 */
const in_sale = (id = 1) => go_in(21, id);
const in_sales = () => go_in(20);
/**
 * An unknown name throws. During a press this is swallowed, and the run then reports that nobody
 * is told.
 */
const press = (name: string, given = [record()], of = screen) =>
  of.actions.find(action => action.name === name)!.execute(given, false, true);
const type = (name: string, value: unknown, of = screen) => {
  const given = of.active_record as Record;
  // After a failed press the value is usually still in the form. Typing it again would set off the
  // field's change handling a second time.
  if (given.get_value(name) === value) return;
  of.get_field_by_name(name)!.set_value(value, given);
  of.get_field_by_name(name)!.custom_on_change({ value, record: given });
};
const save_with = (comment: string) => {
  type('comment', comment);
  return press('save');
};
/**
 * Server and form must agree. If the save arrived but its response was lost, the text is stored
 * while the form is still dirty, and that isn't success yet.
 */
const is_saved_with = (comment: string) => stored().comment === comment && !screen.is_dirty;
const save = () => save_with(text());
const is_saved = () => is_saved_with(text());
/**
 * The name contains the number of the run, so `has_photo` can't mistake an earlier upload for this
 * one.
 */
const photo = () =>
  ({ name: `${text()}.png`, type: 'image/png', data: `data:image/png;base64,${btoa(text())}` }) as Json;
const has_photo = () => rows('attachment').some(({ filename }) => filename === photo().name);
/**
 * Opens a sale and waits until the list of its lines has its rows and actions. `got` is the field
 * afterwards, not the list.
 */
const in_line = async () => {
  await in_sale();
  got = screen.get_field_by_name('lines') as One2ManyField;
  got.initialize(record());
  await until(
    () => got.list_screen?.initialized && got.list_screen.actions.length && !got.list_screen.data.loading,
  );
};
/**
 * Takes a sale of its own for each run, so the room doesn't hold messages from an earlier one.
 */
const in_room = async () => {
  await in_sale(next('sale'));
  got = screen.get_chat_room({ kind: 'record', view_id: 21, record_id: record().id });
  await got.load_sessions();
};
const user_context = () => connection.user_context as UserContext;

/**
 * Each entry becomes one test, with its key as the name.
 */
const acts: { [act: string]: Act } = {
  // Starting and signing in
  'see the sign-in form': {
    begin: async () => {
      got = new Login(await phone_connection(server.url));
    },
    press: () => got.loadLoginView(),
    done: () => got.screen,
    told: () => got.load_failed,
  },
  'ask for a new password': {
    begin: async () => {
      got = new Login(await phone_connection(server.url));
      await got.loadLoginView();
      // Messages are watched on `connection`, so it has to be the one that the sign-in form uses.
      connection = got.connection;
    },
    press: async () => {
      // On a second press the form may already be open and is used again. An error while opening
      // it is noted as a message, and without a form the press ends there.
      if (!got.screen.current_modals.length) await got.forgotPassword().catch(note_failure);
      const [form] = got.screen.current_modals;
      if (!form) return;
      form.get_field_by_name('email').set_value('ana@example.com', form.active_record);
      await got.submitPasswordResetRequest([form.active_record]);
    },
    done: () =>
      connection.notifications.snack_queue.some(({ message }) => String(message).startsWith('Thank you')),
  },
  'sign in': {
    begin: async () => {
      connection = await phone_connection(server.url);
    },
    press: () => connection.login({ email: 'ana@example.com', password: 'demo' }),
    done: () => connection.status && connection.routes.length,
    told: () => connection.opening_failed,
    // There are two ways to fail. If the sign-in itself went through, only the opening is
    // repeated, otherwise the whole sign-in.
    again: () => (connection.status ? connection.retry_opening() : acts['sign in']!.press()),
  },
  'change the company': {
    begin: async () => {
      await until(() => user_context().initialized);
      // Picks the company that is not the current one, so the action isn't done before it starts.
      got = user_context().company === '1' ? '2' : '1';
    },
    press: () => user_context().updateUserContext({ portal_company: Number(got) }),
    done: () => user_context().company === got,
  },
  'start the app again': {
    begin: async () => {
      const store = new MemoryStore();
      // Signs in only to fill the store. The new connection gets the same store and starts from
      // what is in it, like an app that is opened again.
      await signed_in(server.url, undefined, store);
      connection = new_connection(server.url, store);
    },
    press: () => connection.start(),
    done: () => connection.routes.length,
    told: () => connection.opening_failed,
    again: () => connection.retry_opening(),
  },

  // Opening and reading
  'open a record': go_to(21, 1),
  'open a list': go_to(20),
  'open a calendar': go_to(42),
  search: {
    begin: in_sales,
    press: () => screen.do_search({ current_search: [['number', '=', 'S-0003']] }),
    // Exactly one row tells the filtered list from the full one that was there before.
    done: () => screen.data.records.length === 1,
    told: () => screen.data.load_failure,
  },
  'go to the next page': {
    begin: async () => {
      await go_in(10);
      await until(() => screen.data.is_counted);
    },
    press: () => screen.data.nextPage(),
    done: () => screen.data.current_page === 2,
  },
  refresh: {
    begin: async () => {
      await in_sale();
      // Changes the sale behind the client's back, so only a real reload can bring this text to
      // the screen.
      stored().comment = text();
    },
    press: () => screen.request_reload(),
    done: () => record().get_value('comment') === text(),
  },

  'move an event': {
    begin: async () => {
      await open(42);
      // Months count from zero in `Date`, so this is March 1 to April 1, 2026.
      (screen as Json).setCalendarVisibleRange(new Date(2026, 2, 1), new Date(2026, 3, 1));
      await until(() => screen.actions.length && screen.data.records.length && !screen.data.loading);
      got = screen.data.records[0]!.id;
    },
    // Looks the record up by its id at each press, so no record object from before a reload is
    // used.
    press: () => (screen as Json).move_event(screen.data.get_record_by_id(got), '2026-03-20 09:00:00'),
    done: () => String(server.world.db.get('task', got)!.start).startsWith('2026-03-20'),
  },
  'put a row elsewhere': {
    begin: () => go_in(40),
    press: () => {
      const [first, , , fourth] = screen.data.records;
      // Keeps ids and not records, because `done` compares the server's rows.
      got = [first!.id, fourth!.id];
      return reorder_record(screen, first, { before: fourth });
    },
    done: () => {
      const [moved, neighbour] = got.map((id: number) => server.world.db.get('task', id));
      return moved.sequence > neighbour.sequence;
    },
  },

  // Saving
  save: { begin: in_sale, press: save, done: is_saved },
  'save by a path of its own': {
    begin: async () => {
      await in_sale();
      // Gives the save button another path, so the same press and the same check cover that way of
      // saving.
      (screen.default_save_action as Json).custom_path = '/data/save';
    },
    press: save,
    done: is_saved,
  },
  'save a new record': {
    begin: () => go_in(21),
    press: () => {
      type('party', 1);
      return save();
    },
    // The id is tested first, since `stored` looks the sale up by it. A save whose response was
    // lost leaves the form without the new id and doesn't count.
    done: () => record().id > 0 && is_saved(),
  },
  'add a line': {
    begin: in_line,
    press: async () => {
      // The default is evaluated only if no form is open, so a second press goes on with the form
      // of the first.
      const [form = got.openFormView()] = got.list_screen.current_modals;
      if (is_unread(form)) try_again(form);
      // Waits for either outcome. If the form can't be read, the press ends and `told` reports it.
      await when(() => !!(is_open(form) || is_unread(form)));
      if (is_unread(form)) return;
      type('product', 1, form);
      type('quantity', '2', form);
      // Saves the form of the line with the line's record. The defaults of `press` would save the
      // sale.
      return press('save', [form.active_record], form);
    },
    told: () => is_unread(got.list_screen.current_modals[0]),
    // The line gets a negative id, as the sale around it is not saved yet. `price` is never typed
    // here, so a line without one is not complete.
    done: () => got.getRecords().some((row: Record) => row.id < 0 && row.get_value('price')),
  },
  delete: {
    // `tries` is already raised when this runs, so the first run deletes task 1, the second task
    // 2, and so on.
    begin: () => go_in(41, tries),
    press: () => press('delete'),
    done: () => rows('task').every(({ id }) => id !== tries),
  },

  // Actions on the server
  print: { begin: in_sale, press: () => press('print'), done: () => got },
  'send by e-mail': {
    begin: async () => {
      // Empties the outbox, so that a mail from an earlier run doesn't count as sent.
      server.world.outbox = [];
      await in_sale();
    },
    press: () => press('send'),
    done: () => server.world.outbox.length,
  },
  export: { begin: in_sales, press: () => press('export', []), done: () => got },
  'mark as urgent': {
    begin: async () => {
      // Each try marks one sale, and there are more tries than sales on a page.
      for (const sale of server.world.db.all('sale')) sale.priority = 'normal';
      await in_sales();
      [got] = screen.data.records;
    },
    press: () => press('mark_urgent', [got]),
    done: () => server.world.db.get('sale', got.id)!.priority === 'urgent',
  },
  'confirm a sale': {
    // Each run needs a sale that is still a draft, because a confirmed one can't show whether the
    // press worked.
    begin: () => in_sale(next('sale', ({ state }) => state === 'draft')),
    press: () =>
      (screen.workflow as Json).visible_buttons.find((b: Json) => b.name === 'confirm').execute(record()),
    // The lock means that the step is under way, a changed state that it is finished. Either shows
    // that the press arrived.
    done: () => screen.is_record_locked(record().id) || stored().state !== 'draft',
  },

  // Relations
  'see the options of a relation': {
    begin: in_sale,
    press: async () => {
      const field = screen.get_field_by_name('contact') as Many2OneField;
      // The failure is turned into a text, so that `told` can tell it from a list of options, even
      // an empty one.
      got = await field.getOptions(record()).catch(() => 'unread');
    },
    done: () => Array.isArray(got),
    told: () => got === 'unread',
  },
  'open a customer from a sale': {
    begin: in_sale,
    ...view(
      () => screen.current_modals[0],
      () => (screen.get_field_by_name('party') as Many2OneField).edit_record(record()),
    ),
  },

  // Comments and files
  comment: {
    begin: in_sale,
    press: async () => {
      got = await screen.get_field_by_name('comment')!.add_note(record(), { body: text() });
    },
    done: () => got?.ok,
    told: () => got?.error,
  },
  'add a photo': {
    begin: in_sale,
    press: () => screen.get_field_by_name('comment')!.add_attachments(record(), [photo()]),
    done: has_photo,
  },
  'a photo that waited for the network': {
    begin: in_sale,
    press: () => screen.attachment_handler.put_aside(photo(), record(), 1),
    // The upload must have arrived and must also be gone from the list of unsent files.
    done: () => has_photo() && !unsent_files(connection).files.length,
  },
  'open a file': {
    begin: async () => {
      await in_sale();
      await screen.get_field_by_name('comment')!.add_attachments(record(), [photo()]);
      // Only the download in `press` may fill `got`, so it is cleared after the upload.
      got = undefined;
    },
    press: async () => {
      const { id } = rows('attachment').find(({ filename }) => filename === photo().name);
      got = await screen.attachment_handler.download_attachment(id, 'photo.png');
    },
    done: () => got,
  },
  'see comments': {
    begin: in_sale,
    press: async () => {
      got = await screen.load_record_notes().catch(() => 'unread');
    },
    done: () => Array.isArray(got),
    told: () => got === 'unread',
  },

  // Chat and agents
  'write in a room': {
    begin: in_room,
    press: () => got.send(text()),
    // The entry may be shown before it is stored. Only `db_id` marks it as known to the server.
    done: () => got.entries.some((entry: Json) => entry.content === text() && entry.db_id),
    told: () => /waiting|failed/.test(got.entries.at(-1)?.delivery),
  },
  'see the rooms': {
    begin: in_room,
    press: () => got.load_inbox(),
    done: () => got.sessions.length && !got.load_failed,
    told: () => got.load_failed,
  },
  'add somebody to a room': {
    begin: async () => {
      await in_room();
      // The room is made here, so that `press` only adds the participant.
      await got.create_session(text());
    },
    press: () => got.manage_participants(got.active_session_uuid, { add: [4] }),
    done: () => got.active_session.participants.length > 1,
  },
  'rename a room': {
    begin: in_room,
    press: async () => {
      // A room made by a failed first press is used again. If making it was what failed, the
      // second press makes it now.
      if (!got.active_session_uuid) await got.create_session('room');
      await got.rename_session(got.active_session_uuid, text());
    },
    done: () => got.active_session?.name === text(),
  },
  'send a file to a room': {
    begin: in_room,
    press: async () => {
      if (!got.active_session_uuid) await got.create_session('room');
      // A failed upload rejects here, so its message is noted as one that the user would see.
      await got.upload_prompt_attachment(photo()).catch(note_failure);
    },
    done: has_photo,
  },
  'ask an agent': {
    begin: async () => {
      const { agents }: Json = await connection.dispatch('GET', '/ai/agents', { key: 'operation_agent' });
      got = new StandaloneAgentManager(agents[0], connection);
      await got.start_session();
    },
    press: () => got.submit('hello'),
    // Waits for words from the agent's reply, since the user's own message appears among the
    // entries too.
    done: () => got.entries.some((e: Json) => String(e.content).includes('Shall I go')) && !got.loading,
    told: () => /waiting|failed/.test(got.entries.at(-1)?.delivery),
  },
  'see the news': {
    begin: () => {
      got = new NotificationStore(connection);
      got.setPanelOpen(true);
    },
    press: () => got.refreshUnread(),
    done: () => got.unread_known,
    // There is no message for this failure. It is enough that the refresh ends and doesn't stay
    // busy.
    told: () => !got.unread_refreshing,
  },
};

// Messages to the user, and signs of unfinished work

let messages: string[] = [];
/** The component that calls the action would show this error. */
const note_failure = ({ message }: Error) => messages.push(message);
/**
 * An open question also counts as telling the user.
 */
const questions = () => connection.notifications.dialog_queue;
/** Answers a question such as "Is it this one?" with "Yes". */
function say_yes() {
  // Takes one question at a time. It is called on each look while waiting, so questions that
  // follow are answered as well.
  const [question] = questions();
  const yes = question?.actions.find(({ color }) => color === 'primary');
  if (yes) void question!.callbackWrapper(yes.callback);
}
/**
 * Called after `begin`, so messages from the preparation don't count. Snacks still go through to
 * the real queue, where `busy` and some actions look for them.
 */
function note_messages() {
  messages = [];
  const { notifications } = connection;
  // Taken and bound before it is replaced below. Without this the new function would call itself.
  const add = notifications.addSnack.bind(notifications);
  notifications.addSnack = snack => {
    if (/error|warning/.test(snack.level ?? '')) messages.push(snack.message);
    return add(snack);
  };
}
/**
 * Names whatever still looks busy, for use in the text of a fault. A persistent message counts,
 * because it stays until something removes it.
 */
function busy(): string[] {
  // Actions such as signing in have no screen, so there may be none to look at.
  const screens = screen ? [screen, ...screen.current_modals] : [];
  return [
    connection.loading && 'the app',
    connection.notifications.snack_queue.some(snack => snack.persistant && !snack.leaving) && 'a message',
    ...screens.flatMap(({ processing, data }) => [processing && 'the screen', data.loading && 'the rows']),
  ].filter(flag => typeof flag === 'string');
}

/** Runs an action while the response to request number `lost` fails. Returns the requests and the faults. */
async function run(act: Act, lost = -1, death: Death = 'no answer') {
  // Raised before anything else, so that preparation, press and check all use the same number.
  tries++;
  // A screen or result of the former run could otherwise pass for success in this one.
  screen = got = undefined as Json;
  line.open();
  try {
    connection = await signed_in(server.url);
    await act.begin?.();
    // The condition is never true, so this waits the full time and lets requests left over from
    // the preparation finish.
    await line.until(() => false, 0.1);
    note_messages();
    // With the default of -1 no request number fits, and nothing is lost.
    line.lose((_request, at) => at === lost, death);
    let is_over = false;
    const go = (what: () => unknown) => {
      is_over = false;
      const end = () => (is_over = true);
      // The async wrapper turns an error thrown at once into a rejection. Success and failure both
      // end the press; whether the user learns of it is tested apart from this.
      void (async () => what())().then(end, end);
    };
    // Joins the names of everything unfinished. An empty text means that all is quiet, and any
    // other text serves as the fault.
    const held = () =>
      [!is_over && 'the press', line.is_held && 'the request', ...busy()].filter(Boolean).join(', ');
    const is_told = () => messages.length || questions().length || act.told?.();
    go(act.press);
    const faults: string[] = [];
    // Everything must be quiet first, and then the action has either succeeded or been reported.
    // If time runs out, the fault names what hangs, or says that nobody was told.
    if (!(await line.until(() => !held() && (act.done() || is_told()))))
      faults.push(held() || 'nobody is told');
    const { asked } = line;
    line.lives();
    // Hides the function of the same name above, which only loads a screen again. This one repeats
    // a press and notes a fault if it leads nowhere.
    const try_again = async (what: () => unknown, done: () => unknown, fault: string) => {
      go(what);
      const is_done = () => {
        // The second press may ask something first, for example whether this is the right record,
        // and would wait for an answer without end.
        say_yes();
        return !held() && done();
      };
      if (!(await line.until(is_done))) faults.push(fault);
    };
    // If the action succeeded in spite of the lost response, it isn't pressed again.
    if (!act.done()) await try_again(act.again ?? act.press, act.done, 'the next press does nothing');
    // A sale that a workflow step is checking is locked, and can't be saved.
    if (screen?.id === 21 && !screen.is_record_locked(record().id)) {
      // Differs from the text of the first save, so only a new save can fulfil the check. This
      // shows that the form of the sale still works after the failure.
      const last = `${text()}, at last`;
      await try_again(
        () => save_with(last),
        () => is_saved_with(last),
        'the record can not be saved',
      );
    }
    return { asked, faults };
  } finally {
    // Runs even if the preparation throws, so the next run doesn't meet an old connection.
    connection.logout();
    line.close();
  }
}

test.each(Object.entries(acts))(
  'after each lost or incomplete response, the user is told and can try again: %s',
  async (_name, act) => {
    server.world.reset();
    // Goes together with the reset: the data is fresh again, so the actions can count from the
    // first row.
    tries = 0;
    // The undisturbed run finds out which requests there are, and its own faults are reported too.
    const { asked, faults } = await run(act);
    // An action with 3 requests runs 1 + 3 * `deaths.length` times.
    for (const number of asked.keys())
      for (const death of deaths) {
        const tried = await run(act, number, death);
        // The request is named from this run's own list, as the order may differ from that of the
        // first run.
        faults.push(...tried.faults.map(fault => `${tried.asked[number]}, ${death}: ${fault}`));
      }
    // Compares the whole list, so a failure shows each broken combination and not just the first.
    expect(faults).toEqual([]);
  },
);
