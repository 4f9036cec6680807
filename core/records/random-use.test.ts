/*
 * Takes 25 seeded random steps per run on a sale form, while the development server is told to
 * drop, delay or refuse some requests. Steps note what they entered in `typed`, `lines` and
 * `typed_lines`. `saved` removes what a save has covered, and `know_the_server` starts over from
 * the database. `compare` holds these notes against the form and the database, and needs `settle`
 * before it, because late answers may still change the form. Time is real here, and a running
 * number for each typing separates what was entered before a save from what was entered during it.
 */
import { autorun } from 'mobx';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Dice } from '../../devserver/data/seeding';
import type { Fault } from '../../devserver/faults';
import { type DevServer, start_server } from '../../devserver/server';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { FormScreen } from '../screens/form';
import type { Screen } from '../screens/screen/screen';
import { open_view, until } from '../screens/testing';
import type { Connection } from '../session/connection/connection';
import { signed_in, snack_texts } from '../session/testing';
import { has_edits } from '../session/unsaved-work';
import { change_delays } from '../testing';
import type { Record } from './record/record';

type Json = any;

/**
 * A person works on sales in random ways while the connection fails at random. After each step, what the person
 * typed, what the form shows and what the server holds must agree.
 */

let server: DevServer;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
  // The app asks about background steps every five seconds. This makes it ask almost at once.
  change_delays(delay => (delay === 5000 ? 10 : delay));
});
afterAll(async () => {
  vi.restoreAllMocks();
  await server.close();
});

const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time));

interface Line {
  product: number;
  quantity: number;
}

class Person {
  readonly dice: Dice;
  readonly log: string[] = [];
  connection!: Connection;
  form!: FormScreen;
  /** The number of requests without an answer. */
  private open = 0;
  /**
   * Numbers the typed comments and the notes of new lines, so that none of them repeats within a
   * run.
   */
  private names = 0;
  private stop = () => {};
  /** Values that the person typed and neither saved nor discarded. `at` counts all typing. */
  private typed = new Map<string, { value: Json; at: number }>();
  private typings = 0;
  /** The lines that the person expects, by their note. */
  private lines = new Map<string, Line>();
  /** Lines that are still unsaved, with the count of typing at that time. */
  private typed_lines = new Map<string, number>();

  constructor(seed: number) {
    this.dice = new Dice(seed);
  }

  get record() {
    return this.form.active_record as Record;
  }
  get list() {
    return this.form.get_field_by_name('lines') as One2ManyField;
  }
  private get sale() {
    return server.world.db.get('sale', this.record.id);
  }
  private get stored_lines() {
    return server.world.db.all('sale.line').filter(line => line.sale === this.record.id);
  }

  async start() {
    server.world.reset();
    // Lines are matched by note, so the stored ones need distinct notes. The prefix also lets
    // `compare` leave their prices out.
    for (const line of server.world.db.all('sale.line')) line.note = `stored ${line.id}`;
    this.connection = await signed_in(server.url);
    // Bound before the method is replaced, so that the wrapper can still call the original.
    const dispatch = this.connection.dispatch.bind(this.connection);
    this.connection.dispatch = async (...request) => {
      this.open++;
      try {
        return await dispatch(...request);
      } finally {
        // Counts failed requests down as well. Otherwise `settle` would wait for ever after the
        // first dropped one.
        this.open--;
      }
    };
    this.connection.setRouter({ routes: this.connection.routes, navigate: false });
    this.form = await open_view<FormScreen>(this.connection, 21, { current_search: [['id', '=', 1]] });
    // Turns a move to another record into a search on the same form. A search that fails is
    // ignored here, since lost requests are part of the run.
    this.form.navigate = (_name: string, state: Json) => void this.form.do_search(state).catch(() => {});
    // The widget of the form does the same for each record.
    this.stop = autorun(() => {
      const record = this.form.active_record;
      // The microtask runs outside the tracking of the autorun, so only a change of the active
      // record sets the list up again, not what `initialize` reads.
      if (record) queueMicrotask(() => this.list.initialize(record));
    });
    await this.settle();
    this.know_the_server();
  }
  end() {
    this.stop();
    this.connection.logout();
  }

  async settle() {
    // Three checks in a row, about 2 ms apart, must find nothing open, because one answer can lead
    // to the next request.
    for (let quiet = 0; quiet < 3; ) {
      await pause(2);
      quiet = this.open || this.form.data.loading ? 0 : quiet + 1;
    }
  }
  /** From now on, the person expects what the server has. */
  private know_the_server() {
    this.typed.clear();
    this.lines = new Map(
      this.stored_lines.map(({ note, product, quantity }) => [note, { product, quantity }]),
    );
    this.typed_lines.clear();
  }

  // What a person does

  type() {
    const name = this.dice.pick(['comment', 'comment', 'priority', 'party']);
    let value: Json = `text ${++this.names}`;
    if (name === 'priority') value = this.dice.pick(['low', 'normal', 'urgent']);
    if (name === 'party') value = this.dice.pick(this.customers()).id;
    const field = this.form.get_field_by_name(name)!;
    // A locked field takes no input, so nothing is noted as typed.
    if (field.get_state_attrs(this.record).readonly) return;
    this.log.push(`type ${name} ${value}`);
    field.set_value(name === 'party' ? { id: value, rec_name: `Customer ${value}` } : value, this.record);
    field.custom_on_change({ value, record: this.record });
    // Typing in the same field again replaces the entry and raises `at`, so a save that began
    // earlier no longer removes it.
    this.typed.set(name, { value, at: ++this.typings });
  }
  private customers() {
    return server.world.db.all('party').filter(({ kind, company }) => kind === 'customer' && company === 1);
  }

  async line() {
    if (this.list.get_state_attrs(this.record).readonly) return;
    const rows = this.list.getRecords();
    const row = this.dice.chance(0.5) ? undefined : this.dice.pick(rows);
    const note = row ? String(row.get_value('note')) : `line ${++this.names}`;
    const product = this.dice.number(1, 20);
    const quantity = this.dice.number(1, 50);
    // A form left open is not saved with its own button. Its values are expected all the same, and
    // `compare` flushes the form before it reads the rows.
    const leaves_open = this.dice.chance(0.3);
    const end = leaves_open ? ', form left open' : '';
    this.log.push(`${row ? 'edit' : 'add'} "${note}": ${quantity} of ${product}${end}`);
    const member = (leaves_open ? this.list.openMemberForm(row) : this.list.openFormView(row)) as Screen;
    await until(
      () => member.initialized && member.default_save_action && member.active_record,
      'a line form',
    );
    const edited = member.active_record as Record;
    // Typing begins once the defaults are there, so that they can't arrive on top of what was
    // typed.
    if (!row) await until(() => edited.get_value('quantity') !== undefined, 'the defaults of a line');
    const field = (name: string) => member.get_field_by_name(name)!;
    field('note').set_value(note, edited);
    field('quantity').set_value(String(quantity), edited);
    field('product').set_value({ id: product, rec_name: 'Product' }, edited);
    field('product').custom_on_change({ value: product, record: edited });
    if (!leaves_open) expect(await member.default_save_action!.execute([edited])).toBeTruthy();
    // The line is expected in the list from now on. It also counts as unsaved, because closing its
    // form doesn't yet save the sale.
    this.lines.set(note, { product, quantity });
    this.typed_lines.set(note, ++this.typings);
  }

  async save() {
    // Two of the seven choices let the save through untouched. The others make it slow, cut it off
    // or have it refused.
    const fault = this.dice.pick<Partial<Fault> | undefined>([
      undefined,
      undefined,
      { delay: 20 },
      { drop: 'before' },
      // If a new record may exist on the server, the app asks the user. This test has no answer to that.
      { drop: this.record.id > 0 ? 'after' : 'before' },
      { error: 'Not now' },
      { status: 500 },
    ]);
    this.log.push(`save ${JSON.stringify(fault) ?? ''}`);
    if (fault) server.world.faults.add({ path: '/data/save', times: 1, ...fault });
    // Rolled apart from the fault above, so a save can succeed while a read that follows it is
    // lost.
    if (this.dice.chance(0.2)) server.world.faults.add({ path: '/data/get', times: 1, drop: 'before' });
    // Anything typed while the save runs gets a higher number. If this is 7, a text typed
    // meanwhile has 8 and stays in `typed` after `saved(7)`.
    const sent_at = this.typings;
    const saving = this.form.save_active_record({ with_childs: true });
    if (this.dice.chance(0.5)) {
      await pause(this.dice.number(0, 10));
      this.type();
    }
    const answer = await saving;
    this.log.push(`-> ${answer ? 'saved' : 'not saved'}`);
    // Removes faults that no request has used up, which would otherwise strike in a later step.
    server.world.faults.clear();
    if (answer) this.saved(sent_at);
  }
  private saved(up_to: number) {
    // A map may lose entries while it is being looped over, so no copy is needed.
    for (const [name, { at }] of this.typed) if (at <= up_to) this.typed.delete(name);
    for (const [note, at] of this.typed_lines) if (at <= up_to) this.typed_lines.delete(note);
  }

  /** True if the save before an action was refused, such as that of an urgent sale without a delivery date. */
  private was_refused(sent_at: number): boolean {
    // A field that was typed before the action and is still marked as changed can't have been
    // saved.
    return [...this.typed].some(([name, { at }]) => at <= sent_at && !!this.record._changed[name]);
  }

  async refresh() {
    const cut = this.dice.chance(0.2);
    this.log.push(`others reload the form${cut ? ', without a connection' : ''}`);
    if (cut) server.world.faults.add({ path: '/data/get', times: 1, drop: 'before' });
    // The reload may fail, and what was typed before or during it must survive in both cases. That
    // is why nothing is taken out of `typed` here.
    const reloading = this.form.reload_after_workflow().catch(() => {});
    if (this.dice.chance(0.5)) this.type();
    await reloading;
    server.world.faults.clear();
  }

  /** Presses a button that calls a method of the server. */
  async press() {
    const name = this.dice.pick(['mark_urgent', 'apply_discount']);
    const cut = this.dice.chance(0.3);
    this.log.push(`press ${name}${cut ? ', without a connection' : ''}`);
    const path = name === 'mark_urgent' ? '/actions/method/*' : '/actions/classmethod';
    if (cut) server.world.faults.add({ path, times: 1, drop: 'before' });
    const sent_at = this.typings;
    // Found only if the form has an action of that name. Otherwise the name is called as a method
    // on the record.
    const discount = this.form.actions.find(action => action.name === name);
    const work = discount ? discount.execute([this.record]) : this.form.run_method(name, this.record);
    if (this.dice.chance(0.4)) {
      await pause(this.dice.number(0, 10));
      this.type();
    }
    const answer = await work;
    server.world.faults.clear();
    this.log.push(`-> ${answer ? 'done' : 'not done'}`);
    // The save before the action can succeed even if the action itself fails. Without an answer,
    // the edits therefore count as saved unless one of them is still marked as changed.
    if (answer || !this.was_refused(sent_at)) this.saved(sent_at);
    if (!answer || discount) return;
    expect(this.sale!.priority).toBe('urgent');
    // The sale was saved before the method, which has then changed the priority.
    if (!this.record._changed.priority) this.typed.delete('priority');
  }

  /** Confirms a sale: a check runs in the background, then a person gives a reason. */
  async confirm() {
    const workflow = this.form.workflow;
    const button = workflow && workflow.visible_buttons.find(({ name }) => name === 'confirm');
    if (!button || this.record.id <= 0 || !this.lines.size) return;
    this.log.push('confirm');
    // The form of the step only opens when no other dialog is open.
    this.list.flush_open_form();
    this.list.return_to_list();
    const sent_at = this.typings;
    await (button.custom_action as Json).execute([this.record]);
    // Kept apart from the form, so that `state` goes on asking for the same sale.
    const { id } = this.record;
    const state = () => server.world.db.get('sale', id)!.state;
    this.saved(sent_at);
    expect([state(), this.record._readonly]).toEqual(['checking', true]);
    // Reading the sale again must not lift the lock while the check is still running.
    if (this.dice.chance(0.5)) await this.form.reload_after_workflow();
    expect(this.record._readonly).toBe(true);
    const passes = this.dice.chance(0.7);
    // The party's credit limit decides the check: 1e9 lets it pass and 0 makes it fail. It must be
    // set before the workflows settle.
    server.world.db.get('party', this.sale!.party)!.credit_limit = passes ? 1e9 : 0;
    server.world.workflows.settle();
    const step = () => this.form.current_modals[0];
    // A check that passes opens the form for the reason. One that fails opens nothing and unlocks
    // the sale.
    await until(
      () => (passes ? step()?.active_record && step()?.initialized : !this.record._readonly),
      'the check',
    );
    await this.settle();
    if (passes) {
      const form = step()!;
      (form.active_record as Record).set_value('reason', 'A good customer');
      const [approve] = form.workflow ? form.workflow.buttons : [];
      const submit = () => (approve!.custom_action as Json).execute([]);
      if (this.dice.chance(0.3)) {
        server.world.faults.add({ path: '/workflow/human_input/*', drop: 'before', times: 1 });
        // When the request is cut off, the action answers false and the same form stays open, so
        // the reason is still there for the second attempt.
        expect([await submit(), step()]).toEqual([false, form]);
      }
      await submit();
    }
    await this.settle();
    this.log.push(`-> ${state()}`);
    expect([state(), this.record._readonly]).toEqual([passes ? 'confirmed' : 'draft', false]);
  }

  async delete_line() {
    const rows = this.list.getRecords();
    // With fewer than two rows nothing is deleted, so this step never takes the last line of a
    // sale.
    if (rows.length < 2 || this.list.get_state_attrs(this.record).readonly) return;
    const row = this.dice.pick(rows);
    // The row may be on the server after a save without an answer, and the app doesn't know its id yet.
    if (row.id <= 0 && this.record.work.lost) return;
    const note = String(row.get_value('note'));
    const cut = this.dice.chance(0.2);
    this.log.push(`delete "${note}"${cut ? ', without a connection' : ''}`);
    if (cut) server.world.faults.add({ path: '/data/delete', times: 1, drop: 'before' });
    const is_gone = await this.list.deleteRecords([row], true);
    server.world.faults.clear();
    // After a failed delete the line is still expected, both on the screen and on the server.
    if (!is_gone) return;
    this.lines.delete(note);
    this.typed_lines.delete(note);
  }

  async discard() {
    await this.settle();
    // Defaults alone are discarded without a question.
    if (!has_edits(this.form)) return;
    const choice = this.dice.pick(['Save & refresh', 'Discard & refresh', 'Cancel']);
    this.log.push(`refresh: ${choice}`);
    await this.form.request_reload();
    const dialog = this.connection.notifications.dialog_queue.at(-1)!;
    // Read before the button is pressed, so that `saved` covers just what was typed up to the
    // question.
    const sent_at = this.typings;
    await dialog.actions.find(({ name }) => name === choice)!.callback!();
    dialog.remove?.();
    await this.settle();
    // "Cancel" changes no expectation. Neither does a refused save, because the edits are then
    // still waiting in the form.
    if (choice === 'Save & refresh' && !this.was_refused(sent_at)) this.saved(sent_at);
    if (choice === 'Discard & refresh') this.know_the_server();
  }

  async go_elsewhere() {
    const is_new = this.dice.chance(0.3);
    const id = this.dice.pick([1, 2, 4, 5]);
    this.log.push(`open ${is_new ? 'a new sale' : `sale ${id}`}`);
    if (this.form.is_dirty) {
      const saved = await this.form.save_active_record({ with_childs: true });
      // If the save fails, the person stays on this sale and the edits are still expected.
      if (!saved) return;
    }
    await this.settle();
    // An empty search opens a new sale, while a search by id opens a stored one.
    await this.form.do_search({ current_search: is_new ? [] : [['id', '=', id]] });
    await this.settle();
    // A new sale has no row in the database yet, so this leaves an empty expectation, to which the
    // party is then added.
    this.know_the_server();
    if (!is_new) return;
    this.form.get_field_by_name('party')!.set_value({ id: 1, rec_name: 'Customer' }, this.record);
    this.typed.set('party', { value: 1, at: ++this.typings });
    // An urgent sale needs a delivery date.
    this.form.get_field_by_name('delivery')!.set_value('2026-04-01 10:00:00', this.record);
  }

  async step() {
    // A slow answer may arrive after the answer to a later request.
    const slow = this.dice.pick(['/data/on_change', '/data/get', '/view/default_values']);
    // The delay waits for the first request to that path, which may come in a later step, unless a
    // step clears the faults before.
    if (this.dice.chance(0.3))
      server.world.faults.add({ path: slow, times: 1, delay: this.dice.number(5, 40) });
    const roll = this.dice.next();
    if (roll < 0.3) this.type();
    else if (roll < 0.5) await this.line();
    else if (roll < 0.7) await this.save();
    else if (roll < 0.75) await this.press();
    else if (roll < 0.77) await this.confirm();
    else if (roll < 0.82) await this.delete_line();
    else if (roll < 0.87) await this.discard();
    else if (roll < 0.94) await this.refresh();
    else await this.go_elsewhere();
    // About four steps in ten end without waiting or comparing, so the next one runs into answers
    // that are still open.
    if (this.dice.chance(0.6)) {
      await this.settle();
      this.compare();
    }
  }

  compare() {
    // Brings the values of a line form that was left open into the list, whose rows are read
    // below.
    this.list.flush_open_form();
    const { record, sale } = this;
    for (const [name, { value }] of this.typed) {
      // A save that was waiting has sent this value, too.
      const pending = record._changed[name] || sale?.[name] !== value;
      expect([name, record.get_value(name), record._changed[name]]).toEqual([
        name,
        value,
        pending || undefined,
      ]);
      if (!pending) this.typed.delete(name);
    }
    if (sale) {
      for (const name of ['comment', 'priority', 'party']) {
        // Fields without an open edit must show what the server has, with a missing value counting
        // as null.
        if (!this.typed.has(name))
          expect([name, record.get_value(name) ?? null]).toEqual([name, sale[name] ?? null]);
      }
      const notes = this.stored_lines.map(({ note }) => note);
      // Saving again after a lost answer must not store a line twice. `as_known` would hide that,
      // because it keeps one entry per note.
      expect(notes).toEqual([...new Set(notes)]);
      // The server may lag behind while a line is unsaved, so its lines are compared only when
      // none is waiting. The list on the screen is compared in both cases.
      if (!this.typed_lines.size) expect(as_known(this.stored_lines)).toEqual(this.lines);
    }
    expect(as_known(this.list.getRecords().map(row => row.get_all_values()))).toEqual(this.lines);
    for (const { note, product, price } of this.stored_lines) {
      if (!note.startsWith('stored')) {
        // The steps never type a price, so an added line must have been given the price of its
        // product.
        expect([note, price]).toEqual([note, server.world.db.get('product', product)!.price]);
      }
    }
    // The form must report unsaved edits exactly when some are expected. Sales without an id above
    // 0 are left out.
    if (record.id > 0) expect(this.form.is_dirty).toBe(this.typed.size > 0 || this.typed_lines.size > 0);
  }
}

const as_known = (rows: readonly Json[]) =>
  new Map(rows.map(({ note, product, quantity }) => [note, { product, quantity }]));

/**
 * `SEED=7 SEEDS=1` repeats the run with seed 7 alone. Without them, seeds 1 to 5 run.
 */
const first = Number(process.env.SEED ?? 1);
const count = Number(process.env.SEEDS ?? 5);
test.each(Array.from({ length: count }, (_, at) => first + at))(
  'random work with a failing connection loses nothing, seed %i',
  async seed => {
    const person = new Person(seed);
    await person.start();
    try {
      for (let steps = 0; steps < 25; steps++) await person.step();
    } catch (error) {
      // The log lists the acts in order, followed by the messages that the app showed, so a failed
      // seed can be traced step by step.
      console.log([...person.log, ...snack_texts(person.connection)].join('\n'));
      throw error;
    } finally {
      person.end();
    }
  },
);
