import { expect, test, vi } from 'vitest';
import type { Connection } from '../../session/connection/connection';
import { LongReads } from './portions';

const rows = (count: number) => Array.from({ length: count }, (_, at) => ({ id: at + 1 }));
const ids = (count: number) => rows(count).map(({ id }) => id);
const page_of = <T>(all: T[], { limit, offset }: { limit?: number | null; offset?: number | null }) =>
  all.slice(offset!, offset! + limit!);

test('rows that leave the list between two portions hide no others', async () => {
  const list = rows(400);
  const read = vi.fn(async page => {
    const found = page_of(list, page);
    list.splice(0, 3);
    return found;
  });
  expect(await new LongReads({ reading: 0 } as Connection).read(read)).toEqual(ids(400));
  expect(read.mock.calls.length).toBeGreaterThan(1);
});

test.each([50, 51, 3000])(
  'a server that ignores the limit is asked once or twice for %i rows',
  async count => {
    const read = vi.fn(async () => rows(count));
    expect(await new LongReads({ reading: 0 } as Connection).read(read)).toEqual(ids(count));
    expect(read.mock.calls.length).toBeLessThan(3);
  },
);

test('waits for what the user reads, on a slow line before each portion', async () => {
  vi.useFakeTimers();
  try {
    const connection = { reading: 0 } as Connection;
    const sizes: number[] = [];
    const load = new LongReads(connection).read(async page => {
      expect(connection.reading).toBe(0);
      // 70 rows in a second, after a tenth of a second for any answer.
      await new Promise(resolve => setTimeout(resolve, 100 + (page.limit! * 1000) / 70));
      sizes.push(page.limit!);
      connection.reading = 1;
      setTimeout(() => {
        connection.reading = 0;
      }, 5000);
      return page_of(rows(2000), page);
    });
    await vi.runAllTimersAsync();
    expect(await load).toEqual(ids(2000));
    expect(Math.max(...sizes)).toBeLessThan(150);
  } finally {
    vi.useRealTimers();
  }
});
