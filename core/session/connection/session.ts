import { runInAction } from 'mobx';
import { read_json } from '../../expr/common/json';
import { environment } from '../../expr/environment';
import { end_scripts, pause_scripts, resume_scripts } from '../../expr/scripts';
import type { DocumentsLoader } from '../../offline/documents';
import { Locale } from '../language/locale';
import { translated } from '../language/translated';
import { Menu } from '../navigation/menu';
import type { NotificationManager } from '../notices/snacks';
import { Ahead } from '../requests/ahead';
import { failed_at_network } from '../requests/answers';
import { Cache } from '../requests/cache';
import { tell_failure } from '../requests/failures';
import { ask_or_reject, is_text, object_with } from '../requests/reading';
import { session_services } from '../services';
import {
  applyConnectionConfig,
  browserStorage,
  createStorage,
  SESSION_STORAGE_KEY,
  scopedStorageKey,
  serverScopeFromApiPath,
} from '../storage';
import { IconManager } from '../theme/icons';
import type { ConnectionInfo, OfflineAccess, RequestArgs, SessionRecord, UserContextValues } from '../types';
import { interrupt_work, take_up_work } from '../unsaved-work';
import { is_context, read_context_form_ahead, setting_of, UserContext } from '../user-context';
import type { Connection } from './connection';
import { missing } from './recovery';
import { read_menu_ahead } from './routes';

/** The sessions that are not completely opened yet. */
const unopened = new WeakMap<Connection, SessionRecord>();

/** The last user and their server. Scripts of an interrupted session go on when the same user signs in again. */
const last_users = new WeakMap<Connection, string>();

const is_session = object_with<SessionRecord>({ token: is_text });

/** Resets the connection, then opens the session that the device has stored for this server. */
export async function initialize(
  connection: Connection,
  notifications: NotificationManager,
  info: ConnectionInfo | false,
  load_db_adapter: DocumentsLoader | false,
): Promise<void> {
  connection.epochs();
  runInAction(() => {
    connection.route_loads();
    applyConnectionConfig(connection, info);
    connection.menu = new Menu(connection, [], [], 'brimora_menu_expanded');
    connection.status = undefined;
    connection.token = '';
    connection.opening_failed = false;
    unopened.delete(connection);
    connection.routes = [];
    connection.routes_loaded = false;
    connection.forgetDefinitions();
    connection.navigation_sessions = new Map();
    connection.router = { routes: [], navigate: false };
    connection.cache = new Cache();
    connection.storage = createStorage();
    connection.notifications = notifications;
    connection.db_adapter = load_db_adapter;
    close_store(connection);
    connection.user_context = false;
    // Created before the storage is read, because a sign-in can be faster and needs both.
    connection.locale = new Locale(connection);
    notifications.locale = connection.locale;
    connection.icon_manager = new IconManager(connection);
  });
  void connection.locale.start();
  void connection.checkConnection();
  await connection.getSessionFromStorage();
}

export function storageKey(connection: Connection, key: string): string {
  return scopedStorageKey(key, serverScopeFromApiPath(connection.api_path));
}

/**
 * Reads an entry of the current server. Older versions stored entries without the server in the key. Such an entry is
 * moved when `migrate` is set, and otherwise deleted.
 */
export async function readScopedItem(connection: Connection, key: string, migrate: boolean): Promise<string> {
  const { storage } = connection;
  const scoped_key = storageKey(connection, key);
  const text = await storage.getItem(scoped_key);
  if (text || scoped_key === key) return text || '';
  const legacy = await storage.getItem(key);
  if (!legacy) return '';
  await storage.removeItem(key);
  if (!migrate) return '';
  await storage.setItem(scoped_key, legacy);
  return legacy;
}

function parse_session(text: string): SessionRecord | undefined {
  const record = read_json(text);
  return is_session(record) && record.token ? record : undefined;
}

export async function getSessionFromStorage(connection: Connection): Promise<void> {
  const is_current = connection.epochs();
  let text = '';
  try {
    text = await readScopedItem(connection, SESSION_STORAGE_KEY, false);
  } finally {
    // A sign-in that was faster than the storage must stay.
    if (is_current()) {
      const record = parse_session(text);
      if (record) void setSession(connection, record, true).catch(log_failure);
      else connection.status = false;
    }
  }
}

const log_failure = (error: unknown) => console.warn('The session could not be opened completely', error);

export async function saveSessionToStorage(connection: Connection, record: SessionRecord): Promise<void> {
  await connection.writeScopedItem(SESSION_STORAGE_KEY, JSON.stringify(record));
}

/** Stores what the user has changed in their context, because the next start requests the menu for the stored one. */
export async function store_context(connection: Connection, values: UserContextValues): Promise<void> {
  const record = parse_session(await readScopedItem(connection, SESSION_STORAGE_KEY, false));
  // The user may have signed out meanwhile, or another browser tab may have stored a newer session.
  if (record?.token !== connection.token) return;
  const context = of_same_user({ ...record.context, ...values }, record.context);
  await connection.saveSessionToStorage({ ...record, context });
}

export function removeLocalSession(connection: Connection): Promise<unknown> {
  return connection.removeScopedItem(SESSION_STORAGE_KEY);
}

/**
 * Opens a session. It stops at the next step once the user signs out or another session opens. So a refused session
 * isn't stored again and sends no further requests.
 */
export async function setSession(
  connection: Connection,
  given: SessionRecord | null | undefined | false,
  restore: boolean,
): Promise<void> {
  if (!given) return;
  const is_current = connection.epochs();
  const record = { ...given };
  unopened.set(connection, record);
  runInAction(() => {
    connection.token = record.token;
    connection.opening_failed = false;
    if (record.superset) connection.superset = record.superset;
    if (record.url && connection.auth_proxy) connection.setApiPath(record.url);
    connection.status = true;
  });
  // Without a user id, the next session may belong to another user.
  const user = given.context?.id ? `${given.context.id} ${connection.api_path}` : record.token;
  if (last_users.get(connection) === user) resume_scripts();
  else {
    end_scripts();
    // After an expired session, another user may sign in. A restored session belongs to the last user.
    if (!restore) session_services.delete_opened_files?.();
  }
  last_users.set(connection, user);
  const works_offline = !!record.token && record.couch_db?.enabled === true;
  const setting = JSON.stringify(setting_of(given.context ?? {}));
  const [form, menu] = [new Ahead(connection, setting), new Ahead(connection, setting)];
  try {
    // Without a network, the device's own store answers the next requests. The stored context tells whose store it is.
    const opens_first = restore && works_offline && !!given.context?.id;
    if (opens_first) await connection.setLocalDB(record.couch_db!, given.context);
    if (!is_current()) return;
    const loading = restore ? connection.loadUserContext() : given.context;
    // Without an open store, the answers would not be kept for offline use.
    if (restore && !connection.user_context && works_offline === opens_first) {
      read_context_form_ahead(form);
      read_menu_ahead(menu);
    }
    const values = await loading;
    if (!is_current()) return;
    if (!is_context(values)) throw new Error('The server gave no user context');
    const context = of_same_user(values, given.context);
    record.context = context;
    // If the device can't store the session, this session still works, but the next start needs a sign-in.
    await connection.saveSessionToStorage(record).catch(log_failure);
    if (!is_current()) return;
    form.use(() => connection.setUserContext(context));
    take_up_work(connection);
    if (works_offline && !opens_first) {
      await connection.setLocalDB(record.couch_db!, context);
      if (!is_current()) return;
    }
    if (environment() === 'web') connection.setEditorConfig();
    const answer = await menu.use(() => connection.loadRoutes());
    if (!is_current()) return;
    if (answer) unopened.delete(connection);
    connection.reopening.stop();
  } catch (error) {
    if (!is_current()) return;
    connection.opening_failed = true;
    connection.reopening.later(() => connection.recovery.read_now());
    throw error;
  } finally {
    menu.end();
  }
  connection.editor_config.prewarm_editor_definitions?.().catch(log_failure);
  connection.db_handler?.initialize_pool().catch(log_failure);
}

/** True once the user context and the routes are loaded. */
export async function retry_opening(connection: Connection): Promise<boolean> {
  if (connection.status !== true) return false;
  connection.opening_failed = false;
  connection.cache.clear();
  try {
    const record = unopened.get(connection);
    if (record) await setSession(connection, record, true);
    else if (await connection.loadRoutes()) connection.db_handler?.initialize_pool().catch(log_failure);
  } catch {
    return false;
  }
  return !connection.opening_failed;
}

export async function login(connection: Connection, values: RequestArgs): Promise<SessionRecord | false> {
  const address = connection.getPath('/auth/token');
  if (!address) return false;
  const answer = await connection.Post(values, address, connection.getHeaders(), false, {
    expect_refusal: true,
  });
  connection.sign_in_unheard = failed_at_network(answer);
  if (connection.sign_in_unheard) tell_failure({ connection }, 'unreachable');
  if (!is_session(answer) || !answer.token) return false;
  const record: SessionRecord = { ...answer, url: connection.base_path };
  // The sign-in itself succeeded. `opening_failed` tells whether something could not be loaded after it.
  await connection.setSession(record).catch(log_failure);
  return record;
}

/** Browser tabs share the stored session, so another tab may have stored a newer one. */
function replaced_in_another_tab(connection: Connection): boolean {
  const stored = parse_session(browserStorage()?.getItem(storageKey(connection, SESSION_STORAGE_KEY)) ?? '');
  return !!stored && stored.token !== connection.token;
}

export function logout(connection: Connection, refused: boolean) {
  // When the user signs out, the stored session goes too. A refusal must not delete a newer session of another tab.
  const keep_stored = refused && replaced_in_another_tab(connection);
  if (refused) interrupt_work(connection);
  else session_services.kept_forms?.(connection).forget_open();
  connection.status = false;
  connection.token = '';
  // The next user must not answer a question about this user's records.
  connection.notifications.start_anew();
  if (refused) pause_scripts();
  else {
    end_scripts();
    session_services.delete_opened_files?.();
  }
  // Called before `initialize`, which may change the server and with it the storage key.
  if (!keep_stored) void removeLocalSession(connection).catch(log_failure);
  void connection
    .initialize(connection.notifications, connection.external_handler, connection.db_adapter)
    .then(() => refused && tell_end(connection))
    .catch(log_failure);
}

/** Tells the user why the session ended. Called once the sign-in form shows, because that removes earlier messages. */
function tell_end({ locale, notifications, status }: Connection) {
  if (status) return;
  const message = translated(locale, 'Your session has ended. Sign in again to go on.');
  notifications.addSnack({ message, level: 'info' });
}

export function loadUserContext(connection: Connection): Promise<unknown> {
  const args = { environment: environment() };
  const again = missing(connection, 'opening', () => connection.opening_failed && connection.retry_opening());
  return ask_or_reject(connection, '/user/context', args, is_context, { cached: true, again });
}

/**
 * The user's id comes from the sign-in alone, as it decides whose unsent work and photos the device brings back. Scripts
 * can change the stored answer from which an offline start takes the other values.
 */
const of_same_user = (values: UserContextValues, known: UserContextValues | undefined) =>
  known?.id ? { ...values, id: known.id } : values;

export function setUserContext(connection: Connection, values: UserContextValues) {
  if (!connection.user_context) {
    const user_context = new UserContext(connection, values);
    connection.user_context = user_context;
    user_context.start();
  }
  connection.user_context.setValues(values);
}

export async function resetUserContext(connection: Connection): Promise<void> {
  const values = await connection.loadUserContext();
  if (!is_context(values)) return;
  const { user_context: former } = connection;
  const user_context = new UserContext(
    connection,
    of_same_user(values, former ? former.base_values : undefined),
  );
  connection.user_context = user_context;
  await user_context.getUserContextView({ reset_cache: true });
  user_context.setValues(values);
}

/** Opens the offline store. If that fails, the session goes on without it, and the user is told what this means. */
export async function setLocalDB(
  connection: Connection,
  couch_db: OfflineAccess,
  context?: UserContextValues,
): Promise<void> {
  const { OfflineStore } = session_services;
  close_store(connection);
  if (!OfflineStore || !connection.db_adapter) return;
  const store = new OfflineStore(connection, couch_db, connection.db_adapter, context);
  connection.db_handler = store;
  try {
    await store.initialize();
  } catch (error) {
    console.error('The offline store could not be opened', error);
    if (connection.db_handler !== store) return;
    close_store(connection);
    const message = "This device can't keep your work for offline use. Stay connected to save your changes.";
    connection.notifications.addSnack({ message: translated(connection.locale, message), level: 'warning' });
  }
}

function close_store(connection: Connection) {
  connection.db_handler?.close().catch(log_failure);
  connection.db_handler = undefined;
}

export function setEditorConfig(connection: Connection) {
  const { EditorConfig } = session_services;
  if (!EditorConfig) return;
  const config = new EditorConfig(connection);
  connection.editor_config = config;
  config.start();
}
