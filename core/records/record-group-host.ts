import type { Clause, Domain } from '../expr/types';
import type { Field } from '../fields/field/field';
import type { MultiLinkField } from '../fields/multi-link';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { Screen } from '../screens/screen/screen';
import type {
  CustomPackage,
  DataCallback,
  FilterDomain,
  LoadCallback,
  Order,
  ScreenContext,
  SearchArgs,
  SmartFilter,
  ViewId,
} from '../screens/types';
import type { Record } from './record/record';
import type { RecordValues } from './types';

/** What a group of records needs from its owner: a screen, or one column of a board. */
export interface RecordGroupHost {
  id: ViewId;
  model: string;
  type: string;
  custom_package?: CustomPackage | null;
  /** The screen that the records belong to. The host may be a part of it, such as a column. */
  records_screen: Screen;
  data_origin?: string;
  /** The definition of the view could not be read. */
  load_failed?: boolean;
  /** The records can be loaded without a sign-in. */
  public?: boolean;
  /** The model has only one record, which is loaded without a search. */
  singleton?: boolean;
  fields: readonly Field[];
  active_record: Record | false;
  set_active_record(record: Record | false): void;

  get_search_args(): SearchArgs;
  current_search: Domain;
  order: Order;
  search_text?: string;
  free_text_search?: boolean;
  base_domain?: FilterDomain;
  base_domain_search?: Clause[];
  context?: ScreenContext;
  active_smart_filter?: SmartFilter | false;
  headless?: boolean;
  action_id?: ViewId | false;
  action_params?: Clause[];
  /** The relation field that contains this list. */
  field_instance?: One2ManyField | MultiLinkField | false;

  data_callback?: DataCallback;
  on_load_data?: LoadCallback;
  /** Values that the owner adds to a row, depending on its position. */
  extend_record_values?(row: RecordValues, position: number): RecordValues;
  selected_records?: readonly Record[];
  set_selected_record?(records: Record[]): void;
  /** Selects the new records in place of those that they replace. */
  replace_selected?(replacements: ReadonlyMap<Record, Record>): void;
  refresh_chat_unread?(): unknown;
  /** True if something that belongs to the active record has unsaved edits. */
  has_pending_changes?(): boolean;
  /** Locks the rows that background work is using. Rows that were read again come without their locks. */
  apply_workflow_locks?(): void;
  find_background_steps?(): void;
}
