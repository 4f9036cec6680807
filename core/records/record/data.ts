import { compareStructural, transaction } from 'mobx';
import { is_data, may_be_value } from '../../expr/common/data';
import type { Domain } from '../../expr/types';
import type { ResourceCounts } from '../../fields/attachments';
import { copy_mark, is_copy, is_unread } from '../../offline/copies/unread';
import type { Screen } from '../../screens/screen/screen';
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
  /** Names of the fields changed since the last load or save. Replaced as a whole. */
  _changed: {} as ChangeMap,
  _errors: {} as ErrorMap,
  _warnings: {},
  _context: {} as RecordContext,
  _readonly: false,
  resources_count: {} as ResourceCounts,
  chat_unread: false,
  /** The changed fields whose answer of the server is still to come. */
  asked: [] as readonly string[],
  /** The defaults of this new record are on their way. */
  awaits_defaults: false,
  groupby_expanded: false,
  /** The field that the user is typing into. Values that depend on it are computed when that ends. */
  field_in_edition: false as string | false,
  on_change_callback: false as ChangeCallback,
});

export interface RecordWork extends Coming {
  readonly edits: EditLog;
  /** The server's values of the fields that the user has edited since. */
  before?: RecordValues;
  /** Edits that the server was asked about, but whose answer was lost. */
  unanswered?: PendingRequest['asked'];
  /** Set if the answer to the latest save got lost. Passed on to the record that replaces this one. */
  lost?: LostSave;
  /** During a save: what `lost` will be if the answer gets lost, or if the app ends before. */
  sending?: LostSave;
  /** The view undoes the edit if the save fails, as with a moved card. So no message may say that it is kept. */
  takes_back?: boolean;
  /** When the values of this record were requested from the server. */
  read_at?: number;
  /** When they were last requested. The answer may still be on its way. */
  asked_at?: number;
  /** `edits.position` when the record was last sent. Later edits are still unsaved. */
  sent_at?: number;
  /** All that was sent of each field since the record was read. The server may have any of it, or still that of `before`. */
  sent_values?: { [field_name: string]: readonly unknown[] };
  /** A save is on its way, so answers to other requests don't know the edits that it sent. */
  is_saving?: boolean;
  /** The latest defaults of this new record. */
  defaults?: RecordValues;
  /** The server has not given the defaults of this new record yet. */
  lacks_defaults?: boolean;
  /** The latest load of the rows below this group row, until they are there. */
  childs_load?: Promise<void>;
}

/** A script of a view may give an object of the app. Among its members would be the session. */
const values_in = (given: RecordValues): RecordValues => (is_data(given) ? given : {});

const is_empty = (members: object = {}) => !Object.keys(members).length;

/**
 * What a record stores. It has no decorators, because they cost memory for each member of each row, and a list may
 * have ten thousand rows.
 */
export abstract class RecordData extends watched_members {
  id: RecordId;
  readonly _is_filter: boolean;
  /** An editor uses this record to draw single values. The view's rules and scripts don't apply to it. */
  is_scratch?: boolean;
  /** Position in the group after the latest load. */
  _original_idx: number | null;
  /** Only on rows that stand for a group: the search for the records of the group. */
  groupby_childs_domain?: Domain;
  grouped_by?: string;
  groupby_parent?: RecordId | false;

  /** Created on first use, because most rows are never edited. The modules beside this class share it. */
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
    /** The values are the server's own row, which must not change. They are copied before the first write. */
    private is_answer = false,
  ) {
    super();
    given = values_in(given);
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

  /** Reads the record's state from its values `record_status` and `record_context`. */
  abstract set_record_status(): void;

  /**
   * True if the record was never edited and no work on it is running. Check this before `work`, which creates an
   * object: a list may have ten thousand rows.
   */
  get is_untouched(): boolean {
    return !this.running;
  }
  get work(): RecordWork {
    this.running ??= { edits: new EditLog() };
    return this.running;
  }

  // Values

  /** All values. To draw one cell, call `get_value`: it is then drawn again only when that value changes. */
  get _values(): Readonly<RecordValues> {
    this.observed('values');
    return this.stored;
  }
  get_value(name: string): unknown {
    this.observed(name);
    return own(this.stored, name);
  }
  /** True if the value is unknown, not empty: this device's copy lacks it, and the server could not be asked. */
  is_unread(name: string): boolean {
    this.observed(name);
    return is_unread(this.stored, name);
  }
  /** Remembers which values are unknown according to `row`, the latest answer. */
  note_source(row: RecordValues) {
    this.stored = this.take({ ...this.stored });
    copy_mark(row, this.stored);
  }
  /** The values that a path such as "party.name" may read. A component that draws the path watches only these. */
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
   * True if nothing has happened to this record since it was read, and the new row has the same values. A reload
   * keeps such records, so that a long list draws only the changed ones again.
   */
  is_still(read_again: RecordData): boolean {
    const [former, row] = [this.stored, read_again.stored];
    const names = Object.keys(row);
    return (
      this.is_answer &&
      !this.groupby_childs_domain &&
      this.groupby_parent === read_again.groupby_parent &&
      // A reload after a workflow step unlocks its record.
      this._readonly === read_again._readonly &&
      // The server computes these styles, and only a new record asks for them again.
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
  /** Writes values without marking them as changed or running callbacks. */
  store(given: RecordValues) {
    if (this.is_answer) this.stored = this.take({ ...this.stored });
    transaction(() => {
      for (const [name, value] of Object.entries(values_in(given))) {
        // Writing this name would change the prototype of the values.
        if (name === '__proto__' || !may_be_value(value)) continue;
        this.stored[name] = value;
        this.changed(name);
      }
      this.changed('values');
    });
  }
}
