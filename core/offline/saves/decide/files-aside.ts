import type { Database } from '../../database';
import { type RecordOfFile, unsent_files } from '../../unsent-files';
import { noted } from '../lines';
import type { Save } from './plan';

/** Adds the copies to which the record of a file refers. After a start, they are needed before the device knows its models. */
export async function note_links(store: Database, record: RecordOfFile): Promise<void> {
  const { note } = await noted(store, [{ model: record.model, values: { id: record.id } }], {});
  Object.assign(record, { links: note.links, owners: note.owners });
}

/**
 * The files that were put aside, which don't travel with the saves. The server may take none once their record is closed, so
 * the plan sees each as a photo that doesn't get over the line. It comes before all saves: what closes the record waits for
 * it, and no refused save takes it in.
 */
export async function files_aside(store: Database): Promise<Save[]> {
  const files = await unsent_files(store.connection, store.user).all();
  return files.flatMap(({ key: id, record }, at): Save[] => {
    if (!record) return [];
    const copy = store.get_record_id(record.model, record.id);
    // Photos of saves leave one after the other, the smallest first. They needn't wait for this one.
    const values = new Map([[id, Number.POSITIVE_INFINITY]]);
    const none = { closing: new Map(), makes: [], names: new Map() };
    const { links = [], owners = [] } = record;
    const place = { record: copy, copies: [copy], links, owners };
    return [{ id, state: 'broken', at, saved_at: id, values, is_photo: true, ...place, ...none }];
  });
}
