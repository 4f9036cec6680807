import { observable, observableRef } from 'mobx';
import type { ScreenAgentManager } from '../../agents/screen-manager';
import type { ScreenEditor } from '../../design/screen-editor';
import type { Clause, Domain } from '../../expr/types';
import type { AttachmentsHandler } from '../../fields/attachments';
import type { Field } from '../../fields/field/field';
import type { MultiLinkField } from '../../fields/multi-link';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { PickerHooks } from '../../fields/relation-picker';
import type { ReferenceTarget } from '../../fields/services';
import type { ValueEditor } from '../../fields/types';
import type { Action } from '../../records/action/action';
import type { Work } from '../../records/record/outcomes';
import type { Record } from '../../records/record/record';
import type { RecordGroup } from '../../records/record-group';
import type { WorkflowWait } from '../../records/types';
import type { Workflow } from '../../records/workflow/transitions';
import type { Connection } from '../../session/connection/connection';
import type { ScreenGroup } from '../../session/open-screens/screen-group';
import type { Cache } from '../../session/requests/cache';
import { latest_only } from '../../session/requests/latest';
import { make_editor } from '../editor';
import type { Filters } from '../filters';
import type { ScreenLayout } from '../layout';
import type { SubScreen } from '../sub-screen';
import type {
  ActionsMap,
  ActionTitles,
  AddRecordButton,
  CustomPackage,
  DataCallback,
  FileHandler,
  FilterDefinition,
  FilterDomain,
  HeaderControl,
  LoadCallback,
  MaybeSearch,
  ModalAttributes,
  Navigate,
  Order,
  RecordMetadata,
  ScreenCallback,
  ScreenContext,
  SearchState,
  SharedViewAttributes,
  SmartFilter,
  StyleModifiers,
  ViewAgents,
  ViewDefinition,
  ViewGroupInfo,
  ViewId,
} from '../types';
import type { TimelineDraft } from './chat';
import type { KnowledgeAgent, RecordAgent } from './knowledge';
import type { KnowledgeMode, MetadataOptions } from './panels';
import type { Screen } from './screen';

export type ChosenSearch = Pick<
  ScreenState,
  | 'active_tab_domain'
  | 'active_smart_filter'
  | 'search_text'
  | 'current_search'
  | 'action_params'
  | 'order'
  | 'group_by'
>;

/** Why a screen is read-only: its view, a rule about the active record, or the field or dialog around it. */
export type ScreenLock = 'view' | 'rule' | 'holder';

/**
 * The state of a screen. To change a list or an object from the server, assign a new one: changes inside it are not
 * observed. Members without a decorator don't redraw anything.
 */
export abstract class ScreenState {
  static readonly script_members = 'all';

  // The view, and values copied from it.
  view!: ViewDefinition;
  id!: ViewId;
  model = '';
  @observable accessor type!: string;
  @observable accessor title!: string;
  custom_package: CustomPackage | null = null;
  /** Identifies the version of the custom view's code that this screen was created with. */
  custom_bundle_hash?: string | null;
  singleton = false;
  public = false;
  single_record = false;
  single_breakpoint = false;
  @observable accessor readonly = false;
  readonly locks = new Set<ScreenLock>();
  allow_create = true;
  allow_delete = true;
  sequence_ordered = false;
  sequence_fname = '';
  view_states = '';
  shared_view_attributes: SharedViewAttributes | false = false;
  agents_config: ViewAgents | false = false;
  record_metadata: RecordMetadata | false = false;
  data_origin?: ViewDefinition['data_origin'];
  filterable?: boolean;
  free_text_search = true;
  start_empty?: boolean;
  default_filters: FilterDefinition[] = [];
  default_filters_open?: boolean;
  @observable accessor view_template: string | undefined;
  record_style = '';
  mobile_record_title?: string;
  mobile_record_header_image?: string;
  default_columns = 4;
  accepted_templates_type?: string;
  view_group: ViewId[] = [];
  view_group_info: ViewGroupInfo | false = false;

  // Contents.
  @observableRef accessor fields: readonly Field[] = [];
  /** For lists of lines: fields that only the form of a line shows. Lines also store their values. */
  row_fields?: readonly Field[];
  @observableRef accessor actions: readonly Action[] = [];
  reports: unknown = [];
  @observableRef accessor data!: RecordGroup;
  /** Records created outside the group `data`. */
  records: Record[] = [];
  @observableRef accessor active_record: Record | false = false;
  workflow: Workflow | false = false;
  @observableRef accessor filters: Filters | false = false;
  local_cache!: Cache;
  /** What actions have done to the records since these were read. */
  readonly acted_on = observable.set<Work>([], { deep: false });
  /** How records of other models are opened, by model name. */
  readonly reference_targets = new Map<string, Promise<ReferenceTarget>>();
  fields_cache = true;
  attachment_handler!: AttachmentsHandler;
  /** Design mode. Only browser hosts have it. */
  @observableRef accessor editor: ScreenEditor | false = false;
  /** Functions that replace server actions, by the name of the action. */
  actions_map: ActionsMap = {};
  @observableRef accessor field_value_editors: { [field_id: string]: ValueEditor } = {};
  editor_attributes: { _editing_screen?: Screen | SubScreen } = {};

  // Search.
  @observableRef accessor current_search: Domain = [];
  @observable accessor search_text = '';
  base_domain: FilterDomain = '';
  base_domain_search: Clause[] = [];
  @observableRef accessor order: Order = [];
  /** The order that the user has chosen for the next search of the filter bar. Other searches discard it. */
  @observableRef accessor chosen_order: Order | false = false;
  @observableRef accessor group_by: string[] = [];
  @observable accessor action_id: ViewId | false = '';
  @observableRef accessor action_params: Clause[] = [];
  headless = false;
  @observableRef accessor smart_filters: SmartFilter[] = [];
  @observableRef accessor active_smart_filter: SmartFilter | false = false;
  @observableRef accessor active_tab_domain: SmartFilter | false = false;

  // Busy flags and switches.
  /** True while busy, or the text to show meanwhile. */
  @observable accessor processing: boolean | string = false;
  @observable accessor loadingFields = true;
  /** Set if the fields couldn't be loaded. The host then offers `retry_load`. */
  @observable accessor load_failed = false;
  retry_load!: () => Promise<void>;
  /** Set if the actions couldn't be loaded. The next reload tries again. Undefined until the server has answered. */
  @observable accessor actions_failed: boolean | undefined;
  on_load_actions: ScreenCallback = false;
  /** False for embedded lists, whose rows are saved with their record. */
  auto_save = true;
  toogle_design_on_initialize = false;
  /** Stops the polling of workflow steps. */
  destroyed = false;

  // The place in the tree of screens.
  @observable accessor modal: boolean | 'left' = false;
  /** Screens of embedded lists. */
  field_childs!: ScreenGroup;
  /** Dialogs, and forms of rows that are shown in place of their list. */
  modal_childs!: ScreenGroup;
  sub_screens: { [id: string]: SubScreen } = {};
  /** For dialogs: the records of `parent` whose button or menu has opened it. Empty if these can't be read. */
  opened_for?: readonly Record[];
  /** The field that embeds this screen. */
  @observableRef accessor field_instance: One2ManyField | MultiLinkField | false = false;
  force_modal_navigation = false;
  @observableRef accessor _dynamic_open_action: Action | false = false;
  /** For dialogs whose save button also closes them: saves the record and leaves the dialog open. */
  save_in_place?: (record: Record) => Promise<unknown>;
  /** Opens other views of the group instead of the group's own actions. */
  modal_nav_handler?: (view_id: ViewId, records: readonly Record[]) => unknown;
  _on_modal_close?: () => unknown;
  /** Set while the user picks linked records from this list. */
  _picker?: PickerHooks;
  /** The name of the view and record that a full-screen list belongs to. */
  fullscreen_context: { view_name?: string; rec_name?: string } | false = false;
  /** Tells whether a response to a request for the fields is still the latest. */
  readonly field_loads = latest_only();
  /** The same for the fields that depend on the active record. */
  readonly record_field_loads = latest_only();
  /** The latest loading of the fields and first records. */
  running_setup?: Promise<void>;
  /** The latest search. A list's `do_search` resolves before it ends. */
  running_search?: Promise<unknown>;
  /**
   * The latest link that the user has followed, until the question, conversation or document that it names is open, or
   * the user steps to another record.
   */
  unopened_link?: SearchState;
  /** The search and filters that the user had chosen in this list when a link put its own in their place. */
  left_for_link?: ChosenSearch;
  /** Records with unsaved edits, kept while the screen is set up again. */
  carried_edits: Record[] = [];
  scroll_state: object | undefined;
  pending_scroll_restore: object | false = false;

  // Presentation.
  @observableRef accessor context: ScreenContext = {};
  @observableRef accessor style_modifiers: StyleModifiers = { styles: {}, classnames: {} };
  @observable accessor modal_target = 'modal';
  @observableRef accessor modal_attrs: ModalAttributes = {};
  @observable accessor use_view_layout = false;
  @observableRef accessor view_layout: ScreenLayout | undefined;
  @observable accessor current_breakpoint = 'default';
  @observable accessor master_breakpoint: string | false = false;
  @observableRef accessor header_controls: readonly HeaderControl[] = [];
  @observableRef accessor add_record_button: AddRecordButton | false = false;
  @observableRef accessor fileHandler: FileHandler = false;

  // Side panels, chat and agents.
  @observable accessor prompt_open = false;
  @observableRef accessor agent_session_request: { uuid: string; at: number } | null = null;
  @observable accessor record_tab = 'summary';
  @observableRef accessor metadata_field_filter: MetadataOptions['field'] | false = false;
  @observable accessor metadata_create_pending = false;
  @observable accessor chat_open = false;
  @observable accessor chat_back_to_record = false;
  @observable accessor knowledge_open = false;
  @observable accessor knowledge_mode: KnowledgeMode = 'dossier';
  @observable accessor knowledge_expanded = false;
  @observableRef accessor knowledge_agent: KnowledgeAgent | null = null;
  @observableRef accessor knowledge_record_agent: RecordAgent | null = null;
  @observableRef accessor knowledge_request: { mode: KnowledgeMode; path: string | null } | null = null;
  @observableRef accessor knowledge_timeline_draft: TimelineDraft | null = null;
  @observable accessor knowledge_docs_rev = 0;
  @observable accessor knowledge_dossier_rev = 0;
  @observableRef accessor dossier_flag: { record_id: number; exists: boolean } | false = false;

  // Background workflow steps and agents at work, by record id.
  @observableRef accessor workflow_waits: { [record_id: string]: WorkflowWait[] } = {};
  @observableRef accessor agent_turns: { [record_id: string]: ScreenAgentManager[] } = {};

  constructor(
    public group: ScreenGroup,
    protected readonly first_view: ViewDefinition,
    readonly connection: Connection,
    public navigate: Navigate,
    /** The link that the screen opens when its fields have come: the latest one that the user has followed. */
    public first_search: MaybeSearch,
    protected readonly action_titles: ActionTitles,
    modal: boolean | 'left',
    public parent: Screen | false,
    public initialize_fields = true,
    public initialize_actions = true,
    public initialize_data = true,
    public initialize_callback: ScreenCallback = false,
    fileHandler: FileHandler = false,
    public data_callback: DataCallback = false,
    public on_load_data: LoadCallback = false,
    context: ScreenContext = {},
    readonly presentation_type: string | false = false,
  ) {
    this.modal = modal;
    this.fileHandler = fileHandler;
    this.context = context || {};
    const view = first_view;
    this.singleton = !!view.singleton;
    this.public = !!view.public;
    if (view.readonly) this.locks.add('view');
    this.readonly = !!view.readonly;
    this.allow_create = view.allow_create !== false;
    this.allow_delete = view.allow_delete !== false;
    this.sequence_ordered = !!view.sequence_ordered;
    this.sequence_fname = view.sequence_fname || '';
    this.view_states = view.view_states || '';
    this.shared_view_attributes = view.shared_view_attributes || false;
    this.agents_config = view.agents || false;
    this.record_metadata = view.record_metadata || false;
    this.editor = make_editor(this.self, view);
  }

  /** All screens are instances of `Screen`. Its members are split into several classes to keep the files short. */
  protected get self(): Screen {
    return this as unknown as Screen;
  }
  /** The screen whose records a group holds. Some hosts of groups are only a part of a screen. */
  get records_screen(): Screen {
    return this.self;
  }
}
