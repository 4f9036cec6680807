import { compareStructural, transaction } from 'mobx';
import type { Domain } from '../../expr/types';
import type { ResourceCounts } from '../../fields/attachments';
import type { Screen } from '../../screens/screen/screen';
import { copy_mark, is_copy, is_unread } from '../../session/offline/unread';
import { own } from '../by-name';
import type { NewCalculatedValue } from '../holders/calculated-value';
import type { StateAttrs } from '../holders/state-attrs';
import type { RecordGroup } from '../record-group';
import type { ChangeCallback, ChangeMap, ErrorMap, RecordContext, RecordId, RecordValues } from '../types';
import { watched } from '../watched';
import type { Coming } from './before-save';
import { EditLog } from './edits';
import type { LostSave } from './lost-save';
import type { PendingRequest } from './on-change';
import type { RowStyles } from './presentation';

const watched_members = watched({
  /** Names changed since the last load or save. Replaced as a whole. */
  _changed: {} as ChangeMap,
  _errors: {} as ErrorMap,
  _warnings: {},
  _context: {} as RecordContext,
  _readonly: false,
  resources_count: {} as ResourceCounts,
  chat_unread: false,
  groupby_expanded: false,
  /** Values computed from this field wait until its editing ends. */
  field_in_edition: false as string | false,
  on_change_callback: false as ChangeCallback,
});

export interface RecordWork extends Coming {
  readonly edits: EditLog;
  /** Edits whose answer was lost. */
  unanswered?: PendingRequest['asked'];
  /** What the latest save has left to find out, if its answer never came. Goes on with the latest record. */
  lost?: LostSave;
  /** Whoever saves takes the edit back when that fails: nobody is told that it is kept. */
  takes_back?: boolean;
  /** When somebody asked for the latest of the rows that it was read from. */
  read_at?: number;
  /** Position of the edits that the latest request has taken along. */
  sent_at?: number;
  /** A save has taken them along and isn't answered: what else is answered meanwhile knows nothing of them. */
  is_saving?: boolean;
  /** The server gave no defaults yet. */
  lacks_defaults?: boolean;
  /** The latest load of the rows below a group row. */
  childs_load?: Promise<void>;
}

const is_empty = (members: object = {}) => !Object.keys(members).length;

/** What a record keeps. Without decorators: they would make each member of ten thousand rows dearer. */
export abstract class RecordData extends watched_members {
  id: RecordId;
  readonly _is_filter: boolean;
  /** An editor draws single values on it: no rule and no script of the view is about it. */
  is_scratch?: boolean;
  /** Position in the group when it was last loaded. */
  _original_idx: number | null;
  /** Set on rows that stand for a group of records: the domain of those records. */
  groupby_childs_domain?: Domain;
  grouped_by?: string;
  groupby_parent?: RecordId | false;

  /** Work in progress, shared by the modules beside this class. Most rows never have any. */
  protected running?: RecordWork;
  protected stored: RecordValues;
  protected styles?: RowStyles;
  protected states?: { [field_name: string]: StateAttrs };
  protected computed_styles?: { [field_name: string]: NewCalculatedValue };

  constructor(
    given: RecordValues,
    readonly screen: Screen,
    public group: RecordGroup | false = false,
    group_parent: RecordId | false = false,
    position: number | null = null,
    is_filter = false,
    /** The values are a row of an answer, which nobody changes: they are copied before the first write. */
    private is_answer = false,
  ) {
    super();
    this.id = given.id || (group ? group.get_next_new_id() : -1);
    this.stored = is_answer && given.id === this.id ? given : this.take({ ...given, id: this.id });
    this._original_idx = position;
    this._is_filter = is_filter;
    if (given.on_change_callback) this.on_change_callback = given.on_change_callback;
    if (given._childs_domain) {
      this.groupby_childs_domain = given._childs_domain;
      this.grouped_by = given._grouped_by;
    }
    this.groupby_parent = group_parent || given._groupby_parent;
    if (given._groupby_expanded) this.groupby_expanded = true;
    if (given.record_status || given.record_context) this.set_record_status();
  }

  /** Reads what the server says of the record's state. */
  abstract set_record_status(): void;

  /** Nobody has typed into it, and nothing is under way: so are most of ten thousand rows. */
  get is_untouched(): boolean {
    return !this.running;
  }
  get work(): RecordWork {
    this.running ??= { edits: new EditLog() };
    return this.running;
  }

  // Values

  /** All values. Whoever draws one cell reads `get_value`, which watches that value alone. */
  get _values(): Readonly<RecordValues> {
    this.observed('values');
    return this.stored;
  }
  get_value(name: string): unknown {
    this.observed(name);
    return own(this.stored, name);
  }
  /** The device's copy lacks it, and the server could not be asked: it is unknown, not empty. */
  is_unread(name: string): boolean {
    this.observed(name);
    return is_unread(this.stored, name);
  }
  /** The record was read again: what is unknown is what this answer leaves open. */
  note_source(row: RecordValues) {
    this.stored = this.take({ ...this.stored });
    copy_mark(row, this.stored);
  }
  /** The values that a path may lead through. Whoever draws by the path watches these alone. */
  values_along(path: string): RecordValues {
    const head = path.replace(/[{}]/g, '').split('.', 1)[0];
    const values: RecordValues = {};
    for (const name of [head, `${head}.`, path]) {
      this.observed(name);
      if (Object.hasOwn(this.stored, name)) values[name] = this.stored[name];
    }
    return values;
  }
  /**
   * True when nothing has happened to this record since it was read, and the row was read again with the same values. A
   * list that keeps such records draws only the changed ones anew: it may have a thousand.
   */
  is_still(read_again: RecordData): boolean {
    const [former, row] = [this.stored, read_again.stored];
    const names = Object.keys(row);
    return (
      this.is_answer &&
      !this.groupby_childs_domain &&
      this.groupby_parent === read_again.groupby_parent &&
      // The end of a workflow step unlocks its record by a reload.
      this._readonly === read_again._readonly &&
      // The server works these out, and the reload asks for them again.
      is_empty(this.computed_styles) &&
      is_empty(this._changed) &&
      is_empty(this._errors) &&
      !is_copy(former) &&
      !is_copy(row) &&
      names.length === Object.keys(former).length &&
      names.every(name => former[name] === row[name] || compareStructural(former[name], row[name]))
    );
  }
  private take(copy: RecordValues): RecordValues {
    this.is_answer = false;
    return copy;
  }
  /** Writes values without marking a change or calling anyone: companions, answers of the server. */
  store(given: RecordValues) {
    if (this.is_answer) this.stored = this.take({ ...this.stored });
    transaction(() => {
      for (const [name, value] of Object.entries(given)) {
        // All values would inherit from it.
        if (name === '__proto__') continue;
        this.stored[name] = value;
        this.changed(name);
      }
      this.changed('values');
    });
  }
}
