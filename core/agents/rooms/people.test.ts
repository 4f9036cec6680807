import { expect, test } from 'vitest';
import type { Connection } from '../../session/connection/connection';
import { tell_colleagues } from './people';

const connection = { user_context: { base_values: { id: 1, name: 'Ana Weller' } } } as unknown as Connection;
const said = (role: string, author_name: string) => ({ kind: 'human', role, author_name, content: 'Hello' });

test('a message of the reader stays their own where the room has another name for them and its people are unknown', () => {
  const rows = [said('user', 'Ana'), said('assistant', 'Ben Tanaka')];
  const is_colleague = tell_colleagues(rows, undefined, connection);
  expect(rows.map(is_colleague)).toEqual([false, false]);
});
