/*
 * Checks that a photo reaches the record a form shows now, even if the camera was opened for an
 * earlier object of the same record.
 */
import { expect, test, vi } from 'vitest';
import type { BinaryField } from '../../../core/fields/binary';
import type { Record } from '../../../core/records/record/record';
import { replace_record } from '../../../core/records/record/replacing';
import { connection, open_view, with_server } from '../../../core/screens/testing';
import { store_photo } from './photos';

// Vitest moves these mocks above the imports, so `photos` loads without the device modules.
vi.mock('../../host/permissions', () => ({}));
vi.mock('../../host/refused-access', () => ({}));
vi.mock('../../host/files', () => ({ read_file: async () => ({ data: 'cGhvdG8=', size: 5 }) }));

with_server();

test('stores a photo in the current record when that was reloaded while the camera was open', async () => {
  const { id } = connection.routes.find(({ name }) => name === 'Every kind of field')!;
  const list = await open_view(connection, id);
  const form = await open_view(connection, list.default_open_view_id as number, {
    current_search: [['id', '=', 1]],
  });
  const record = form.active_record as Record;
  const field = form.get_field_by_name('file') as BinaryField;
  // From here the form holds `again`, while the camera's target below still names the old
  // `record`.
  const again = replace_record(form, record, { ...record._values });
  expect(await store_photo({ field, record }, 'data:image/png;base64,cGhvdG8=')).toBe(true);
  // A change in the old record alone would leave this one without `file`.
  expect(again._changed).toHaveProperty('file');
});
