import { declare_environment } from '../expr/environment';
import { Connection } from './connection/connection';
import { NotificationManager } from './notices/snacks';
import { type NativeStore, register_native_store } from './storage';

/** The phone's store, in memory. A test can make it slow. */
export class MemoryStore implements NativeStore {
  readonly entries = new Map<string, string>();
  /** Every read waits for this. */
  gate: Promise<unknown> = Promise.resolve();

  async getItem(key: string) {
    await this.gate;
    return this.entries.get(key) ?? null;
  }
  async setItem(key: string, value: string) {
    this.entries.set(key, value);
  }
  async removeItem(key: string) {
    this.entries.delete(key);
  }
}

/** A connection as the phone has it, to the server at `url`. */
export function new_connection(url: string, store = new MemoryStore()) {
  declare_environment('native');
  register_native_store(store);
  return new Connection(new NotificationManager(), { api_path: `${url}/app/v1` });
}

/** Like `new_connection`, after it has read the device. */
export async function phone_connection(url: string, store?: MemoryStore) {
  const connection = new_connection(url, store);
  await connection.start();
  return connection;
}

/** Like `phone_connection`, signed in and with its routes loaded. */
export async function signed_in(url: string, email = 'ana@example.com', store?: MemoryStore) {
  const connection = await phone_connection(url, store);
  if (!(await connection.login({ email, password: 'demo' }))) throw new Error(`${email} could not sign in`);
  return connection;
}

export const snack_texts = (connection: Connection) =>
  connection.notifications.snack_queue.map(snack => snack.message);

/** Stands in for the `FileReader` of hosts, which Node.js lacks. */
export class NodeFileReader {
  result = '';
  onload = () => {};
  async readAsDataURL(file: Blob) {
    this.result = `data:${file.type.split(';')[0]};base64,${Buffer.from(await file.arrayBuffer()).toString('base64')}`;
    this.onload();
  }
}
