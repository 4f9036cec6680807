import type { FieldDefinition } from '../../fields/types';
import type { RecordId } from '../../records/types';
import { is_object } from '../../session/requests/answers';
import type { OfflineArgs } from '../../session/services';
import type { Database } from '../database';
import { documents_of, ids_of, read_document } from '../documents';

const prefix = 'extra_fields';

/** The answer for one record and view: lists of fields, by the id of the field that contains them. */
interface Described {
  answer: { [field_id: string]: FieldDefinition[] | null };
}

/**
 * Keeps the last description of the fields that depend on a record, such as the questions of a questionnaire. They lie
 * beside the copies of the records, because each company has its own.
 */
export class ExtraFields {
  constructor(private readonly store: Database) {}

  private key_of({ view_id, record }: OfflineArgs): string {
    return `${prefix}:${this.store.model_of_route(view_id)}:${record}:${view_id}`;
  }

  async get(args: OfflineArgs): Promise<unknown> {
    return (await read_document<Described>(this.store.records, this.key_of(args))).answer;
  }

  async keep(args: OfflineArgs, answer: unknown): Promise<void> {
    // New records share their ids, and the server doesn't know them yet.
    const is_known = Number(args.record) > 0 && this.store.model_of_route(args.view_id);
    if (!is_known || !is_object(answer) || answer.error) return;
    const { records } = this.store;
    const _id = this.key_of(args);
    await this.store.exclusively(async () => {
      const former = await read_document(records, _id);
      if (JSON.stringify(former.answer) !== JSON.stringify(answer))
        await records.put({ ...former, _id, answer });
    });
  }

  /** The fields that depend on this record, in all views. */
  async of(model: string, id: RecordId): Promise<FieldDefinition[]> {
    const all = await documents_of<Described>(this.store.records, `${prefix}:${model}:${id}`);
    return all.flatMap(({ answer }) => Object.values(answer).flatMap(fields => fields ?? []));
  }

  /** Removes the descriptions for records that the device no longer has. */
  async tidy(model: string, copies: ReadonlyMap<string, unknown>): Promise<void> {
    const { records } = this.store;
    const { rows } = await records.allDocs(ids_of(`${prefix}:${model}`));
    const gone = rows.filter(({ id }) => !copies.has(`${model}:${id.split(':')[2]}`));
    await records.bulkDocs(gone.map(({ id, value }) => ({ _id: id, _rev: value!.rev, _deleted: true })));
  }
}
