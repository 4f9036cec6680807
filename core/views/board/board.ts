import { action, observable, observableRef, runInAction } from 'mobx';
import { ScreenLayout } from '../../screens/layout';
import { Screen } from '../../screens/screen/screen';
import { take_over } from '../../screens/screen/search';
import { choose_first_search } from '../../screens/screen/set-up';
import type { LayoutDefinition, MaybeSearch, SearchOptions, ViewDefinition } from '../../screens/types';
import { missing_in } from '../../session/connection/recovery';
import { ask_person } from '../../session/notices/questions';
import type { ScreenGroup } from '../../session/open-screens/screen-group';
import { given_search } from '../../session/open-screens/search-state';
import type { Ahead } from '../../session/requests/ahead';
import { in_background } from '../../session/requests/background';
import { write_design } from '../../session/requests/design-write';
import { Failure, tell_refusal } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { ask, description, list_of, object_with } from '../../session/requests/reading';
import type { ScreenArguments } from '../arguments';
import { SupersetDashboardWidget } from './dashboard';
import { IndicatorWidget } from './indicator';
import { filter_domain } from './mapped-search';
import { ActionWidget, BoardWidget, type BoardWidgetDefinition, ViewWidget } from './widgets';

type WidgetClass = new (definition: BoardWidgetDefinition, board: BoardScreen) => BoardWidget;

export const board_widget_types = new Map<string, WidgetClass>([
  ['view', ViewWidget],
  ['indicator', IndicatorWidget],
  ['action', ActionWidget],
  ['superset_dashboard', SupersetDashboardWidget],
]);

const are_tiles = description(list_of(object_with<BoardWidgetDefinition>({})));

const tiles_path = '/view/widgets';

/** Requests the tiles of a board whose definition is still being loaded. */
export const read_tiles_ahead = (ahead: Ahead, { id }: ViewDefinition) =>
  ahead.read(tiles_path, { view_id: id }, are_tiles);

/** A dashboard. It has no records of its own, and passes its search on to its tiles. */
export class BoardScreen extends Screen {
  @observableRef accessor widgets: readonly BoardWidget[] = [];
  @observable accessor widgets_loaded = false;
  /** The board waits for the filter bar to search with its default values. They only apply when the board opens. */
  @observable accessor awaits_filters = false;
  private has_opened = false;
  /** The screens of the tiles, by widget id. */
  child_screens!: ScreenGroup;
  /** Set by the board's first search. A tile that becomes ready later must start its own search. */
  has_searched = false;
  private readonly widget_loads = latest_only();

  constructor(...given: ScreenArguments) {
    // The other arguments are for views with records.
    super(...(given.slice(0, 8) as ScreenArguments));
  }

  override start(): void {
    this.child_screens = this.group.createGroup(this.connection, true);
    if (this.editor) this.editor.default_left_toolbar = false;
    super.start();
  }

  override get tiles(): ScreenGroup {
    return this.child_screens;
  }
  get view_widgets(): BoardWidget[] {
    return this.widgets.filter(({ type }) => type === 'view');
  }
  get action_widgets(): BoardWidget[] {
    return this.widgets.filter(({ type }) => type === 'action');
  }
  get search_connected_widgets(): BoardWidget[] {
    return this.widgets.filter(({ search_connected }) => search_connected);
  }
  get not_search_connected_widgets(): BoardWidget[] {
    return this.widgets.filter(({ search_connected }) => !search_connected);
  }

  override async initialize(
    _given: MaybeSearch,
    layout: LayoutDefinition | undefined,
    _again = false,
    bypass_cache = false,
  ): Promise<void> {
    this.load_failed = false;
    this.has_searched = false;
    const [, loaded] = await Promise.all([this.loadFields({}, {}, bypass_cache), this.loadWidgets()]);
    if (loaded === false) this.load_failed = true;
    if (this.load_failed || !loaded) return;
    if (this.use_view_layout) this.set_view_layout(new ScreenLayout(this, layout));
    runInAction(() => choose_first_search(this, given_search(this.first_search) ?? {}));
    await this.do_search(this.first_search);
  }

  /** Gives false if the tiles could not be read, and undefined if a newer load has begun. */
  async loadWidgets(): Promise<boolean | undefined> {
    const is_latest = this.widget_loads();
    const again = missing_in(this, 'tiles', () => this.load_failed && this.retry_load());
    const args = { view_id: this.id };
    const definitions = await ask(this.connection, tiles_path, args, are_tiles, { again });
    if (!is_latest()) return;
    if (definitions instanceof Failure) {
      tell_refusal(this.connection, definitions);
      return false;
    }
    this.createWidgets(definitions);
    return true;
  }

  @action createWidgets(definitions: readonly BoardWidgetDefinition[]): void {
    // The group finds screens by id, and a tile may have the id of another tile's view. With the old screens in the
    // group, a tile could get the wrong one.
    this.child_screens.clear();
    this.widgets = definitions.map(definition => this.create_widget(definition));
    this.widgets_loaded = true;
  }

  /** If one tile can't be built, the others still work. */
  private create_widget(definition: BoardWidgetDefinition): BoardWidget {
    const WidgetType = board_widget_types.get(definition.type) ?? BoardWidget;
    try {
      const widget = new WidgetType(definition, this);
      widget.start();
      return widget;
    } catch (error) {
      console.warn(`Tile ${definition.id} can't be built:`, (error as Error).message);
      return new BoardWidget(definition, this);
    }
  }

  /** Starts the searches of the tiles and resolves at once. Each tile shows its own progress and failure. */
  override async do_search(
    given?: MaybeSearch,
    _unused?: unknown,
    options: SearchOptions = {},
  ): Promise<unknown> {
    const state = given_search(given);
    const again = !state || !!options._keep_page;
    runInAction(() => {
      // Grouping is up to each tile.
      if (state) take_over(this, { ...state, group_by: undefined });
      // The tiles can't apply an unreadable filter, so it must not show as active.
      if (!filter_domain(this.get_search_args().custom_filter)) {
        this.active_smart_filter = false;
        this.active_tab_domain = false;
      }
      if (this.filters) this.filters.setInitialFilters(!this.has_opened);
      // The filter bar will search by itself, with its default values as clauses.
      this.awaits_filters =
        !this.has_opened &&
        !!this.filters &&
        this.filters.has_default_values &&
        this.filters.some_applied &&
        !this.current_search.length;
    });
    if (this.awaits_filters) return;
    // Default values are only known once tiles and fields are loaded.
    this.has_opened ||= this.widgets_loaded && !this.loadingFields;
    this.has_searched = true;
    for (const widget of this.search_connected_widgets) widget.search(again);
    for (const widget of this.not_search_connected_widgets) widget.search(again);
  }

  // Design mode, in the browser host.
  async deleteWidget(ids: readonly (number | string)[]): Promise<void> {
    const run = () => in_background(this._delete_widget(ids));
    const message = 'Are you sure you want to delete this widget ?';
    ask_person(this.connection, message, [['OK', 'primary', run]], { html: true, back: true });
  }
  async _delete_widget(ids: readonly (number | string)[]): Promise<void> {
    const answer = await write_design(this, '/view_handler/board/widget/delete', { ids });
    if (answer instanceof Failure) return;
    await this.reinitialize();
    this.notifications.addSnack({ message: 'Widget Deleted', level: 'error', timeout: 2000 });
  }
}
