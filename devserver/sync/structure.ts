/*
 * Builds the documents with which a user's database starts: design documents that are the same for
 * everyone, and documents made for this user's role, language and company. The latter describe the
 * offline views with their fields and actions, the menu, the user's context and the theme. They
 * are linked by ids alone: a field or an action names its view in `view`, and the map functions of
 * the design documents index them by it.
 */
import { theme } from '../api/theme.ts';
import type { User } from '../data/users.ts';
import type { Values } from '../http.ts';
import { translated, views } from '../views/index.ts';
import { is_offline, menu_of } from '../views/menu.ts';
import type { World } from '../world.ts';

/** Design documents of the databases, with their functions as text. */
const design = (name: string, parts: Values) => ({ _id: `_design/${name}`, ...parts });
/**
 * Each function is text that runs inside the database, so it can't use anything from this module.
 * The `new` view emits whatever is neither "done" nor "stored", so a transaction that `carry_out`
 * has refused still appears in it. The `structure` filter passes design documents without a look
 * at roles, and compares roles as text, because query parameters are text.
 */
const designs = [
  design('fields', {
    views: {
      by_view: {
        map: "function (doc) { if (doc._id.indexOf('fields:') === 0) emit([doc.view, doc.sequence], null); }",
      },
      field_by_name: {
        map: "function (doc) { if (doc._id.indexOf('fields:') === 0) emit([doc.view, doc.name], doc.type); }",
      },
    },
  }),
  design('actions', {
    views: {
      by_view: {
        map: "function (doc) { if (doc._id.indexOf('actions:') === 0) emit(doc.view, null); }",
      },
    },
  }),
  design('pending_transactions', {
    views: {
      new: {
        map: "function (doc) { if (doc.doc_type === 'pending_transaction' && doc.status !== 'done' && doc.status !== 'stored') emit(doc.created_at, null); }",
      },
      done_ids: {
        map: "function (doc) { if (doc.doc_type === 'pending_transaction' && (doc.status === 'done' || doc.status === 'stored')) emit(doc._id, doc); }",
      },
    },
  }),
  design('structure', {
    filters: {
      get: "function (doc, req) { return doc._id.indexOf('_design/') === 0 || (!!doc.roles && doc.roles.map(String).indexOf(String(req.query.role_id)) >= 0); }",
    },
  }),
  design('pending_transactions_filter', {
    filters: {
      by_user:
        "function (doc, req) { return doc.doc_type === 'pending_transaction' && String(doc.user) === String(req.query.user); }",
    },
  }),
];

/** The documents that let a user's device show its views while it is offline. */
export function structure_of(world: World, user: User): Values[] {
  const { role, lang, company } = world.setting(user);
  const session = { token: '', user, role, lang, company };
  const menu = menu_of(session, 'native');
  // Only the ids come from `views`. The content comes from `world.designs`, which must know each
  // of these ids.
  const shown = [...views.values()]
    .filter(view => is_offline(view, user))
    .map(({ id }) => world.designs.view(id)!);
  const documents = [
    ...shown.flatMap(({ id, model, fields, actions }) => [
      { _id: `views:${id}` },
      ...fields.map(field => {
        // `build` deletes `target` from the fields of a view, so it is read from the model again
        // and sent as `target_model`. Fields without a target don't get the key.
        const target = world.db.model(model)?.fields[field.name]?.target;
        return { _id: `fields:${field.id}`, view: id, ...field, ...(target && { target_model: target }) };
      }),
      ...actions.map(action => ({ _id: `actions:${action.id}`, view: id, ...action })),
    ]),
    { _id: `roles:${role}`, ...menu },
    { _id: 'user:context', ...world.context(user) },
    { _id: 'theme:1', ...theme, type: 'theme', is_default: true },
  ];
  // The `structure` filter holds back a document without `roles`, so each one gets them here. The
  // design documents stay out of this step and of the translation.
  return [...designs, ...translated(documents, lang).map(document => ({ ...document, roles: [role] }))];
}
