import { action, observable, observableRef } from 'mobx';
import { environment } from '../expr/environment';
import { evalExpr, filled_text } from '../expr/templates';
import type { Field } from '../fields/field/field';
import type { Record } from '../records/record/record';
import type { RecordGroupHost } from '../records/record-group-host';
import type { RecordValues } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import type { Connection } from './connection/connection';
import type { Locale } from './language/locale';
import { screens_of, with_opened } from './open-screens/in-sight';
import type { ScreenGroup } from './open-screens/screen-group';
import {
  create_form,
  type FormDefinition,
  is_form_definition,
  set_form_record,
} from './open-screens/stand-alone-form';
import type { Ahead } from './requests/ahead';
import { bare_id, is_object } from './requests/answers';
import { in_background } from './requests/background';
import { Failure } from './requests/failures';
import { ask, description, type Shape } from './requests/reading';
import { Retry } from './requests/retry';
import { write } from './requests/writing';
import { begin_in_session, is_session_over } from './session-owner';
import type { ContextValue, UserContextValues } from './types';
import { forget_screens, resume_work, sign_out } from './unsaved-work';

/** There is always a user, so an empty answer is none. */
export const is_context: Shape<UserContextValues> = (answer): answer is UserContextValues =>
  is_object(answer) && !answer.error && Object.keys(answer).length > 0;
const is_context_form = description(
  (answer): answer is { view: FormDefinition; appbar_info?: unknown } =>
    is_object(answer) && is_form_definition(answer.view),
);

const form_path = '/user/context_view';
const form_args = () => ({ environment: environment() });

/** Requests the context form of a user whose context is still being loaded. */
export const read_context_form_ahead = (ahead: Ahead) =>
  ahead.read(form_path, form_args(), is_context_form, true);

/** The id or code of a context value, as text. */
function context_key(value: unknown): string {
  const key = bare_id(value);
  return key === null || key === undefined || key === false ? '' : String(key);
}

const groups_key = (groups: unknown) => (Array.isArray(groups) ? groups.map(context_key).join(',') : '');

/**
 * For a change of the company. Rows stay selected while other pages and screens are shown, so the next action could
 * change rows of the former company, out of sight.
 */
function deselect_rows(group: ScreenGroup | false) {
  const lists: readonly RecordGroupHost[] = screens_of(group).flatMap(with_opened);
  for (const list of lists) if (list.selected_records?.length) list.set_selected_record?.([]);
}

function context_value(value: unknown): ContextValue {
  return typeof value === 'string' || typeof value === 'number' || is_object(value) ? value : null;
}

/** Context values that the server must know as soon as they change, and the member that holds each. */
const server_values = [
  ['role', 'role'],
  ['lang', 'lang'],
  ['current_app', 'current_app'],
  ['portal_company', 'portal_company'],
  ['active_workspace', 'workspace'],
] as const;

/** What is sent with requests before the context form is loaded: the company, role and so on, by their ids. */
export function setting_of(context: UserContextValues): RecordValues {
  const known = server_values.map(([name]) => [name, bare_id(context[name])] as const);
  const { active_groups: groups } = context;
  return {
    ...Object.fromEntries(known.filter(([, id]) => id)),
    ...(Array.isArray(groups) && groups.length && { active_groups: groups.map(bare_id) }),
  };
}

/**
 * The user who is signed in, and the setting in which they work: role, language, company, workspace and groups. The
 * server describes it as a form, and the values of its record are sent with every request.
 */
export class UserContext {
  static readonly script_members = [
    'role',
    'lang',
    'current_app',
    'portal_company',
    'company',
    'workspace',
    'active_groups',
    'available_workspaces',
    'user_name',
    'user_email',
    'locale',
    'screen',
    'base_values',
    'appbar_data',
    'allowed_file_types',
    'max_file_size_mb',
    'max_file_size',
    'get_all_values',
    'get_field',
    'get_value',
    'get_string_value',
  ];

  @observableRef accessor screen: Screen | '' = '';
  @observable accessor initialized = false;
  @observableRef accessor role: ContextValue = null;
  @observableRef accessor lang: ContextValue = null;
  @observableRef accessor current_app: ContextValue = null;
  @observableRef accessor locale: Locale;
  @observableRef accessor portal_company: ContextValue = null;
  @observableRef accessor workspace: ContextValue = null;
  @observableRef accessor active_groups: ContextValue[] = [];
  @observable accessor user_name = '';
  @observable accessor user_email = '';
  @observable accessor workspace_mode = false;
  @observableRef accessor available_workspaces: ContextValue[] = [];
  appbar_expression = '';
  readonly view_editor: boolean | undefined;
  readonly chat_enabled: boolean | undefined;
  readonly ai_enabled: boolean | undefined;

  /** Frozen, because scripts can read it, and its id decides whose unsent work the device brings back. */
  readonly base_values: Readonly<UserContextValues>;
  /** What the server last confirmed. A rebuilt form starts from it. */
  private in_force: UserContextValues;
  /** True while this class fills the form. The changes are then not the user's. */
  private filling = false;
  private updates: Promise<unknown> = Promise.resolve();
  private updates_waiting = 0;
  /** Changes that were sent and are not confirmed yet. The user may have gone back to the current value meanwhile. */
  private wished: UserContextValues = {};
  /** Ends when the request for the form was first answered or has failed. Until then, requests lack some values. */
  first_answer: Promise<void> | undefined;
  private readonly form_retry: Retry;
  private readonly terms_retry: Retry;

  constructor(
    readonly connection: Connection,
    base_values: UserContextValues,
  ) {
    begin_in_session(this);
    this.base_values = Object.freeze({ ...base_values });
    this.form_retry = new Retry(undefined, connection);
    this.terms_retry = new Retry(undefined, connection);
    this.in_force = { ...base_values };
    this.view_editor = base_values.view_editor;
    this.chat_enabled = base_values.chat_enabled;
    this.ai_enabled = base_values.ai_enabled;
    this.locale = connection.locale!;
    this.portal_company = base_values.portal_company ?? null;
    this.role = base_values.role ?? null;
    this.lang = base_values.lang ?? null;
  }

  /** Loads the context form, which tells what of the context is sent with requests. */
  start() {
    // A server that is restarting refuses for a while, and one without such a form refuses always. So stop after five.
    let answered = 0;
    const load = async () => {
      if (this.initialized || is_session_over(this)) return;
      const failure = await this.load_form();
      if (failure?.kind === 'unreachable' || (failure && ++answered < 5)) this.form_retry.later(start);
    };
    const start = () => in_background(load());
    this.first_answer = load();
    in_background(this.first_answer);
  }

  get company(): string {
    return context_key(this.portal_company);
  }

  get appbar_data(): string {
    const record = this.record;
    if (!record || !this.appbar_expression) return '';
    return filled_text(evalExpr(record.get_all_values(), this.appbar_expression));
  }

  get allowed_file_types(): UserContextValues['allowed_file_types'] {
    return this.base_values.allowed_file_types;
  }

  get max_file_size_mb(): number | undefined {
    return this.base_values.max_file_size;
  }

  /** In bytes; false without a limit. */
  get max_file_size(): number | false {
    return this.max_file_size_mb ? this.max_file_size_mb * 1024 * 1024 : false;
  }

  private get record(): Record | false {
    return (this.screen && this.screen.active_record) || false;
  }

  /** Puts new values over the current ones. Keys that are missing stay as they are. */
  @action setValues(values: UserContextValues, to_record = false) {
    const all = { ...this.in_force, ...values };
    this.in_force = all;
    this.setLang(all.lang);
    this.setRole(all.role);
    this.setCurrentApp(all.current_app);
    this.setPortalCompany(all.portal_company);
    this.setLocale(all.locale);
    this.setWorkspace(all.active_workspace);
    this.setActiveGroups(all.active_groups ?? []);
    this.setAccountInfo(all);
    if (to_record) this.fill_record(values);
  }

  get_all_values(): RecordValues {
    const values: RecordValues = {};
    const record = this.record;
    if (!this.screen || !record) return values;
    for (const field of this.screen.fields) {
      if (field.has_value(record)) values[field.name] = record.get_value(field.name);
    }
    return values;
  }

  /**
   * The values that are sent with every request. Before the form is loaded they come from the session, so that no work
   * is saved for another company.
   */
  get sent_values(): RecordValues {
    return this.initialized ? this.get_all_values() : setting_of(this.in_force);
  }

  get_field(name: string): Field | undefined {
    return this.screen ? this.screen.fields.find(field => field.name === name) : undefined;
  }

  get_value(name: string): unknown {
    return this.get_field(name)!.get_value(this.record as Record);
  }

  get_string_value(name: string): string {
    const field = this.get_field(name);
    return (field && this.record && field.get_string_value(this.record)) || '';
  }

  setLocale(values: UserContextValues['locale']) {
    if (!this.locale) return;
    const new_lang = values?.lang && values.lang !== this.locale.lang ? values.lang : undefined;
    this.locale.set_values(values);
    if (new_lang) this.load_terms(new_lang);
  }

  /** Without the server's texts half of the app stays in English, so a lost request is sent again. */
  private load_terms(lang: string) {
    const { locale } = this;
    const load = () => {
      if (this.connection.locale !== locale || locale.lang !== lang) return;
      locale.loadLocalTranslations(lang).catch(() => this.terms_retry.later(load));
    };
    load();
  }

  reloadRole(role?: ContextValue) {
    this.setRole(role);
    this.connection
      .loadRoutes(this.role)
      .catch(error => console.error('The menu could not be loaded', error));
  }

  /**
   * Sends a change of the context, and applies the server's answer. Changes are sent one after another. When one
   * fails, the form returns to the current values.
   */
  async updateUserContext(values: UserContextValues, reload_view = false): Promise<void> {
    this.updates_waiting++;
    this.wished = { ...this.wished, ...values };
    if (!this.connection.loading) this.connection.toogleLoading();
    const update = this.updates.then(() => this.post_update(values, reload_view));
    this.updates = update.catch(() => undefined);
    try {
      await update;
    } finally {
      this.updates_waiting--;
      if (!this.updates_waiting) this.wished = {};
      if (!this.updates_waiting && this.connection.loading) this.connection.toogleLoading();
    }
  }

  private async post_update(values: UserContextValues, reload_view: boolean) {
    const { connection } = this;
    const body = { environment: environment(), values };
    const answer = await write(this, 'POST', '/user/context/update', body, is_context);
    if (is_session_over(this)) return;
    if (answer instanceof Failure) {
      if (this.updates_waiting <= 1) this.restore_record();
      return;
    }
    // View definitions contain texts in the language in which they were requested.
    if (context_key(answer.lang) && context_key(answer.lang) !== context_key(this.lang)) {
      connection.forgetDefinitions();
    }
    try {
      await connection.loadRoutes();
      if (reload_view && !is_session_over(this)) await this.getUserContextView({ reset_cache: true });
    } catch (error) {
      // The server has accepted the change, so the values must follow even if something could not be reloaded.
      console.error('The menu or the context form could not be loaded again', error);
    }
    if (is_session_over(this)) return;
    // If a newer change waits, the form shows that one already.
    const is_last = this.updates_waiting <= 1;
    const { company } = this;
    this.setValues(answer, is_last);
    in_background(connection.store_context(answer));
    deselect_rows(connection.main_screen_group);
    if (is_last) this.search_active_screen();
    if (company !== this.company) resume_work(connection);
  }

  onRecordUpdate(record: Record) {
    if (this.filling) return;
    const changed = new Set<string>();
    for (const [name, member] of server_values) {
      const key = context_key(record.get_value(name));
      if (key && key !== context_key(name in this.wished ? this.wished[name] : this[member]))
        changed.add(name);
    }
    const { active_groups = this.active_groups } = this.wished;
    if (groups_key(record.get_value('active_groups')) !== groups_key(active_groups)) {
      changed.add('active_groups');
    }
    if (!changed.size) return this.search_active_screen();

    if (changed.has('lang')) {
      const group = this.connection.main_screen_group;
      if (group) forget_screens(group);
      this.connection.cache.clear();
    }
    this.updateUserContext(record.get_all_values(), changed.has('portal_company')).catch(error =>
      console.error('The user context could not be changed', error),
    );
  }

  createScreen(definition: FormDefinition): Screen {
    return create_form(this.connection, definition, {
      navigate: (...args) => {
        const { navigate } = this.connection.router;
        return navigate ? navigate(...args) : undefined;
      },
      data_callback: record => this.onRecordUpdate(record),
    });
  }

  @action setScreen(definition: FormDefinition) {
    const screen = this.createScreen(definition);
    this.without_callback(() => set_form_record(screen, this.in_force));
    screen.set_actions_map({ logout: () => sign_out(this.connection) });
    this.screen = screen;
    this.initialized = true;
  }

  @action setRole(role?: ContextValue) {
    this.role = role || this.record_value('role', role);
  }

  @action setCurrentApp(app?: ContextValue) {
    this.current_app = app || this.record_value('current_app', app);
  }

  @action setWorkspace(workspace?: ContextValue) {
    this.workspace = workspace || this.record_value('active_workspace', workspace);
  }

  @action setPortalCompany(company?: ContextValue) {
    this.portal_company = company || this.record_value('portal_company', company);
  }

  @action setLang(lang?: ContextValue) {
    this.lang = lang || this.record_value('lang', lang);
  }

  @action setActiveGroups(groups: ContextValue[]) {
    this.active_groups = groups;
  }

  @action setAccountInfo(values: UserContextValues) {
    this.user_name = values.name || '';
    this.user_email = values.email || '';
    this.workspace_mode = !!values.single_role;
    this.available_workspaces = values.available_workspaces || [];
  }

  async switchWorkspace(workspace?: ContextValue): Promise<void> {
    if (!workspace || context_key(workspace) === context_key(this.workspace)) return;
    try {
      // The form comes first, because the next requests must already carry the new workspace.
      this.fill_record({ active_workspace: workspace });
      await this.updateUserContext({ active_workspace: workspace });
    } catch (error) {
      console.error('The workspace could not be changed', error);
    }
  }

  async getUserContextView(options: { reset_cache?: boolean } = {}): Promise<void> {
    await this.load_form(options);
  }

  /** Gives the reason when there is no form. */
  private async load_form({ reset_cache }: { reset_cache?: boolean } = {}): Promise<Failure | undefined> {
    const options = { cached: true, reset_cache };
    const answer = await ask(this.connection, form_path, form_args(), is_context_form, options);
    if (is_session_over(this)) return undefined;
    if (answer instanceof Failure) return answer;
    this.appbar_expression = String(answer.appbar_info ?? '');
    this.setScreen(answer.view);
    return undefined;
  }

  private record_value(name: string, missing: ContextValue = null): ContextValue {
    return this.record ? context_value(this.record.get_value(name)) : missing;
  }

  private without_callback(fill: () => void) {
    this.filling = true;
    try {
      fill();
    } finally {
      this.filling = false;
    }
  }

  private fill_record(values: UserContextValues) {
    const { record } = this;
    if (record) this.without_callback(() => record.set_values(values));
  }

  private restore_record() {
    const values = Object.fromEntries(server_values.map(([name, member]) => [name, this[member]]));
    this.fill_record({ ...values, active_groups: this.active_groups });
  }

  private search_active_screen() {
    const group = this.connection.main_screen_group;
    if (group && group.active_screen) in_background(group.active_screen.do_search());
  }
}
