import { when } from 'mobx';
import http_adapter from 'pouchdb-adapter-http';
import memory_adapter from 'pouchdb-adapter-memory';
import PouchDB from 'pouchdb-core';
import replication from 'pouchdb-replication';
import { afterEach, beforeEach } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import { declare_environment } from '../expr/environment';
import { Connection } from '../session/connection/connection';
import { NotificationManager } from '../session/notices/snacks';
import { register_native_store } from '../session/storage';
import { MemoryStore } from '../session/testing';
import { change_delays } from '../testing';
import type { Database } from './database';
import type { DocumentsClass } from './documents';

const Documents = PouchDB.plugin(memory_adapter).plugin(http_adapter).plugin(replication);
let phones = 0;

/** The databases of one phone, in memory. They outlive the connections to them. */
function databases_of(phone: Phone, prefix: string): DocumentsClass {
  return function open(name: string, options: object) {
    const db = new Documents(name.startsWith('http') ? name : prefix + name, options);
    const write = db.bulkDocs;
    db.bulkDocs = (...args: unknown[]) => {
      if (phone.may_write()) return Reflect.apply(write, db, args);
      const error = new Error('The app has ended');
      const done = args.at(-1);
      return typeof done === 'function' ? done(error) : Promise.reject(error);
    };
    return db;
  } as unknown as DocumentsClass;
}

/** A phone with its own storage. Tests sign in on it, switch its network off, and close and open the app. */
export class Phone {
  readonly storage = new MemoryStore();
  connected = true;
  is_broken = false;
  /** Loading the database waits for this. */
  gate: Promise<unknown> = Promise.resolve();
  connection!: Connection;
  readonly Database = databases_of(this, `phone-${++phones}-`);
  /** How many writes the app can still do before it ends. */
  private writes_left = Number.POSITIVE_INFINITY;

  constructor(private readonly url: string) {}

  get store(): Database {
    return this.connection.db_handler as Database;
  }

  end_after(writes: number) {
    this.writes_left = writes;
  }
  may_write(): boolean {
    return this.writes_left-- > 0;
  }
  get has_ended(): boolean {
    return this.writes_left < 0;
  }

  async open_app() {
    this.writes_left = Number.POSITIVE_INFINITY;
    declare_environment('native');
    register_native_store(this.storage);
    const info = { api_path: `${this.url}/app/v1` };
    this.connection = new Connection(new NotificationManager(), info, async () => {
      await this.gate;
      if (this.is_broken) throw new Error('The disk is full');
      return this.Database;
    });
    this.connection.setStatusGetter(async () => this.connected);
    await this.connection.start();
  }
  async sign_in(email: string) {
    if (!this.connection) await this.open_app();
    if (!(await this.connection.login({ email, password: 'demo' }))) throw new Error(`${email} was refused`);
  }
  /** Signs in, and waits until everything needed offline is on the device. */
  async get_ready(email = 'eva@example.com') {
    await this.sign_in(email);
    await when(() => !!this.store?.last_sync?.includes('GMT'));
    // The first load still ends then. A test that asks for a load would be given that one.
    await this.store.populating;
  }
  async close_app() {
    await this.store?.close();
  }
  network(connected: boolean) {
    this.connected = connected;
    this.connection.setOfflineMode(!connected);
  }
}

/** Lets the app try again after a twentieth of its pauses. All timeouts are longer, and stay as they are. */
export function with_short_pauses() {
  let clock: ReturnType<typeof change_delays>;
  beforeEach(() => {
    clock = change_delays(delay => (delay > 500 && delay <= 3000 ? delay / 20 : delay));
  });
  afterEach(() => clock.mockRestore());
}

export let server: DevServer;
export let phone: Phone;

/** Gives each test a server of its own, and a phone that has everything it needs offline. */
export function with_phone() {
  with_short_pauses();
  beforeEach(async () => {
    server = await start_server({ today: '2026-03-10' });
    phone = new Phone(server.url);
    await phone.get_ready();
  });
  afterEach(async () => {
    await phone.close_app();
    await server.close();
  });
}

/** Saves, and breaks the connection before the answer. If it broke earlier, the device would keep the save. */
export async function lose_answer({ world }: DevServer, save: () => Promise<unknown>) {
  const lost = world.faults.hold({ path: '/data/save', drop: 'after' });
  const saving = save();
  await lost.ready;
  world.faults.add({ path: '*', drop: 'before' });
  lost.release();
  await saving;
}
