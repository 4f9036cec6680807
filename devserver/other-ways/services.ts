/*
 * Reshapes answers by route, mostly by putting a bare value or an empty response in place of the
 * given answer. Where the content matters, it is rewritten instead: notifications get nulls and
 * text dates, and attachment counts are keyed by field id.
 */
import { Answer, type Values } from '../http.ts';
import { view_of } from '../views/index.ts';
import type { OtherWays } from './index.ts';

/** Some servers report success with an empty response, others with `true`. */
const nothing = () => new Answer(204, undefined);
/**
 * Takes no argument, so the content of the given answer is dropped.
 */
const done = () => true;

/** Responses about notifications, files, actions and chats as some servers send them. */
export const services: OtherWays = {
  'GET /notifications': ({ notifications, ...answer }) => ({
    ...answer,
    notifications: notifications.map((entry: Values) => ({
      reference: null,
      metadata: null,
      ...entry,
      body: entry.body || null,
      created_at: String(entry.created_at),
    })),
  }),
  'POST /notifications/:id/read': done,
  'POST /notifications/read-all': done,

  'GET /attachment/count/:view/:record': ({ attachments, notes }, { params }) => {
    // Counts come in by the field's `original_name` and go out by its id. If the field `photo` has
    // id 12, `{ total: 3, by_name: { photo: 3 } }` becomes `{ total: 3, fields: { 12: 3 } }`. The
    // view and each named field must exist: `!` checks nothing at run time, so a missing one
    // throws.
    const by_id = ({ total, by_name }: Values) => ({
      total,
      fields: Object.fromEntries(
        Object.entries(by_name).map(([name, count]) => [
          view_of(params.view)!.fields.find(field => field.original_name === name)!.id,
          count,
        ]),
      ),
    });
    return { attachments: by_id(attachments), notes: by_id(notes) };
  },
  'POST /attachment/add/:view/:record': done,
  'POST /attachment/add_by_model/:model/:record': String,
  'POST /attachment/add_note/:view/:record': done,
  'POST /attachment/edit/:id': nothing,
  'POST /attachment/edit_note/:id': nothing,
  'POST /record/comments': () => new Answer(201, undefined),

  'POST /actions/batch_update': done,
  'POST /actions/custom_action': done,
  'PUT /actions/custom_action': done,
  'PATCH /actions/custom_action': done,
  'POST /actions/send_mail': done,
  'POST /data/reorder': nothing,
  'POST /workflow/human_input/:token/cancel': nothing,

  'PATCH /chat/sessions/:uuid': nothing,
  'DELETE /chat/sessions/:uuid': () => new Answer(200, undefined),
  'POST /chat/sessions/:uuid/archive': nothing,
  'POST /chat/sessions/:uuid/read': nothing,
  'POST /chat/rooms/:uuid/participants': nothing,
  'POST /chat/rooms/:uuid/plan_action': nothing,
  'POST /chat/rooms/:uuid/attachments': ({ id }) => id,
  'DELETE /ai/sessions/:uuid': nothing,
  'POST /ai/sessions/:uuid/cancel': done,
  'POST /ai/background-tasks/:task/cancel': nothing,
};
