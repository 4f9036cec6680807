import type { Values } from '../http.ts';
import type { Session } from '../world.ts';
import type { Db } from './db.ts';

export type Row = Values & { id: number };

/** One field of a model. What the client may read goes into view descriptions as it stands. */
export interface ModelField extends Values {
  type: string;
  description: string;
  /** Model that a relation points to. */
  target?: string;
  /** The field of the target that points back here: its rows are this field's value. */
  back?: string;
  /** Not stored: worked out each time, also from values that are still being edited. */
  compute?(row: Values, db: Db): unknown;
}

export interface Context {
  db: Db;
  session: Session;
}

export interface Model {
  name: string;
  label: string;
  /** Field that names a record, or how its name is made. */
  rec_name: string | ((row: Values, db: Db) => string);
  /** Rows belong to one company and are seen only there. */
  by_company?: boolean;
  fields: Record<string, ModelField>;
  /** How people see the rows as long as they don't sort them. */
  order?: [field: string, direction: string][];
  /** New records are counted from here; 0 when left out. */
  last_id?: number;
  /** Style of a row in lists, as an object of style members. */
  row_style?(row: Row): Values | undefined;
  defaults?(context: Context): Values;
  /** Values that follow from a change; computed fields are added by the server. */
  on_change?(values: Values, changed: string[], db: Db): Values;
  /** Field name to what is wrong with it, for a record about to be saved. */
  check?(row: Row, before: Row | undefined, db: Db): Values;
  /** Completes a record that has just got its id. */
  created?(row: Row): void;
  /** Why a record may not be deleted. */
  keep?(row: Row, db: Db): string | undefined;
  /** Tells the client that a record is locked or needs a look. */
  status?(row: Row): Values | undefined;
  /** Server methods that actions and buttons call by name. */
  methods?: Record<string, (rows: Row[], context: Context, values: Values) => void>;
  seed(db: Db): Values[];
  /** Records of other models seen as one list; then nothing is stored here. */
  union?(db: Db): Row[];
  /** Stores a row somewhere else than here; the form gets all that is kept. */
  store?(row: Row, db: Db): Row;
}

/** Fields that only shape a form and hold nothing. */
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
