import { action, computed, observable, observableRef } from 'mobx';
import type { ConversationEntry } from '../../agents/types';
import type { EditorConfig } from '../../design/editor-config';
import { leave_out_of_copies } from '../../expr/scripts/copies';
import type { Database } from '../../offline/database';
import type { DocumentsLoader } from '../../offline/documents';
import type { FileHandler, Navigate, SearchState, ViewDefinition, ViewId } from '../../screens/types';
import type { Locale } from '../language/locale';
import type { Menu, MenuTreeEntry } from '../navigation/menu';
import type { ViewNavigationSession } from '../navigation/navigation-session';
import type { NotificationManager } from '../notices/snacks';
import type { ScreenGroup } from '../open-screens/screen-group';
import { Cache } from '../requests/cache';
import { latest_only } from '../requests/latest';
import { Reactions } from '../requests/reactions';
import { Retry } from '../requests/retry';
import { applyConnectionConfig, type Storage } from '../storage';
import type { IconManager } from '../theme/icons';
import type {
  ConnectionInfo,
  ContextValue,
  DownloadedFile,
  MenuAnswer,
  OfflineAccess,
  RequestArgs,
  SessionRecord,
  UserContextValues,
} from '../types';
import type { UserContext } from '../user-context';
import * as addresses from './addresses';
import * as network from './network';
import { Recovery } from './recovery';
import * as requests from './requests';
import * as routes from './routes';
import * as session from './session';

export type Headers = { [name: string]: string };
export type { DispatchOptions } from './requests';

/** The session with one server. Every request goes through `dispatch`. Call `start()` once after construction. */
export class Connection {
  /** The only members that scripts of views may read. The token, which signs requests, is not among them. */
  static readonly script_members = [
    'status',
    'user_context',
    'locale',
    'menu',
    'notifications',
    'main_screen_group',
    'offline_mode',
    'loading',
    'routes',
    'visible_routes',
    'getRouteById',
    'getRouteDefinitionById',
    'getRouteDefinitionByKey',
    'getFullDefinitionById',
    'ensureRouteDefinition',
    'dispatch',
  ];

  // Configuration.
  external_handler: ConnectionInfo | false = false;
  config: ConnectionInfo | undefined;
  @observable accessor api_path: string | false = '';
  auth_proxy: string | false = false;
  /** The server's origin. Set only when an authentication proxy has chosen the server. */
  @observable accessor base_path = '';

  // Session.
  /** True while a session is open, false without one, undefined while the stored session is being read. */
  @observable accessor status: boolean | undefined = false;
  @observable accessor token = '';
  /** The session is open, but its user context or its routes could not be loaded. `retry_opening()` tries again. */
  @observable accessor opening_failed = false;
  /** The last sign-in got no answer from the server, so its password may be right. */
  sign_in_unheard = false;
  /** Retries opening a session. Before that succeeds, no other request is sent that would notice the server. */
  readonly reopening = new Retry();
  @observableRef accessor superset: NonNullable<SessionRecord['superset']> = {};
  @observableRef accessor user_context: UserContext | false = false;
  locale!: Locale;
  icon_manager!: IconManager;
  @observableRef accessor menu!: Menu;
  /** Stays empty on phones, which have no designer. */
  @observableRef accessor editor_config: Partial<EditorConfig> = {};
  storage!: Storage;
  notifications: NotificationManager;
  /** The host's loader of the local document store. */
  db_adapter: DocumentsLoader | false;
  @observableRef accessor db_handler: Database | undefined;
  @observable accessor offline_mode = false;
  readonly server_search = new network.ServerSearch(this);
  readonly recovery = new Recovery(() => this.offline_mode);
  readonly reactions = new Reactions();
  /** Number of reads that wait for the server. Long loads in the background let them go first. */
  reading = 0;
  @observableRef accessor status_getter: () => Promise<boolean> = network.browser_is_online;
  @observableRef accessor main_screen_group: ScreenGroup | false = false;
  @observable accessor loading = false;
  /** The host's handler of downloaded files, and its opener of absolute links. */
  fileHandler: FileHandler | undefined;
  linkOpener: ((url: string, link?: ConversationEntry | null) => unknown) | undefined;

  // Routes, definitions and requests.
  @observableRef accessor routes: ViewDefinition[] = [];
  /** True once the server has given the routes, even if there are none. */
  @observable accessor routes_loaded = false;
  @observableRef accessor menu_tree: MenuTreeEntry[] = [];
  @observableRef accessor custom_home_view: unknown;
  /** Complete view definitions, by the view's id as text. */
  readonly full_definitions = observable.map<string, ViewDefinition>(undefined, { deep: false });
  _definition_promises = new Map<string, Promise<ViewDefinition | false>>();
  @observableRef accessor router: Router = { routes: [], navigate: false };
  navigation_sessions = new Map<string, ViewNavigationSession>();
  @observableRef accessor cache = new Cache<Promise<unknown>>();

  /** Marks each initialisation and each opened session. Work of an older one stops at its next check. */
  readonly epochs = latest_only();
  readonly route_loads = latest_only();

  constructor(
    notifications: NotificationManager,
    info?: ConnectionInfo | false,
    load_db_adapter?: DocumentsLoader | false,
  ) {
    this.notifications = notifications;
    this.db_adapter = load_db_adapter || false;
    applyConnectionConfig(this, info);
    // Its configuration names the server that gets the next user's password.
    leave_out_of_copies(this);
  }

  /** Reads the stored session and opens it. */
  start(): Promise<void> {
    return this.initialize(this.notifications, this.external_handler, this.db_adapter);
  }
  initialize(
    notifications: NotificationManager,
    info: ConnectionInfo | false = false,
    load_db_adapter: DocumentsLoader | false = false,
  ): Promise<void> {
    return session.initialize(this, notifications, info, load_db_adapter);
  }

  // Entries in the device's storage, separate for each server.
  storageKey(key: string): string {
    return session.storageKey(this, key);
  }
  readScopedItem(key: string, migrate = false): Promise<string> {
    return session.readScopedItem(this, key, migrate);
  }
  async writeScopedItem(key: string, value: string): Promise<unknown> {
    return this.storage.setItem(this.storageKey(key), value);
  }
  async removeScopedItem(key: string): Promise<unknown> {
    return this.storage.removeItem(this.storageKey(key));
  }

  // The session.
  getSessionFromStorage(): Promise<void> {
    return session.getSessionFromStorage(this);
  }
  saveSessionToStorage(record: SessionRecord): Promise<void> {
    return session.saveSessionToStorage(this, record);
  }
  store_context(values: UserContextValues): Promise<void> {
    return session.store_context(this, values);
  }
  removeLocalSession(): Promise<unknown> {
    return session.removeLocalSession(this);
  }
  @action setSessionStatus(status: boolean | undefined) {
    this.status = status;
  }
  setSession(record: SessionRecord | null | undefined | false, restore = false): Promise<void> {
    return session.setSession(this, record, restore);
  }
  /** Loads what is still missing after `opening_failed`. */
  retry_opening(): Promise<boolean> {
    return session.retry_opening(this);
  }
  login(values: RequestArgs): Promise<SessionRecord | false> {
    return session.login(this, values);
  }
  @action logout(refused = false) {
    session.logout(this, refused);
  }
  getAvailableHosts(args: { email: string }): Promise<unknown> {
    return this.Get(args, `${this.auth_proxy || ''}/mid/v1/user/hosts`, this.getHeaders());
  }
  loadUserContext(): Promise<unknown> {
    return session.loadUserContext(this);
  }
  setUserContext(values: UserContextValues) {
    session.setUserContext(this, values);
  }
  resetUserContext(): Promise<void> {
    return session.resetUserContext(this);
  }
  setLocalDB(couch_db: OfflineAccess, context?: UserContextValues): Promise<void> {
    return session.setLocalDB(this, couch_db, context);
  }
  async reSync(): Promise<void> {
    await this.db_handler?.resync();
  }
  setEditorConfig() {
    session.setEditorConfig(this);
  }
  @action setOfflineMode(offline: boolean) {
    const is_back = this.offline_mode && !offline;
    this.offline_mode = offline;
    if (!offline) this.server_search.stop();
    if (is_back) this.recovery.recover();
  }
  @action setStatusGetter(getter: () => Promise<boolean>) {
    this.status_getter = getter;
  }
  @action setMainScreenGroup(group: ScreenGroup) {
    this.main_screen_group = group;
  }
  @action toogleLoading() {
    this.loading = !this.loading;
  }
  /** Called before every request. False without a network, and while the server can't be reached. */
  checkConnection(): Promise<boolean> {
    return network.check(this);
  }

  // Addresses.
  @action setApiPath(base: string) {
    this.base_path = base;
    this.api_path = `${base}/app/v1`;
  }
  getPath(path: string): string | false {
    return addresses.getPath(this, path);
  }
  getBasePath(): string {
    return addresses.getBasePath(this);
  }
  getFullPath(path: string): string | false {
    return addresses.getFullPath(this, path);
  }
  serializeQueryArgs(args: RequestArgs | null | undefined): { [name: string]: string } {
    return addresses.serializeQueryArgs(args);
  }
  createQuery(args: RequestArgs): string {
    return addresses.createQuery(args);
  }
  createUrl(state: SearchState): string {
    return addresses.createUrl(state);
  }

  // Requests.
  dispatch(
    type: string,
    path: string,
    args?: RequestArgs | null,
    raw_response = false,
    cache_write = false,
    blob = false,
    abortController?: AbortController | false | null,
    opts: requests.DispatchOptions = {},
  ): Promise<unknown> {
    return requests.dispatch(this, type, path, args, raw_response, cache_write, blob, abortController, opts);
  }
  getHeaders(): Headers {
    return requests.getHeaders(this);
  }
  handleNativeBlobResponse(answer: Response): Promise<DownloadedFile> {
    return requests.handleNativeBlobResponse(answer);
  }
  Get(
    args: RequestArgs | null | undefined,
    address: string,
    headers: Headers,
    raw_response = false,
    blob = false,
    cache_write = false,
    abortController?: AbortController | false | null,
    opts: requests.DispatchOptions = {},
  ): Promise<unknown> {
    return requests.get(this, args, address, headers, {
      raw_response,
      blob,
      cache_write,
      abortController,
      opts,
    });
  }
  async _Get(
    address: string,
    headers: Headers,
    raw_response = false,
    blob = false,
    abortController?: AbortController | false | null,
  ): Promise<unknown> {
    return (await requests.fetch_get(this, address, headers, { raw_response, blob, abortController })).result;
  }
  Post(
    args: RequestArgs | null | undefined,
    address: string,
    headers: Headers,
    raw_response = false,
    opts: requests.DispatchOptions = {},
  ): Promise<unknown> {
    return requests.write(this, 'POST', args, address, headers, raw_response, opts);
  }
  Put(
    args: RequestArgs | null | undefined,
    address: string,
    headers: Headers,
    raw_response = false,
    opts: requests.DispatchOptions = {},
  ): Promise<unknown> {
    return requests.write(this, 'PUT', args, address, headers, raw_response, opts);
  }
  Patch(
    args: RequestArgs | null | undefined,
    address: string,
    headers: Headers,
    raw_response = false,
    opts: requests.DispatchOptions = {},
  ): Promise<unknown> {
    return requests.write(this, 'PATCH', args, address, headers, raw_response, opts);
  }
  Delete(
    args: RequestArgs | null | undefined,
    address: string,
    headers: Headers,
    raw_response = false,
    opts: requests.DispatchOptions = {},
  ): Promise<unknown> {
    return requests.remove(this, args, address, headers, raw_response, opts);
  }

  // Routes and view definitions.
  @computed get visible_routes(): ViewDefinition[] {
    return this.routes.filter(route => route.visible_menu === true);
  }
  @computed get offline_master_routes(): ViewDefinition[] {
    return this.routes.filter(route => route.offline_master === true);
  }
  @computed get offline_routes(): ViewDefinition[] {
    return this.routes.filter(route => route.offline_available === true);
  }
  @computed get offline_models(): { model?: string; view: ViewId }[] {
    return this.offline_master_routes.map(route => ({ model: route.model, view: route.id }));
  }
  get is_sync_active(): boolean {
    return this.db_handler?.is_sync_active ?? false;
  }
  /** Gives the whole answer, or false when it contains no routes. The current routes then stay. */
  loadRoutes(role?: ContextValue): Promise<MenuAnswer | false> {
    return routes.loadRoutes(this, role);
  }
  getRouteById(id: ViewId | undefined): ViewDefinition | undefined {
    return routes.find_by_id(this.router.routes, id);
  }
  getRouteDefinitionById(id: ViewId | undefined): ViewDefinition | undefined {
    return routes.find_by_id(this.routes, id);
  }
  getRouteDefinitionByKey(key: string): ViewDefinition | undefined {
    return this.routes.find(route => route.key === key);
  }
  getFullDefinitionById(id: ViewId): ViewDefinition | undefined {
    return this.full_definitions.get(String(id));
  }
  ensureRouteDefinition(view_id: ViewId, options: { force?: boolean } = {}): Promise<ViewDefinition | false> {
    return routes.ensureRouteDefinition(this, view_id, options.force);
  }
  /** Makes every view load its definition again when it is next opened. Open screens keep theirs. */
  @action forgetDefinitions() {
    this.full_definitions.clear();
    this._definition_promises = new Map();
  }
  @action replaceRoute(route: ViewDefinition) {
    routes.replaceRoute(this, route);
  }
  @action setRouter(router: Router) {
    this.router = router;
  }
  offlineAvailable(view_id: ViewId): boolean {
    return this.getRouteDefinitionById(view_id)?.offline_available ?? false;
  }
  getNavigationSession(group_id: ViewId): ViewNavigationSession | undefined {
    return this.navigation_sessions.get(String(group_id));
  }
  ensureNavigationSession(group_id: ViewId): ViewNavigationSession {
    return routes.ensureNavigationSession(this, group_id);
  }
  clearNavigationSession(group_id: ViewId) {
    this.navigation_sessions.delete(String(group_id));
  }
}

/** What the host's router registered. The phone gives routes only. */
export interface Router {
  routes: ViewDefinition[];
  navigate?: Navigate;
}
