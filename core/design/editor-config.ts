/*
 * Loads the server's settings for design mode, checks the shape of each answer, and holds them as
 * observable state together with the state of the left toolbar. `start` or `initialize` runs the
 * loaders one after another; each stores its result through a setter, and `initialized` turns true
 * after the last. Getters then answer from that state, and those for the field and action
 * contracts give null unless the contract is enabled. Single definitions can also come from the
 * connection's routes, and are added to the same map once loaded in full. The toolbar state is
 * independent of loading and changes through `set_left_toolbar`.
 */
import { action, computed, observable, observableRef } from 'mobx';
import { environment } from '../expr/environment';
import type { FieldDefinition } from '../fields/types';
import { own } from '../records/by-name';
import type { Screen } from '../screens/screen/screen';
import type { LayoutDefinition, ViewDefinition, ViewId } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import { Menu, type MenuTreeEntry } from '../session/navigation/menu';
import { Unreachable } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import {
  ask,
  description,
  is_text,
  list_of,
  object_with,
  optional,
  type Shape,
} from '../session/requests/reading';
import type { ActionForm, ActionRow } from './action-edition';
import type { DesignedScreen } from './edited-screen';

/** Inputs and layout of a form that `build_form` makes. */
export interface FormDescription {
  fields: FieldDefinition[];
  view_layout?: LayoutDefinition;
}

export interface FieldContractType {
  key: string;
  form_view: FormDescription;
  filter_operators?: string[];
  subtypes?: { key: string; hides?: string[] }[];
}

export interface FieldContract {
  enabled?: boolean;
  tree?: MenuTreeEntry[];
  types?: FieldContractType[];
  filter_form?: FormDescription;
}

interface ActionContract {
  enabled?: boolean;
  form_view?: FormDescription;
  list_view?: ViewDefinition;
  types?: { value: string; label: string }[];
}

export interface ViewWizard {
  id: number | string;
  name: string;
  description?: string;
  view: ViewDefinition;
  available_for_views?: string[];
  standalone?: boolean;
  view_edition_wizard?: boolean;
  record_id?: number | string;
}

export interface ToolbarAction {
  name: string;
  callback: () => unknown;
  button: string;
}

interface ToolbarArguments {
  /** The screen that is being designed. */
  origin_screen?: DesignedScreen;
  /** The form that the "view" panel shows. */
  screen?: Screen;

  // For the "actions" panel:
  actions?: ActionRow[];
  type_labels?: { [type: string]: string };
  active_types?: string[];
  on_new?: (type?: unknown) => ActionForm | undefined;
  on_close?: () => unknown;
  on_open?: (row: ActionRow) => unknown;
  on_delete?: (row: ActionRow) => unknown;
}

/**
 * Checks only that the value is an array. The entries stay unchecked, so building a menu from them
 * can still throw; `set_palette` catches that.
 */
const is_tree = (value: unknown): value is MenuTreeEntry[] => Array.isArray(value);
const is_definitions = description(object_with<{ [key: string]: ViewDefinition }>({}));
const is_wizards = description(list_of(object_with<ViewWizard>({})));
/**
 * Tree and types may be missing, but a type that is present needs a text `key`, because
 * `get_field_contract_for` finds types by it.
 */
const is_field_contract = description(
  object_with<FieldContract>({
    tree: optional(is_tree),
    types: optional(list_of(object_with<FieldContractType>({ key: is_text }))),
  }),
);
const is_field_types = description(object_with<{ tree: MenuTreeEntry[] }>({ tree: is_tree }));
const is_action_contract = description(
  object_with<ActionContract>({
    types: optional(list_of(object_with<{ value: string; label: string }>({ value: is_text }))),
  }),
);

/** The server's settings for design mode (forms, field types, wizards), and what the left toolbar shows. */
export class EditorConfig {
  /** Definitions to read ahead, so that their forms open without a request. */
  static readonly EDITOR_VIEW_KEYS = [
    'new_field',
    'view_edition',
    'view_methods_edition',
    'view_share_edition',
    'actions_edit_list',
    'board_widget_edit_form',
    'new_smart_filter',
  ];

  /**
   * Stays false until a whole load has finished. Design mode calls `start` when it is switched on
   * while this is false.
   */
  @observable accessor initialized = false;
  /**
   * Observed by reference: writing into the object notifies nobody, so a change has to assign a
   * new object, as `add_view_definition` does.
   */
  @observableRef accessor view_definitions: { [key: string]: ViewDefinition } = {};
  @observableRef accessor view_wizards: ViewWizard[] = [];
  @observableRef accessor field_types: { tree?: MenuTreeEntry[] } = {};
  @observableRef accessor field_contract: FieldContract | null = null;
  @observableRef accessor action_contract: ActionContract | null = null;
  /** Which panel the toolbar shows: "fields", "view" or "actions". */
  @observable accessor left_toolbar: string | false = false;
  @observableRef accessor left_toolbar_args: ToolbarArguments = {};
  @observableRef accessor left_toolbar_actions: ToolbarAction[] = [];
  /** The tool that draws the toolbar because it shows the designed screen inside itself. Null if the app draws it. */
  @observable accessor left_toolbar_host: string | null = null;
  /**
   * Not observable. The loaders therefore build the menu before they set `field_contract` or
   * `field_types`, so code that reacts to those finds the menu already in place.
   */
  fields_menu: Menu | false = false;
  private running?: Promise<void>;

  constructor(readonly connection: Connection) {}

  start(): void {
    // It fails when the connection is lost. The next start of design mode tries again.
    this.initialize().catch(error => console.warn('EditorConfig.initialize', error?.message));
  }
  /**
   * Calls made during a load share its promise. The promise is dropped when the load ends, whether
   * it succeeded or failed, so a later call loads everything again.
   */
  initialize(): Promise<void> {
    this.running ??= this.load_all().finally(() => {
      this.running = undefined;
    });
    return this.running;
  }
  /**
   * The order matters: `field_contract_enabled` reads the contract loaded just before it, and the
   * separate field types are needed only without an enabled contract. If a step throws, the later
   * ones are skipped and `initialized` isn't set.
   */
  private async load_all(): Promise<void> {
    await this.loadViewDefinitions();
    await this.loadViewWizards();
    await this.loadFieldContract();
    if (!this.field_contract_enabled) await this.loadFieldTypes();
    await this.loadActionContract();
    this.set_initialized(true);
  }
  /** Returns false for an unusable answer. Throws if the server can't be reached. */
  private async load<T>(name: string, fits: Shape<T>): Promise<T | false> {
    const args = { environment: environment() };
    const answer = await ask(this.connection, `/view_handler/${name}`, args, fits, { cached: true });
    if (!(answer instanceof Failure)) return answer;
    // Throwing ends the whole load, so it can be repeated. Any other failure gives false, and
    // loading goes on with an empty value for this setting.
    if (answer.kind === 'unreachable') throw new Unreachable(`${name} was not answered`);
    return false;
  }
  async loadViewDefinitions(): Promise<void> {
    // Replaces the whole map, including definitions that `add_view_definition` put there earlier.
    // An unusable answer leaves it empty.
    this.set_view_definitions((await this.load('editor_definitions', is_definitions)) || {});
  }
  async loadViewWizards(): Promise<void> {
    this.set_view_wizards((await this.load('view_wizards', is_wizards)) || []);
  }
  async loadFieldContract(): Promise<void> {
    const contract = (await this.load('field_contract', is_field_contract)) || null;
    if (contract?.enabled && contract.tree) this.set_palette(contract.tree);
    this.set_field_contract(contract);
  }
  async loadFieldTypes(): Promise<void> {
    const types = await this.load('field_types', is_field_types);
    // Unlike the other loaders, this one keeps the former palette and types when the answer is
    // unusable.
    if (!types) return;
    this.set_palette(types.tree);
    this.set_field_types(types);
  }
  async loadActionContract(): Promise<void> {
    this.set_action_contract((await this.load('action_contract', is_action_contract)) || null);
  }
  private set_palette(tree: MenuTreeEntry[]) {
    const menu = new Menu(this.connection, tree);
    try {
      menu.setup_tree([], tree);
      // Assigned only after the tree has been set up, so a tree that throws leaves the former
      // menu, or false, in place.
      this.fields_menu = menu;
    } catch (error) {
      // Existing fields can be edited without the palette of field types.
      console.error('The palette of fields could not be built', error);
    }
  }

  @action set_initialized(initialized: boolean) {
    this.initialized = initialized;
  }
  @action set_view_definitions(definitions: { [key: string]: ViewDefinition }) {
    this.view_definitions = definitions;
  }
  set_view_wizards(wizards: ViewWizard[]) {
    this.view_wizards = wizards;
  }
  @action set_field_types(types: { tree?: MenuTreeEntry[] }) {
    this.field_types = types;
  }
  @action set_field_contract(contract: FieldContract | null) {
    this.field_contract = contract;
  }
  @action set_action_contract(contract: ActionContract | null) {
    this.action_contract = contract;
  }
  @action add_view_definition(key: string, definition: ViewDefinition) {
    this.view_definitions = { ...this.view_definitions, [key]: definition };
  }

  @computed get standalone_wizards(): ViewWizard[] {
    return this.view_wizards.filter(({ standalone }) => standalone === true);
  }
  @computed get field_contract_enabled(): boolean {
    return this.field_contract?.enabled === true;
  }
  @computed get action_contract_enabled(): boolean {
    return this.action_contract?.enabled === true;
  }

  /** A definition that comes from a route may be shortened. `ensure_definition` loads the full one. */
  get_definition(key: string): ViewDefinition | undefined {
    return own(this.view_definitions, key) || this.connection.getRouteDefinitionByKey(key);
  }
  /**
   * Returns the stored definition unless it is marked `__manifest`; otherwise loads it through the
   * route and stores it for later calls. Without a route the result is false, even if a marked
   * definition is stored.
   */
  async ensure_definition(key: string): Promise<ViewDefinition | false> {
    const known = own(this.view_definitions, key);
    if (known && !known.__manifest) return known;
    const route = this.connection.getRouteDefinitionByKey(key);
    const definition = !!route && (await this.connection.ensureRouteDefinition(route.id));
    if (definition) this.add_view_definition(key, definition);
    return definition;
  }
  async prewarm_editor_definitions(more: string[] = []): Promise<void> {
    const keys = [...EditorConfig.EDITOR_VIEW_KEYS, ...more];
    // One definition that fails to load neither stops the others nor rejects the returned promise.
    await Promise.allSettled(keys.map(key => this.ensure_definition(key)));
  }
  get_field_template(field_type: string): ViewId | false {
    // Searches the top level of the tree only, and skips entries that aren't objects. While no
    // field types are loaded, the result is false.
    const entry = this.field_types.tree?.find(each => typeof each === 'object' && each.key === field_type);
    return (typeof entry === 'object' && entry.view) || false;
  }
  get_field_contract_for(field_type: string): FieldContractType | null {
    if (!this.field_contract_enabled) return null;
    return this.field_contract?.types?.find(({ key }) => key === field_type) ?? null;
  }
  get_action_form(): FormDescription | null {
    return (this.action_contract_enabled && this.action_contract?.form_view) || null;
  }
  get_action_list_view(): ViewDefinition | null {
    return (this.action_contract_enabled && this.action_contract?.list_view) || null;
  }
  /** Null if the built-in operators apply. */
  get_filter_operators_for(field_type: string): string[] | null {
    const operators = this.get_field_contract_for(field_type)?.filter_operators;
    // An empty list counts as none: `[]` gives null, while `['=']` is returned as it is.
    return operators?.length ? operators : null;
  }

  /**
   * Opens a panel, or closes the toolbar if `name` is false. Arguments that are left out keep their value; closing
   * clears all.
   */
  @action set_left_toolbar(
    name: string | false,
    args?: ToolbarArguments | null,
    actions?: ToolbarAction[] | null,
    host: string | null = null,
  ): void {
    this.left_toolbar = name;
    // Closing returns before the arguments are looked at, so a caller may pass `origin_screen`
    // while closing, as design mode does when it is switched off.
    if (!name) {
      this.left_toolbar_host = null;
      this.left_toolbar_args = {};
      this.left_toolbar_actions = [];
      return;
    }
    const editor = args?.origin_screen?.editor;
    // The host is worked out anew at each opening and isn't carried over: the given one wins, then
    // that of the designed screen's editor. With neither, it becomes null and the app draws the
    // toolbar.
    this.left_toolbar_host = host || (editor && editor.left_toolbar_host) || null;
    // Replaces the former arguments as a whole. Passing only `screen`, for example, drops an
    // earlier `origin_screen`, so callers must repeat what the panel still needs.
    if (args) this.left_toolbar_args = args;
    if (actions) this.left_toolbar_actions = actions;
  }
}
