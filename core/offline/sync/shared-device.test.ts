import { expect, test, vi } from 'vitest';
import type { Connection } from '../../session/connection/connection';
import { MemoryStore } from '../../session/testing';
import { note_waiting, others_wait } from './shared-device';

test('notes waiting work the next time after the device was full', async () => {
  const storage = new MemoryStore();
  const connection = { storage, storageKey: (key: string) => key } as unknown as Connection;
  vi.spyOn(storage, 'setItem').mockRejectedValueOnce(new Error('The disk is full'));
  await note_waiting(connection, 1, 2);
  expect(await others_wait(connection, 5)).toBe(false);
  await note_waiting(connection, 1, 3);
  expect(await others_wait(connection, 5)).toBe(true);
});
