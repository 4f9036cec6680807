import { autorun } from 'mobx';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Dice } from '../../devserver/data/seeding';
import { type DevServer, start_server } from '../../devserver/server';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { FormScreen } from '../screens/form';
import type { Screen } from '../screens/screen/screen';
import { open_view } from '../screens/testing';
import type { Connection } from '../session/connection/connection';
import { signed_in, snack_texts } from '../session/testing';
import { ask_before_leaving } from '../session/unsaved-work';
import type { Record } from './record/record';

type Json = any;

/**
 * A person works on a sale faster than a slow server answers, and answers arrive in any order. `Book` says what the
 * sale would contain if each answer came at once. The server must store just that. Time only passes when the test
 * says so.
 */

let server: DevServer;
/**
 * Taken before `start` replaces the global `fetch`. `work_of_server` must reach the real one, or
 * `slow_fetch` would end up calling itself.
 */
const { fetch, setImmediate } = globalThis;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
});
afterAll(() => server.close());

interface Line {
  product: number;
  quantity: number;
  price: number;
  discount: number;
}
interface Book {
  sale: { [name: string]: Json };
  /** The lines of the sale, by their note. */
  lines: { [note: string]: Line };
}
/**
 * The fields of the sale that are compared. A name added here is also expected to be null on a new
 * sale, unless `begin_new` gives it a value.
 */
const written = ['comment', 'priority', 'party', 'contact', 'address', 'salesperson'];

class Person {
  private readonly dice: Dice;
  readonly log: string[] = [];
  connection!: Connection;
  private form!: FormScreen;
  private book!: Book;
  /**
   * Numbers the typed texts, notes and prices, so that a value from an older answer can't pass for
   * a newer one.
   */
  private names = 0;
  private time = 0;
  /** The number of requests that the server is working on. */
  private working = 0;
  /** The number of requests whose answer has not arrived. */
  private waiting = 0;
  private saves = 0;
  /**
   * The longest round trip in fake milliseconds. It is 0 while `start` loads the form and 1500
   * afterwards, so up to 750 each way.
   */
  private longest = 0;
  private stop = () => {};

  constructor(seed: number) {
    this.dice = new Dice(seed);
  }

  // Time

  /** Lets everything happen that needs no time. */
  private async quiet() {
    // Three turns in a row must find the server idle. A request that is still being worked on sets
    // the count back to 0.
    for (let still = 0; still < 3; still = this.working ? 0 : still + 1)
      await new Promise<void>(resolve => setImmediate(resolve));
  }
  /**
   * Moves fake time in steps of 20 ms and lets the app react after each, so a timer set by one
   * reaction can still fire within the same call. Times are rounded up: 50 takes three steps and
   * passes 60 ms. With 0, only work that needs no time is done.
   */
  private async pass(time: number) {
    await this.quiet();
    for (let left = time; left > 0; left -= 20) {
      vi.advanceTimersByTime(20);
      this.time += 20;
      await this.quiet();
    }
  }
  /**
   * Checks before it waits, so a condition that already holds costs no time. The limit of 30
   * seconds is fake time, too.
   */
  private async until(done: () => unknown, what: string) {
    for (const end = this.time + 30_000; !done(); await this.pass(20))
      if (this.time > end) throw new Error(`In vain: ${what}`);
  }
  private async settle() {
    let since = this.time;
    // Any open request, save or load restarts the count. Time moves by 20 ms and exactly 100 is
    // not enough, so the wait ends after 120 quiet milliseconds.
    const is_still = () => {
      if (this.waiting || this.saves || this.form.data.loading) since = this.time;
      return this.time - since > 100;
    };
    await this.until(is_still, 'the answers');
  }
  /**
   * Waits once before the server gets the request and once before the app gets the answer, so one
   * request can overtake another in both directions.
   */
  private readonly slow_fetch: typeof fetch = async (address, init) => {
    const on_the_way = () =>
      new Promise(resolve => setTimeout(resolve, this.dice.number(0, this.longest / 2)));
    this.waiting++;
    try {
      await on_the_way();
      const [body, answer] = await this.work_of_server(address, init);
      await on_the_way();
      return new Response(body, answer);
    } finally {
      // Let the app read the answer first.
      setImmediate(() => this.waiting--);
    }
  };

  private async work_of_server(...request: Parameters<typeof fetch>) {
    this.working++;
    try {
      const answer = await fetch(...request);
      // The body is read in full here, so that the real network is done before `working` falls and
      // fake time goes on. A 204 gets null because `Response` refuses any body with that status,
      // even an empty one.
      return [answer.status === 204 ? null : await answer.arrayBuffer(), answer] as const;
    } finally {
      this.working--;
    }
  }

  // The person

  private get record() {
    return this.form.active_record as Record;
  }
  private get list() {
    return this.form.get_field_by_name('lines') as One2ManyField;
  }
  private get stored_lines() {
    return server.world.db.all('sale.line').filter(({ sale }) => sale === this.record.id);
  }
  /**
   * Reads the database in the shape of `Book`. Missing and empty values become null, as they do
   * for the shown values in `work`.
   */
  private get stored(): Book {
    const sale = server.world.db.get('sale', this.record.id)!;
    const lines = this.stored_lines;
    return {
      sale: Object.fromEntries(written.map(name => [name, sale[name] || null])),
      lines: Object.fromEntries(
        lines.map(({ note, product, quantity, price, discount }) => [
          note,
          { product, quantity, price, discount },
        ]),
      ),
    };
  }

  async start() {
    server.world.reset();
    // Gives the stored lines distinct notes, because the book finds a line by its note.
    for (const line of server.world.db.all('sale.line')) line.note = `stored ${line.id}`;
    this.connection = await signed_in(server.url);
    this.form = await open_view<FormScreen>(this.connection, 21, { current_search: [['id', '=', 1]] });
    // Signing in and opening the view have run in real time by now. From here on, whatever waits
    // for a timer needs `pass`.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
    vi.stubGlobal('fetch', this.slow_fetch);
    this.stop = autorun(() => {
      const record = this.form.active_record;
      // The microtask runs after the autorun has stopped tracking, so what `initialize` reads
      // doesn't make it run again.
      if (record) queueMicrotask(() => this.list.initialize(record));
    });
    await this.until(() => this.list.getRecords().length, 'the lines');
    await this.settle();
    this.longest = 1500;
    this.book = this.stored;
    if (this.dice.chance(0.3)) await this.begin_new();
  }
  /** Begins a new sale, and types before its defaults arrive. */
  private async begin_new() {
    void this.form.do_search({ current_search: [] });
    await this.until(() => this.record.id < 0, 'a new sale');
    const nothing = Object.fromEntries(written.map(name => [name, null]));
    // The defaults expected from the server are normal priority and salesperson 1. `type` then
    // adds what follows from the party.
    this.book = { sale: { ...nothing, priority: 'normal', salesperson: 1 }, lines: {} };
    this.type('party');
  }
  end() {
    this.stop();
    this.connection.logout();
    vi.useRealTimers();
    vi.unstubAllGlobals();
  }

  /**
   * `shown` is what the field is given, such as an id with a name for a link. The change handler
   * and the log get the bare `value`.
   */
  private enter(screen: Screen, name: string, value: Json, shown = value) {
    const record = screen.active_record as Record;
    const field = screen.get_field_by_name(name)!;
    this.log.push(`${this.time}: ${name} ${value}`);
    field.set_value(shown, record);
    field.custom_on_change({ value, record });
  }
  private choose(screen: Screen, name: string, id: number) {
    this.enter(screen, name, id, { id, rec_name: `${name} ${id}` });
  }

  /**
   * Without a name, each call rolls a new one. The party is listed twice, which doubles its odds.
   */
  private type(name = this.dice.pick(['comment', 'priority', 'party', 'party', 'contact', 'salesperson'])) {
    const { db } = server.world;
    const { sale } = this.book;
    if (name === 'comment') {
      sale.comment = `text ${++this.names}`;
      this.enter(this.form, name, sale.comment);
    } else if (name === 'priority') {
      sale.priority = this.dice.pick(['low', 'normal']);
      this.enter(this.form, name, sale.priority);
    } else if (name === 'party') {
      const customers = db.all('party').filter(({ kind, company }) => kind === 'customer' && company === 1);
      const party = this.dice.pick(customers);
      const of_party = (model: string) => db.all(model).filter(row => row.party === party.id);
      // A party brings its first contact and first delivery address, or null where it has none,
      // and its salesperson if it has one. These replace what was typed there before, so the book
      // follows the order of typing and not that of the answers.
      Object.assign(sale, {
        party: party.id,
        contact: of_party('contact')[0]?.id ?? null,
        address: of_party('address').find(row => row.delivery)?.id ?? null,
        salesperson: party.salesperson ?? sale.salesperson,
      });
      this.choose(this.form, name, party.id);
    } else {
      sale[name] = this.dice.pick(db.all(name === 'contact' ? 'contact' : 'employee')).id;
      this.choose(this.form, name, sale[name]);
    }
  }

  /**
   * Writes to the caller's copy of the line, not to the book. A product also sets the price, so a
   * price typed before it is replaced and one typed after it stays.
   */
  private type_in_line(member: Screen, line: Line, name = this.dice.pick(['product', 'price', 'quantity'])) {
    if (name === 'product') {
      line.product = this.dice.number(1, 20);
      line.price = server.world.db.get('product', line.product)!.price;
      this.choose(member, name, line.product);
    } else {
      const value = name === 'price' ? 1000 + ++this.names : this.dice.number(1, 50);
      line[name as 'price'] = value;
      this.enter(member, name, String(value));
    }
  }

  private async line() {
    const rows = this.list.getRecords();
    const row = this.dice.chance(0.3) || !rows.length ? undefined : this.dice.pick(rows);
    const note = row ? String(row.get_value('note')) : `line ${++this.names}`;
    this.log.push(`${this.time}: open "${note}"`);
    const member = this.list.openFormView(row) as Screen;
    await this.until(
      () => member.initialized && member.default_save_action && member.active_record,
      'a form',
    );
    // A copy, so that discarding the form leaves the book as it was. It can't miss a colleague's
    // discount, because `work` finishes one act before it starts the next.
    const line = { ...(this.book.lines[note] ?? { product: 0, quantity: 1, price: 0, discount: 0 }) };
    if (!row) {
      this.enter(member, 'note', note);
      if (this.dice.chance(0.5)) this.type_in_line(member, line, 'price');
      this.type_in_line(member, line, 'product');
    }
    for (let count = this.dice.number(0, 3); count; count--) {
      if (this.dice.chance(0.5)) await this.pass(this.dice.number(0, 1000));
      this.type_in_line(member, line);
    }
    if (this.dice.chance(0.3)) await this.pass(this.dice.number(0, 1000));
    const is_open = () => this.list.list_screen!.current_modals.includes(member);
    const end = this.dice.pick(['Save', 'Save', 'leave: Save', 'leave: Discard']);
    this.log.push(`${this.time}: ${end}`);
    if (end === 'Save') {
      const saving = member.default_save_action!.execute([member.active_record as Record]);
      if (this.dice.chance(0.3)) {
        await this.pass(this.dice.number(0, 300));
        // While the form is open its save is still waiting, and a value typed now is expected to
        // be kept as well.
        if (is_open()) this.type_in_line(member, line);
      }
      await this.until(() => !is_open(), 'the end of the form');
      expect(await saving).toBeTruthy();
    } else {
      const close = () => {
        member._on_modal_close?.();
        member.group.removeScreen(member.view.custom_id || member.id);
      };
      ask_before_leaving(member, close);
      // A form that is still open has asked its question. `slice(7)` cuts off "leave: ", so
      // "leave: Discard" presses "Discard".
      if (is_open()) this.answer(end.slice(7));
      await this.until(() => !is_open(), 'the end of the form');
    }
    if (end !== 'leave: Discard') this.book.lines[note] = line;
  }

  /** Presses a button of the open question. */
  private answer(choice: string) {
    const dialog = this.connection.notifications.dialog_queue.at(-1)!;
    const done = dialog.callbackWrapper(dialog.actions.find(({ name }) => name === choice)!.callback);
    if (choice !== 'Save & refresh') return;
    this.saves++;
    void done.then(() => this.saves--);
  }

  /** Presses "Save" and doesn't wait for it. */
  private save() {
    this.log.push(`${this.time}: save`);
    this.saves++;
    const saving = this.form.default_save_action!.execute([this.record]);
    void Promise.resolve(saving).then(answer => {
      this.saves--;
      this.log.push(`${this.time}: -> ${answer ? 'saved' : 'not saved'}`);
    });
  }

  private async refresh() {
    if (this.saves || this.record.id < 0) return;
    void this.form.request_reload();
    const asks = this.connection.notifications.dialog_queue.length > 0;
    const choice = asks ? this.dice.pick(['Save & refresh', 'Discard & refresh']) : 'refresh';
    this.log.push(`${this.time}: ${choice}`);
    // No save is under way here, so the database already holds what the refresh will bring.
    if (choice === 'Discard & refresh') this.book = this.stored;
    if (asks) this.answer(choice);
    // Discarded lines stay on the screen until the stored ones arrive.
    if (choice === 'Discard & refresh' && this.list.getRecords().some(({ id }) => id < 0))
      await this.settle();
  }

  /** A colleague changes a line. The person's next save must not undo that. */
  private colleague() {
    if (!this.stored_lines.length) return;
    const line = this.dice.pick(this.stored_lines);
    // This changes the server's own row without a request, so the form isn't told of it.
    line.discount = this.dice.number(1, 90);
    this.log.push(`${this.time}: a colleague gives ${line.discount} % on "${line.note}"`);
    this.book.lines[line.note]!.discount = line.discount;
  }

  async work() {
    for (let acts = 0; acts < 12; acts++) {
      const roll = this.dice.next();
      if (roll < 0.45) this.type();
      else if (roll < 0.7) await this.line();
      else if (roll < 0.85) {
        this.save();
        // The save may wait for an answer. What is typed into the form of a line meanwhile isn't part of it.
        if (this.dice.chance(0.5)) await this.line();
      } else if (roll < 0.93) await this.refresh();
      else this.colleague();
      // In about four of ten cases no time passes, and the next act begins before the answers to
      // this one.
      await this.pass(this.dice.chance(0.6) ? this.dice.number(0, 1500) : 0);
    }
    await this.settle();
    // The form must already be right before the last save, which tells a wrong screen from a wrong
    // save.
    const shown = Object.fromEntries(written.map(name => [name, this.record.get_value(name) || null]));
    expect(shown).toEqual(this.book.sale);
    this.save();
    await this.settle();
    expect(this.stored).toEqual(this.book);
    expect(this.form.is_dirty).toBe(false);
  }
}

/**
 * `SEED=7 SEEDS=1` repeats the run with seed 7 alone. Without them, seeds 1 to 20 run.
 */
const first = Number(process.env.SEED ?? 1);
const count = Number(process.env.SEEDS ?? 20);
test.each(Array.from({ length: count }, (_, at) => first + at))(
  'random work that is faster than the answers loses nothing, seed %i',
  async seed => {
    const person = new Person(seed);
    await person.start();
    try {
      await person.work();
    } catch (error) {
      console.log([...person.log, ...snack_texts(person.connection)].join('\n'));
      throw error;
    } finally {
      person.end();
    }
  },
);
