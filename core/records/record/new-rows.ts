import { made_once } from '../../expr/common/made-once';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import type { Record } from './record';

/*
 * A row of a list exists up to three times: as a `Record` in its list, as another one in its form, and as plain values in
 * the row around it. What these share is the row's identity. They find it by the id under which the row was added: no
 * other row below the same outermost screen has this id. A copy that a script makes is another row.
 */

export interface Identity {
  readonly provisional_id: RecordId;
  /** The list that shows the row, or has shown it last, and the record around it. */
  field: One2ManyField;
  holder: Record | false;
  /** The id that the server has given to the row. */
  id?: RecordId;
  /** Set when the row is sent, until its id is known. */
  sent?: {
    values: RecordValues;
    /** Later edits are not in `values`. */
    at: number;
    /** The place among the rows of the same request. The user may have moved rows since they were added. */
    place: number;
    /** The rows that the list had before. None of them is the new row. */
    known: ReadonlySet<unknown>;
    /** The highest id of this model that the app knew before. The new row has a higher one. */
    newest: number;
    /** Set while the save is under way. Before it ends, a search can't tell whether it creates the row. */
    saving?: Promise<void>;
    /** The save has succeeded, so the server has the row for certain. */
    is_stored: boolean;
  };
  /** Set if the user has deleted the row before its id was known. Deletes it on the server. */
  delete_stored?: () => unknown;
}

export type Sent = NonNullable<Identity['sent']>;

class Identities extends Map<unknown, Identity> {
  /** Rows that were deleted, each by the id that it had then. Some may be left in plain values. */
  readonly deleted = new Set<string>();
}
const all = new WeakMap<Screen, Identities>();
export const identities = (screen: Screen) => made_once(all, outermost(screen), () => new Identities());

function outermost(screen: Screen): Screen {
  let at = screen;
  // A script may have made a screen its own ancestor, so this must end.
  for (let depth = 0; at.parent && depth < 20; depth++) at = at.parent;
  return at;
}

/**
 * Scripts copy rows with their ids from one screen to another, so all screens share one count. Servers and scripts number
 * the new rows that they propose from -1, again and again, so it begins far below.
 */
const first_id = -1_000_000;
let last_id = first_id;
export const next_row_id = (): RecordId => --last_id;
/** False for the provisional ids of servers and scripts. The next row that they propose may have the same. */
export const is_unique_id = (id: unknown): boolean =>
  saved_somewhere(id) || (Number(id) >= last_id && Number(id) < first_id);

/** Call this when a row is put into a list, whether it is new there or was kept as plain values. */
export function note_row({ id, screen }: Record, field: One2ManyField) {
  if (saved_somewhere(id)) return;
  const rows = identities(screen);
  const row = made_once(rows, id, (): Identity => ({ provisional_id: id, field, holder: false }));
  row.field = field;
  row.holder = field.current_record;
}

/** Undefined for records that are no rows of a list: their provisional ids don't tell them from rows. */
export const identity_of = ({ screen, id }: Record): Identity | undefined =>
  screen.field_instance ? identities(screen).get(id) : undefined;

/** The id that the server has given to the row. Before that is known, its provisional id. */
export const id_of_row = <Id>(screen: Screen, id: Id): Id | RecordId => identities(screen).get(id)?.id ?? id;

export function note_deleted_row({ screen, id }: Pick<Record, 'screen' | 'id'>) {
  identities(screen).deleted.add(`${screen.model},${id}`);
}
export const is_deleted_row = (screen: Screen, model: string, id: unknown): boolean =>
  identities(screen).deleted.has(`${model},${id}`);
