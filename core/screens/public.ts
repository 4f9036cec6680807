import { action, observableRef } from 'mobx';
import { getDefaultLang } from '../expr/common/language';
import type { FieldDefinition } from '../fields/types';
import type { ActionDefinition } from '../records/types';
import type { Connection } from '../session/connection/connection';
import { add_screen } from '../session/open-screens/add-screen';
import { ScreenGroup, type WidgetsRegistry } from '../session/open-screens/screen-group';
import { is_form_definition, is_form_or_none } from '../session/open-screens/stand-alone-form';
import { in_background } from '../session/requests/background';
import { ask_or_reject } from '../session/requests/reading';
import { CustomViewRegistry } from './custom-views';
import type { Screen } from './screen/screen';
import type { Navigate, ViewDefinition } from './types';

/** A view that anybody can open by its address, without signing in. */
export class PublicScreen {
  readonly custom_views: CustomViewRegistry;
  @observableRef accessor screen: Screen | false = false;
  @observableRef accessor error: string | false = false;
  /** Must be set before the view's definition arrives. */
  readonly?: boolean;

  constructor(
    readonly public_uuid: string,
    readonly connection: Connection,
    readonly navigate: Navigate = false,
    widgets: WidgetsRegistry = {},
    custom_views: CustomViewRegistry | false = false,
  ) {
    this.custom_views = custom_views || new CustomViewRegistry(connection);
    in_background(this.initialize(public_uuid, widgets));
  }

  async initialize(uuid: string, widgets: WidgetsRegistry = {}): Promise<void> {
    const path = `/public/${encodeURIComponent(uuid)}/definition`;
    const answer = await ask_or_reject(this.connection, path, { lang: getDefaultLang() }, is_form_or_none);
    if (!is_form_definition(answer)) return this.setError('No screen found');
    await this.ensureCustomPackage(answer.view);
    this.setScreen(answer.view, answer.fields, answer.actions, widgets);
  }
  /** Loads the code of a custom view. If that fails, the view is shown as a plain list or form. */
  async ensureCustomPackage({ type, custom_package, id }: ViewDefinition): Promise<void> {
    if (type !== 'custom' || !custom_package) return;
    try {
      await this.custom_views.ensure(custom_package, 'published', { view_id: id });
    } catch (error) {
      console.warn('The bundle of a public view could not be loaded:', String(error));
    }
  }
  @action setScreen(
    view: ViewDefinition,
    fields: readonly FieldDefinition[] | undefined,
    actions: readonly ActionDefinition[] | undefined,
    widgets: WidgetsRegistry = {},
  ) {
    const group = new ScreenGroup(this.connection, true, false, widgets, false, this.custom_views);
    const screen = add_screen(
      group,
      { public: true, ...view },
      {
        navigate: this.navigate || undefined,
        search: [],
        initialize_fields: false,
        initialize_actions: false,
      },
    );
    if (!screen) return this.setError('No screen found');
    screen.createFields(fields ?? []);
    screen.createActions(actions ?? []);
    screen.loadingFields = false;
    if (this.readonly) screen.set_readonly(true);
    this.screen = screen;
  }
  @action setError(error: string) {
    this.error = error;
  }
}
