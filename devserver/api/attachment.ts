/*
 * Stores files and notes in two tables, `attachment` and `note`, and lists, counts, edits and
 * removes them. Clients name a view and a record; the view is turned into its model, and rows are
 * kept under model, record number and, if given, field. Handlers that work alike for both tables
 * are made by functions that take the name of the table. The content of a file is kept as base64
 * text in `data` and decoded when it is downloaded or measured.
 */
import type { Row } from '../db/model.ts';
import { type Call, file, not_found, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { view_of } from '../views/index.ts';
import { read_file } from './rows.ts';

/** The record that a file or a note belongs to, and the field if it was added to a single one. */
interface Place {
  model: string;
  record: number;
  field?: number | null;
}

/**
 * Without a place the row belongs to no record yet, as for files from `upload`. The place is
 * spread after the content, so its keys win.
 */
function add({ world }: Call, values: Values, place?: Place): Row {
  const { name, ...content } = read_file(values);
  return world.db.insert('attachment', { ...content, ...place, filename: name });
}

/**
 * Replaces the content with its size in bytes, which keeps lists small: the base64 text `SGk=`
 * gives 2. Notes have no `data` and get no size; they are named by `name`, as they lack a
 * `filename`.
 */
const shown = ({ data, ...row }: Row) => ({
  ...row,
  ...(data && { size: Buffer.from(data, 'base64').length }),
  rec_name: row.filename ?? row.name,
});

function of_view({ params, args }: Call): Place {
  return {
    model: view_of(params.view)?.model ?? '',
    record: Number(params.record),
    field: args.related_field || null,
  };
}

function counts({ world, params }: Call) {
  const view = view_of(params.view);
  // Used for both tables, so files and notes are counted by the same rules.
  const count = (table: string) => {
    const own = world.db
      .all(table)
      .filter(row => row.model === view?.model && row.record === Number(params.record));
    const by_name: { [name: string]: number } = {};
    for (const row of own) {
      // Rows that belong to the whole record, or to a field the view doesn't have, count in
      // `total` only. Three files, one of them on the field `photo`, give a total of 3 and `photo:
      // 1`.
      const name = view?.fields.find(field => field.id === Number(row.field))?.original_name;
      if (name) by_name[name] = (by_name[name] ?? 0) + 1;
    }
    return { total: own.length, by_name };
  };
  return { attachments: count('attachment'), notes: count('note') };
}

function of_records(table: string) {
  return ({ world, params }: Call) => {
    const model = view_of(params.view)?.model;
    // `includes` compares strictly, so the ids have to be numbers, as `record` is.
    const ids = structured<number[]>(params.ids, []);
    return world.db
      .all(table)
      .filter(row => row.model === model && ids.includes(row.record))
      .map(shown);
  };
}

function edit(table: string) {
  return ({ world, params, args }: Call) => {
    const row = world.db.get(table, params.id);
    if (!row) throw not_found();
    // Drops the id, so that an edit can't give the row another one, and `_user_context`, which is
    // not stored.
    const { id: _id, _user_context, ...values } = args;
    return shown(Object.assign(row, values));
  };
}

function remove(table: string) {
  return ({ world, params }: Call) => {
    if (!world.db.get(table, params.id)) throw not_found();
    world.db.remove(table, Number(params.id));
  };
}

/**
 * Stores the files without a place and returns their ids. The view is only checked for existence.
 */
function upload(call: Call) {
  if (!view_of(call.args.view_id)) throw not_found('No such view');
  const files = structured<Values[]>(call.args.files, []).map(each => add(call, each));
  return { attachments: files.map(({ id, filename }) => ({ id, filename, rec_name: filename })) };
}

/** Adds a comment to a record or to one of its fields. It is stored as a note. */
function comment({ world, session, args }: Call) {
  const { view_id, record_id, body, label, related_field } = args;
  // The name of a comment is that of the signed-in user, not one from the request. Its text goes
  // into `description` and its label into `category`, where notes keep them too.
  const note = world.db.insert('note', {
    model: view_of(view_id)?.model,
    record: Number(record_id),
    field: related_field ?? null,
    name: session.user.name,
    description: body,
    category: label ?? null,
  });
  return { id: note.id };
}

const labels = [
  { id: 1, name: 'Question', color: '#1f5fa8' },
  { id: 2, name: 'Problem', color: '#b3261e' },
];

export const attachment_routes = [
  ...routes({
    'GET /attachment/count/:view/:record': counts,
    'GET /attachment/list/:view/:ids': of_records('attachment'),
    'GET /attachment/notes/:view/:ids': of_records('note'),
    'GET /attachment/note_categories/:view': () => labels,
    'GET /attachment/:id': ({ world, params }) => {
      const row = world.db.get('attachment', params.id);
      if (!row) throw not_found('No such file');
      return file(row.filename, row.type, Buffer.from(row.data, 'base64'));
    },
    'POST /attachment/add/:view/:record': call => add(call, call.args, of_view(call)).id,
    'POST /attachment/field_upload': upload,
    'DELETE /attachment/field_upload/:id': remove('attachment'),
    'POST /attachment/edit/:id': edit('attachment'),
    'DELETE /attachment/delete/:id': remove('attachment'),
    'POST /attachment/add_note/:view/:record': call => {
      // Takes just these three values, so the body can't replace the model or record that the path
      // gives.
      const { name, description, category } = call.args;
      return call.world.db.insert('note', { ...of_view(call), name, description, category }).id;
    },
    'POST /attachment/edit_note/:id': edit('note'),
    'DELETE /attachment/delete_note/:id': remove('note'),
    'POST /attachment/note_category': ({ args }) => ({
      id: labels.length + 1,
      name: String(args.name),
      color: args.color || '#6b7680',
    }),
    'GET /record/comment_labels': () => labels,
    'POST /record/comments': comment,
  }),
  ...routes(
    {
      'POST /attachment/add_by_model/:model/:record': call =>
        add(call, call.args, { model: call.params.model!, record: Number(call.params.record) }).id,
    },
    true,
  ),
];
