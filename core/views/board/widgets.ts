import { observable, observableRef, when } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import { read_content } from '../../fields/attachments';
import type { ContextMenuOption, Style } from '../../fields/types';
import { Action } from '../../records/action/action';
import type { ActionDefinition } from '../../records/types';
import { keeping_edits } from '../../screens/screen/carried-edits';
import type { Screen } from '../../screens/screen/screen';
import type { FilterDomain, SearchState, ViewDefinition } from '../../screens/types';
import { type Missing, missing_in } from '../../session/connection/recovery';
import { add_screen } from '../../session/open-screens/add-screen';
import { in_background } from '../../session/requests/background';
import { ask, is_download } from '../../session/requests/reading';
import { has_edits } from '../../session/unsaved-work';
import type { BoardScreen } from './board';
import { type FiltersMap, filter_domain, map_search } from './mapped-search';

/** One tile as the server describes it. Each kind of tile reads members of its own. */
export interface BoardWidgetDefinition {
  id: number | string;
  type: string;
  key?: string;
  name?: string;
  colspan?: number | string;
  height?: number | string;
  /** The board's search applies to this tile, too. */
  search_connected?: boolean;
  /** For each field of the board's search, the name of that field in the tile's view. */
  filters?: FiltersMap;
  widget_view?: ViewDefinition;
  /** Narrows the tile's records, in addition to the board's search. */
  widget_domain?: FilterDomain;
  container_style?: Style;
  title_style?: Style;
  content_style?: Style;

  // Buttons.
  action?: ActionDefinition;
  has_image?: boolean;
  icon_name?: string;
  text_color?: string;
  icon_color?: string;
  background_color?: string;

  // Indicators.
  /** The name of the row's value that the tile shows. */
  metric_key?: string;
  indicator_field?: string;
  indicator_metric?: string;
  compact_numbers?: boolean;
  decimals?: number;
  prefix?: string;
  suffix?: string;

  superset_dashboard_uuid?: string;
}

/** A tile of a board. This base class only shows a name, and stands for tiles of unknown types. */
export class BoardWidget {
  static readonly script_members = ['id', 'key', 'type', 'name', 'parent', 'screen', 'action', 'search'];

  readonly type: string;
  readonly id: number | string;
  readonly name: string | undefined;
  readonly key: string;
  colspan: number | false;
  readonly height: number;
  readonly search_connected: boolean | undefined;
  readonly filters_map: FiltersMap;
  readonly container_style: Style;
  readonly title_style: Style;
  readonly content_style: Style;
  // The tile's size if the board's layout has no place for it.
  readonly default_colspan = 4;
  readonly default_height = 20;
  /** The screen of the view that the tile shows; empty for other tiles. */
  @observableRef accessor screen: Screen | '' = '';

  constructor(
    definition: BoardWidgetDefinition,
    readonly parent: BoardScreen,
  ) {
    this.type = definition.type;
    this.id = definition.id;
    this.name = definition.name;
    this.key = definition.key || '';
    this.colspan = Number.parseInt(String(definition.colspan || ''), 10) || false;
    this.height = Number.parseFloat(String(definition.height || '')) || 0.4;
    this.search_connected = definition.search_connected;
    this.filters_map = definition.filters || {};
    this.container_style = definition.container_style || {};
    this.title_style = definition.title_style || {};
    this.content_style = definition.content_style || {};
  }

  /** The board's search, translated to the fields of this tile. */
  get current_search(): SearchState {
    if (!this.search_connected) return {};
    const state = this.parent.editable_search_state;
    const search = and_domains(
      state.current_search,
      filter_domain(this.parent.get_search_args().custom_filter),
    );
    return { ...state, current_search: map_search(search, this.filters_map) };
  }
  get original_name(): string {
    return this.key || String(this.id);
  }

  /** Called once by the board, after the tile was created. */
  start(): void {}
  /** Applies the board's search if the tile is connected to it. With `again`, the search is the same as before. */
  search(_again = false): void {}
  /** Something that could not be read, and how to read it later. It is forgotten when the board drops the tile. */
  protected missing(what: string, read: () => unknown): Missing {
    return missing_in(this.parent, what, () => this.parent.widgets.includes(this) && read(), this);
  }

  // Design mode, in the browser host.
  edit_widget(): void {
    const { editor } = this.parent;
    if (editor) editor.openBoardWidgetScreen(this.id);
  }
  get_edition_context_menu(): ContextMenuOption[] {
    return [
      { label: 'Edit', action: () => this.edit_widget() },
      { label: 'Delete', action: () => this.parent.deleteWidget([this.id]) },
    ];
  }
  get_context_menu_options(_record?: unknown, screen: Screen = this.parent): ContextMenuOption[] {
    const { editor } = screen;
    return editor && editor.design_mode && editor.editable_widget() ? this.get_edition_context_menu() : [];
  }
  open_context_menu(target: unknown, event: unknown = false): void {
    if (!this.get_context_menu_options().length) return;
    const menu = this.parent.group.context_menu_handler;
    if (menu) menu.open(this, target, false, this.name, event);
  }
}

/** A tile that shows another view. */
export class ViewWidget extends BoardWidget {
  readonly view_definition: ViewDefinition | '' = '';
  private readonly widget_domain: FilterDomain | false;
  /** The view's fields are loaded, so rows can be shown. */
  private ready = false;
  /** The board has searched, but unsaved edits keep this form from following. */
  private is_behind = false;

  constructor(definition: BoardWidgetDefinition, board: BoardScreen) {
    super(definition, board);
    this.widget_domain = definition.widget_domain || false;
    if (!definition.widget_view) return;
    this.view_definition = { ...definition.widget_view, start_empty: true };
    this.colspan ||= 4;
  }

  override start(): void {
    this.open_view();
  }
  private open_view(): void {
    const { parent: board, view_definition, name } = this;
    if (!view_definition) return;
    const screen = add_screen(
      board.child_screens,
      { ...view_definition, ...this.get_view_overrides() },
      {
        search: { current_search: [] },
        set_active: false,
        // Also called if the first load fails and a later one succeeds.
        initialize_callback: ({ running_search }) => {
          this.ready = true;
          // The view may already have searched with a default filter of its own. Search again only if the board's
          // search must apply.
          if (board.has_searched && (this.search_connected || !running_search)) this.search();
        },
        context: {
          board_widget_id: this.id,
          board_tile: true,
          board_widget_domain: this.widget_domain,
        },
      },
    );
    if (!screen) {
      // The view isn't available now, for instance offline. Try again later.
      board.connection.recovery.read_later(this.missing('view', () => this.open_view()));
      return;
    }
    this.screen = screen;
    screen.parent = board;
    screen.set_title(name);
    // Without a `navigate` of its own, the tile follows links through the board.
    screen.navigate = false;
    if (screen.editor) screen.editor.main_editor = board.editor;
  }

  /**
   * Members of the view's definition that the tile replaces. The view's own page must not restore the search that a
   * user has left in a tile, so linked navigation is off.
   */
  get_view_overrides(): Partial<ViewDefinition> {
    const { view_group_info } = this.view_definition as ViewDefinition;
    return {
      custom_id: this.id as string,
      view_group: false,
      ...(view_group_info && { view_group_info: { ...view_group_info, linked_navigation: false } }),
      ...(this.search_connected && { filterable: false }),
    };
  }

  override search(again = false): void {
    const { screen, ready, search_connected } = this;
    if (!screen || !ready) return;
    // A form with unsaved edits is not searched again, so that the edits stay. Once they are saved or discarded, it
    // follows the board: people would take its record for the one that they have chosen there.
    const is_edited = () => screen.single_record && has_edits(screen);
    const follow = () => {
      if (is_edited() && search_connected && !again) this.follow_later(screen);
    };
    if (is_edited()) {
      follow();
      return;
    }
    const search = search_connected ? this.current_search : undefined;
    const run = () =>
      screen.do_search(
        search,
        false,
        // The user may type before the answer comes.
        again ? { _keep_page: true, _preserve_groups: true } : { is_too_late: is_edited },
      );
    in_background(screen.single_record ? run().then(follow) : keeping_edits(screen, run));
    if (search && screen.view.pivot_table) in_background(screen.loadFields(search));
  }

  private follow_later(screen: Screen) {
    if (this.is_behind) return;
    this.is_behind = true;
    when(
      () => !has_edits(screen),
      () => {
        this.is_behind = false;
        this.search();
      },
    );
  }
}

/** A button that runs an action. */
export class ActionWidget extends ViewWidget {
  readonly action: Action | '';
  /** The picture as a URL; empty until it is loaded. */
  @observable accessor image = '';
  readonly has_image: boolean | undefined;
  @observable accessor icon_name: string | undefined;
  readonly text_color: string | undefined;
  readonly icon_color: string | undefined;
  readonly background_color: string | undefined;

  constructor(definition: BoardWidgetDefinition, board: BoardScreen) {
    super(definition, board);
    this.action = definition.action ? new Action(definition.action, board) : '';
    this.has_image = definition.has_image;
    this.icon_name = definition.icon_name;
    this.text_color = definition.text_color;
    this.icon_color = definition.icon_color;
    this.background_color = definition.background_color;
    this.colspan ||= 2;
  }

  override start(): void {
    super.start();
    in_background(this.getImage());
  }

  async getImage(): Promise<void> {
    if (!this.has_image) return;
    const args = { widget_id: this.id };
    const options = { cached: true, blob: true, again: this.missing('image', () => this.getImage()) };
    const answer = await ask(this.parent.connection, '/widget_image', args, is_download, options);
    this.image = (await read_content(answer)) || this.image;
  }
}
