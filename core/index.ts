/** The public names of the core. This file also registers all classes that other folders create through registries. */
export type * from './agents/types';
export type * from './expr/types';
export type * from './fields/types';
export type * from './records/types';
export type * from './screens/types';
export type * from './session/types';

import { FieldAgentManager } from './agents/field-manager';
import { ChatRoomManager } from './agents/rooms/manager';
import { ScreenAgentManager } from './agents/screen-manager';
import { StandaloneAgentManager } from './agents/standalone-manager';
import { unsent_of } from './agents/unsent/store';
import { register_field_types } from './fields/field-types';
import { field_services } from './fields/services';
import { Database } from './offline/database';
import { unsent_files } from './offline/unsent-files';
import { CustomViewRegistry } from './screens/custom-views';
import { FormScreen } from './screens/form';
import { fetchReferenceTarget, openReferenceModal, openSaoReference } from './screens/screen/references';
import { Screen } from './screens/screen/screen';
import { screen_services } from './screens/services';
import { SpreadsheetScreen } from './screens/spreadsheet';
import { SubScreen } from './screens/sub-screen';
import { register_base_screen, register_screens } from './session/open-screens/screen-types';
import { session_services } from './session/services';
import { BoardScreen } from './views/board/board';
import { CalendarScreen } from './views/calendar/calendar';
import { FlowChartScreen } from './views/flowchart/flowchart';
import { GraphScreen } from './views/graph/graph';
import { HTMLScreen } from './views/html';
import { KanbanScreen } from './views/kanban/kanban';

register_field_types();
field_services.references = { fetchReferenceTarget, openSaoReference, openReferenceModal };
field_services.make_sub_screen = (screen, container, layout) => new SubScreen(screen, container, layout);

field_services.make_agent_manager = (field, record) => new FieldAgentManager(field, record);
screen_services.make_room_manager = (screen, anchor) => new ChatRoomManager(screen, { anchor });
screen_services.make_agent_manager = (agent, connection, options) =>
  new StandaloneAgentManager(agent, connection, options);
screen_services.make_screen_agent_manager = screen =>
  new ScreenAgentManager(screen, screen.agents_config || {});
session_services.unsent_of = unsent_of;
session_services.unsent_files = unsent_files;
session_services.OfflineStore = Database;

register_base_screen(Screen);
const screen_types = {
  form: FormScreen,
  list: SpreadsheetScreen,
  spreadsheet: SpreadsheetScreen,
  board: BoardScreen,
  html: HTMLScreen,
  calendar: CalendarScreen,
  kanban: KanbanScreen,
  graph: GraphScreen,
  flowchart: FlowChartScreen,
};
register_screens(screen_types);

export { SessionAttachmentHandler } from './agents/attachments';
export { reduceDelegationActivity, summarizeDelegationActivity } from './agents/delegation';
export { AgentManager } from './agents/manager/manager';
export { ChatRoomManager, RecordChatManager } from './agents/rooms/manager';
export { hasActiveTasks, isActiveTask, isSessionRunStale, normalizeReloadEntries } from './agents/sessions';
export { AgentSessionsStore } from './agents/sessions-store';
export { StandaloneAgentManager } from './agents/standalone-manager';
export { formatActivityDuration, groupChatEntries, groupTurnActivity } from './agents/transcript';
export { type CardDraft, type Draft, DraftFile, type Mention, Written } from './agents/unsent/written';
export { handleViewLinkAction, openPlanModal } from './agents/view-links';
export { common } from './expr/common';
export { DomainParser } from './expr/domain';
export { createField } from './fields/create-field';
export { EventPoller } from './notifications/notification-poller';
export type { NotificationStore, ServerNotification } from './notifications/notification-store';
export { SyncStatus } from './offline/sync/sync-status';
export { AppContextProvider, AppRoot, ConnectionProvider } from './providers/providers';
export { Action } from './records/action/action';
export { isSingleRecordView, SINGLE_RECORD_TYPES } from './records/single-record';
export { ui_defaults } from './screens/layout';
export { PublicScreen } from './screens/public';
export { RecordListScreen } from './screens/spreadsheet';
export { Connection } from './session/connection/connection';
export {
  AppContext,
  AttachmentCaptureContext,
  ContextMenuContext,
  DesktopNotificationExtensionsContext,
  NavigationContext,
  NoteCaptureContext,
  NotificationContext,
  NotificationStoreContext,
  SessionContext,
  ThemeContext,
  useNavigation,
} from './session/contexts';
export { register_texts } from './session/language/locale';
export { Menu } from './session/navigation/menu';
export type { DialogProps, SnackLevel, SnackProps } from './session/notices/snacks';
export { ScreenGroup } from './session/open-screens/screen-group';
export { GOOGLE_PORTAL_OPERATIONS, postGooglePortalOperation } from './session/requests/google-portal';
export { EmailValidation } from './session/sign-in/email-validation';
export { Login } from './session/sign-in/login';
export { PreLogin } from './session/sign-in/pre-login';
export { ResetPassword } from './session/sign-in/reset-password';
export {
  defaultFavoriteLabel,
  findFavorite,
  MAX_SERVER_FAVORITES,
  parseFavorites,
  removeFavorite,
  SERVER_FAVORITES_STORAGE_KEY,
  type ServerFavorite,
  ServerFavoritesStore,
  sanitizeFavorites,
  touchFavorite,
  upsertFavorite,
} from './session/sign-in/saved-servers';
export * from './session/sign-in/server-probe';
export {
  getHostModules,
  HOST_GLOBAL,
  LOGIN_INFO_STORAGE_KEY,
  register_native_store,
  registerHostModules,
  SESSION_STORAGE_KEY,
  scopedStorageKey,
  serverScopeFromApiPath,
} from './session/storage';
export {
  CustomViewRegistry,
  FieldAgentManager,
  FormScreen as SingleRecordScreen,
  Screen,
  ScreenAgentManager,
};
