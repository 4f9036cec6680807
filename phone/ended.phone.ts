/*
 * Runs a tiny app on the simulated phone and restarts it in the middle of its work, to prove that
 * nothing of the ended life goes on. Everything the app does ends in a request to a local server,
 * and the test judges by the bodies collected there.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { Phone } from './phone.ts';

/** On each event "work", this app uses its timers, its database and the network. */
const app = `
  const db = __OPSQLiteProxy.open({ name: 'notes' });
  const ready = db.execute('CREATE TABLE IF NOT EXISTS notes (life)');
  let requests = 0;
  async function work(url, life) {
    const send = said =>
      __turboModuleProxy('Networking').sendRequest('POST', url, ++requests, [], { string: said }, 'text', false, 0);
    await ready;
    setTimeout(() => send(life + ' timer'));
    send(life + ' request');
    db.execute('INSERT INTO notes VALUES (?)', [life]);
    const { rawRows } = await db.execute('SELECT life FROM notes');
    send('notes: ' + rawRows);
  }
  RN$registerCallableModule('RCTDeviceEventEmitter', () => ({ emit: (event, ...values) => event === 'work' && work(...values) }));
  globalThis.RN$AppRegistry = { runApplication() {} };
`;

test('an ended app can no longer use its timers, its database or the network', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'phone-'));
  writeFileSync(path.join(folder, 'app.js'), app);
  const heard: string[] = [];
  const server = createServer(async (request, response) => {
    heard.push(await text(request));
    response.end();
  });
  const phone = new Phone('android', folder);
  try {
    // Port 0 lets the system choose a free one, which is known only after "listening".
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    await phone.start();
    const work = async (life: string) => {
      phone.emit('work', url, life);
      // The notes are sent last, after the insert and the select. The rows join to "notes: first",
      // and after the restart to "notes: first,last", so the end of the text names the current
      // life.
      await phone.until(() => heard.some(each => each.startsWith('notes') && each.endsWith(life)), 'notes');
    };
    await work('first');
    // Not awaited, so the restart interrupts this work.
    phone.emit('work', url, 'ended');
    await phone.restart();
    await work('last');
    // Covers all three ways: a late timer or request would carry the word itself, and a late
    // insert would show up among the notes of "last".
    expect(heard.filter(each => each.includes('ended'))).toEqual([]);
  } finally {
    phone.stop();
    server.close();
    rmSync(folder, { recursive: true });
  }
});
