import { made_once } from '../../expr/common/made-once';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import type { Record } from './record';

/*
 * A row of a list exists up to three times: in its list, in its form, and as plain values in the row around it. All
 * copies of a new row have the id under which it was added. No other new row has this id, so each copy below the same
 * outermost screen can find out under which id the server has created the row. A copy without the id is another row.
 */

export interface NewRow {
  readonly provisional_id: RecordId;
  /** The list that shows the row, or has shown it last, and the record around it. */
  field: One2ManyField;
  holder: Record | false;
  /** The id that the server has given to the row. */
  id?: RecordId;
  /** Set when the row is sent, until its id is known. */
  sent?: {
    values: RecordValues;
    /** The place among the rows of the same request. The user may have moved rows since they were added. */
    place: number;
    /** The rows that the list had before. None of them is the new row. */
    known: ReadonlySet<unknown>;
    /** Set while the save is under way. Before it ends, a search can't tell whether it creates the row. */
    saving?: Promise<void>;
    /** The save has succeeded, so the server has the row for certain. */
    is_stored: boolean;
  };
}

class NewRows extends Map<unknown, NewRow> {
  /** Stored rows that were deleted. Some may be left in plain values. */
  readonly deleted = new Set<string>();
}
const all = new WeakMap<Screen, NewRows>();
export const new_rows = (screen: Screen) => made_once(all, outermost(screen), () => new NewRows());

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
export const names_row = (id: unknown): boolean =>
  saved_somewhere(id) || (Number(id) >= last_id && Number(id) < first_id);

/** Call this when a row is put into a list, whether it is new there or was kept as plain values. */
export function note_row({ id, screen }: Record, field: One2ManyField) {
  if (saved_somewhere(id)) return;
  const rows = new_rows(screen);
  const row = made_once(rows, id, (): NewRow => ({ provisional_id: id, field, holder: false }));
  row.field = field;
  row.holder = field.current_record;
}

/** Undefined for records that are no rows of a list: their provisional ids don't tell them from rows. */
export const new_row = ({ screen, id }: Record): NewRow | undefined =>
  screen.field_instance ? new_rows(screen).get(id) : undefined;

/** The id that the server has given to the row. Before that is known, its provisional id. */
export const id_of_row = <Id>(screen: Screen, id: Id): Id | RecordId => new_rows(screen).get(id)?.id ?? id;

export function note_deleted_row({ screen, id }: Pick<Record, 'screen' | 'id'>) {
  new_rows(screen).deleted.add(`${screen.model},${id}`);
}
export const is_deleted_row = (screen: Screen, model: string, id: unknown): boolean =>
  new_rows(screen).deleted.has(`${model},${id}`);
