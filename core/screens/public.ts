import { action, observableRef } from 'mobx';
import { getDefaultLang } from '../expr/common/language';
import type { FieldDefinition } from '../fields/types';
import type { ActionDefinition } from '../records/types';
import { add_screen } from '../session/add-screen';
import { in_background } from '../session/background';
import type { Connection } from '../session/connection/connection';
import type { CustomViewRegistry } from '../session/custom-views';
import { ask_or_reject } from '../session/reading';
import { ScreenGroup, type WidgetsRegistry } from '../session/screen-group';
import { session_services } from '../session/services';
import { is_form_definition, is_form_or_none } from '../session/stand-alone-form';
import type { Screen } from './screen/screen';
import type { Navigate, ViewDefinition } from './types';

/** A view that anybody can open by its address, without signing in. */
export class PublicScreen {
  readonly custom_views: CustomViewRegistry | false;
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
    const { CustomViewRegistry } = session_services;
    this.custom_views = custom_views || (CustomViewRegistry ? new CustomViewRegistry(connection) : false);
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
    if (type !== 'custom' || !custom_package || !this.custom_views) return;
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
