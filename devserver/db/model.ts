import type { Values } from '../http.ts';
import type { Session } from '../world.ts';
import type { Db } from './db.ts';

export type Row = Values & { id: number };

/** One field of a model. View descriptions contain its members, except those that only the server uses. */
export interface ModelField extends Values {
  type: string;
  description: string;
  /** Model that a relation points to. */
  target?: string;
  /** For a list of child rows: the target's field that links each row back to this record. */
  back?: string;
  /** For an extra field that only some records have: the "dynamic_one2many" field under which clients get it. */
  part_of?: string;
  /** Computes the value at each read, also from values that the user is still editing. It isn't stored. */
  compute?(row: Values, db: Db): unknown;
}

export interface Context {
  db: Db;
  session: Session;
}

export interface Model {
  name: string;
  label: string;
  /** The field that names a record, or a function that builds the name. */
  rec_name: string | ((row: Values, db: Db) => string);
  /** Each row belongs to one company, and users see only the rows of the company they work in. */
  by_company?: boolean;
  fields: { [name: string]: ModelField };
  /** The order of lists that the user hasn't sorted. */
  order?: [field: string, direction: string][];
  /** The first new record gets the id after this one. The default is 0. */
  last_id?: number;
  /** Style of a row in lists, as an object of style members. */
  row_style?(row: Row): Values | undefined;
  defaults?(context: Context): Values;
  /** Values to set after the user has changed some fields. The server adds the computed fields itself. */
  on_change?(values: Values, changed: string[], db: Db): Values;
  /** The errors of a record that is about to be saved, by field name. */
  check?(row: Row, before: Row | undefined, db: Db): Values;
  /** Completes a record that has just got its id. */
  created?(row: Row): void;
  /** The reason why a record can't be deleted, if there is one. */
  keep?(row: Row, db: Db): string | undefined;
  /** Tells clients that a record is locked, or gives them a message to show with it. */
  status?(row: Row): Values | undefined;
  /** Server methods that actions and buttons call by name. */
  methods?: { [name: string]: (rows: Row[], context: Context, values: Values) => void };
  seed(db: Db): Values[];
  /** The rows of a model that stores none itself, such as a list that joins several models. */
  union?(db: Db): Row[];
  /** Saves a row of a model with `union` to where its data is really kept, and returns the saved row. */
  store?(row: Row, db: Db): Row;
}

/** Types of fields that structure a form and have no value. */
export const shapes = new Set([
  'button',
  'divider',
  'group',
  'notebook',
  'content_text',
  'content_attachment',
]);
export const to_many = new Set([
  'one2many',
  'dynamic_one2many',
  'multi_link',
  'attachments',
  'multi_reference',
]);
export const files = new Set(['binary', 'attachment']);
