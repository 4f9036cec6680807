import { read_json } from '../../expr/common/json';
import type { Connection } from '../../session/connection/connection';
import { is_object } from '../../session/requests/answers';

/** How much work waits on this device, by user. The next user is told that there is some, but not what. */
const entry = 'brimora_waiting_work';
let writing: Promise<unknown> = Promise.resolve();

async function read(connection: Connection, key: string): Promise<{ [person: string]: unknown }> {
  const counts = read_json((await connection.storage.getItem(key)) || '');
  return is_object(counts) ? counts : {};
}

export function note_waiting(connection: Connection, person: unknown, count: number): Promise<unknown> {
  const key = connection.storageKey(entry);
  const written = writing.then(async () => {
    const counts = await read(connection, key);
    if ((counts[String(person)] ?? 0) === count) return;
    await connection.storage.setItem(key, JSON.stringify({ ...counts, [String(person)]: count }));
  });
  // A failed write must not prevent the next one.
  writing = written.catch(error => console.warn('The device could not note what waits', String(error)));
  return writing;
}

export async function others_wait(connection: Connection, person: unknown): Promise<boolean> {
  const counts = await read(connection, connection.storageKey(entry));
  return Object.entries(counts).some(([id, count]) => id !== String(person) && Number(count) > 0);
}
