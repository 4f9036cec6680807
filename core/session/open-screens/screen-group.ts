import { action, observable, observableRef } from 'mobx';
import { leave_out_of_copies } from '../../expr/scripts/copies';
import type { Maybe } from '../../fields/types';
import type {
  AttachmentCaptureHandler,
  ContextMenuHandler,
  NoteCaptureHandler,
} from '../../providers/ui-handlers';
import type { CustomViewEntry, CustomViewRegistry } from '../../screens/custom-views';
import type { Screen } from '../../screens/screen/screen';
import type {
  ActionTitles,
  DataCallback,
  FileHandler,
  MaybeSearch,
  Navigate,
  ScreenCallback,
  ScreenContext,
  ViewDefinition,
  ViewId,
} from '../../screens/types';
import type { Connection } from '../connection/connection';
import { same_id } from '../requests/answers';
import { in_background } from '../requests/background';
import { tell_failure } from '../requests/failures';
import { type ScreenClass, screen_class_of } from './screen-types';
import { given_search } from './search-state';

/** The host's named widgets: the component that draws a field type, and its options. */
export interface WidgetsRegistry {
  get?(type: string, name: string): unknown;
  get_definition?(type: string, name: string): unknown;
  /** Whether users can enter a value in such a field. Undefined when they can do so in every field. */
  can_edit?(type: string, widget: Maybe<string> | undefined): boolean;
}

type Key = ViewId;

/** The screens of one level of the interface. All screens are made here. */
export class ScreenGroup {
  static readonly script_members = [
    'connection',
    'sub_group',
    'screens',
    'active_screen',
    'addScreen',
    'getScreen',
    'removeScreen',
    'set_active_screen',
  ];

  @observableRef accessor connection: Connection;
  readonly screens = observable.map<Key, Screen>(undefined, { deep: false });
  /**
   * Forms with a new record that is not saved yet, while their view shows another record: see `put_aside`. Each has its
   * company and its view.
   */
  readonly begun = observable.map<Screen, string>(undefined, { deep: false });
  @observableRef accessor active_screen: Screen | false = false;
  @observableRef accessor context_menu_handler: ContextMenuHandler | false;
  @observableRef accessor attachment_capture_handler: AttachmentCaptureHandler | false;
  @observableRef accessor note_capture_handler: NoteCaptureHandler | false;
  @observableRef accessor widgets_registry: WidgetsRegistry;
  custom_views_channel = 'published';

  constructor(
    connection: Connection,
    readonly sub_group = false,
    context_menu_handler: ContextMenuHandler | false = false,
    widgets_registry: WidgetsRegistry = {},
    attachment_capture_handler: AttachmentCaptureHandler | false = false,
    public custom_views: CustomViewRegistry | false = false,
    note_capture_handler: NoteCaptureHandler | false = false,
  ) {
    this.connection = connection;
    this.context_menu_handler = context_menu_handler;
    this.widgets_registry = widgets_registry;
    this.attachment_capture_handler = attachment_capture_handler;
    this.note_capture_handler = note_capture_handler;
    leave_out_of_copies(this);
    if (!sub_group) connection.setMainScreenGroup(this);
  }

  /** Opens the screen of a view, or searches the one that is there. False when the view isn't available offline. */
  @action addScreen(
    view: ViewDefinition,
    navigate: Navigate = false,
    search_args?: MaybeSearch,
    action_titles: ActionTitles = {},
    set_active = true,
    modal: boolean | 'left' = false,
    parent: Screen | false = false,
    initialize_fields = true,
    initialize_actions = true,
    initialize_data = true,
    initialize_callback: ScreenCallback = false,
    fileHandler: FileHandler = false,
    data_callback: DataCallback = false,
    context?: ScreenContext,
    type_override: string | false = false,
  ): Screen | false {
    // A form that is given with all its parts requests nothing from the server.
    const asks = initialize_fields || initialize_actions || initialize_data;
    if (asks && this.connection.offline_mode && !this.connection.offlineAvailable(view.id)) {
      // The user has pressed something to open this dialog, so tell them why nothing opens.
      if (modal && set_active) tell_failure(this, 'offline');
      return false;
    }

    const key = view.custom_id || view.id;
    const type = type_override || view.type;
    const bundle = this.bundle_of(view, type);
    const kept = this.screens.get(key);
    let screen = kept;
    if (kept && this.can_reuse(kept, view, type, bundle?.hash ?? null)) {
      if (context) kept.set_context(context);
      this.title_screen(kept, search_args, action_titles);
      in_background(kept.follow(search_args, !!(kept.start_empty || context?.start_empty)));
    } else {
      const TypeClass = type === 'custom' ? custom_class(view, bundle) : screen_class_of(type);
      screen = new TypeClass(
        this,
        view,
        this.connection,
        navigate,
        search_args || false,
        action_titles,
        modal,
        parent,
        initialize_fields,
        initialize_actions,
        initialize_data,
        initialize_callback,
        fileHandler,
        data_callback,
        false,
        context,
        type_override,
      );
      screen.custom_bundle_hash = bundle?.hash ?? null;
      this.screens.set(key, screen);
      try {
        screen.start();
      } catch (error) {
        // A view that can't be started must not leave a half-made screen behind.
        if (kept) this.screens.set(key, kept);
        else this.screens.delete(key);
        throw error;
      }
      this.title_screen(screen, search_args, action_titles);
    }
    if (set_active && screen) this.set_active_screen(screen);
    return this.screens.get(key) ?? false;
  }

  /** Removes the screens in the fields of the former screen. Its fields make them again when needed. */
  @action set_active_screen(screen: Screen) {
    if (this.active_screen) {
      const embedded = this.active_screen.field_childs;
      for (const key of [...embedded.screens.keys()]) embedded.removeScreen(key);
    }
    this.active_screen = screen;
  }

  /** Only removes the screen from the group. The screen itself isn't ended. */
  @action removeScreen(key: Key) {
    this.screens.delete(key);
  }

  @action clear() {
    this.screens.clear();
    this.begun.clear();
  }

  getScreen(id: ViewId): Screen | undefined {
    return [...this.screens.values()].find(screen => same_id(screen.id, id));
  }

  /** A group that shares this one's handlers and registries. Pass `sub_group` true for a child group. */
  createGroup(
    connection: Connection,
    sub_group = false,
    context_menu_handler?: ContextMenuHandler | false,
    widgets_registry?: WidgetsRegistry,
    attachment_capture_handler?: AttachmentCaptureHandler | false,
    custom_views?: CustomViewRegistry | false,
    note_capture_handler?: NoteCaptureHandler | false,
  ): ScreenGroup {
    return new ScreenGroup(
      connection,
      sub_group,
      context_menu_handler || this.context_menu_handler,
      widgets_registry || this.widgets_registry,
      attachment_capture_handler || this.attachment_capture_handler,
      custom_views || this.custom_views,
      note_capture_handler || this.note_capture_handler,
    );
  }

  private bundle_of(view: ViewDefinition, type: string) {
    if (type !== 'custom' || !this.custom_views || !view.custom_package) return null;
    return this.custom_views.get(view.custom_package.key, this.custom_views_channel);
  }

  private can_reuse(kept: Screen, view: ViewDefinition, type: string, hash: string | null): boolean {
    return (
      this.screens.has(view.id) &&
      !view.multi_model_view &&
      !view.pivot_table &&
      kept.type === type &&
      !(type === 'custom' && (kept.custom_bundle_hash ?? null) !== hash)
    );
  }

  private title_screen(screen: Screen, search_args: MaybeSearch, titles: ActionTitles) {
    const action_id = given_search(search_args)?.action_id;
    const own = action_id ? titles?.[action_id] : undefined;
    screen.set_title(typeof own === 'object' ? own.title : screen.view.title);
  }
}

/** Removes a screen from its group. This is how a dialog is closed. A later dialog of the same view stays open. */
export function remove_screen(screen: Screen) {
  const { group, view, id } = screen;
  const key = view.custom_id || id;
  if (group.screens.get(key) === screen) group.removeScreen(key);
}

function custom_class(view: ViewDefinition, bundle: CustomViewEntry | null): ScreenClass {
  if (bundle?.ScreenClass) return bundle.ScreenClass;
  return screen_class_of(view.custom_package?.record_mode === 'single' ? 'form' : 'list');
}
