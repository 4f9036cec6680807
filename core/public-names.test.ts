/*
 * Pins the exports of the two entry modules `./web` and `./index`, and the request that a Google
 * portal call turns into. The first test loads both modules and compares them with two lists of
 * names: the web module must have everything in `promised`, and the phone module must lack exactly
 * what `of_a_page` lists. Adding or removing a public name therefore means changing the lists and
 * the expected count together. The second test runs one portal operation with a connection and
 * once without.
 */
import { expect, test, vi } from 'vitest';
import { GOOGLE_PORTAL_OPERATIONS, postGooglePortalOperation } from './session/requests/google-portal';

/** The names that hosts rely on. */
const promised = `
  registerHostModules getHostModules HOST_GLOBAL scopedStorageKey serverScopeFromApiPath
  Connection SESSION_STORAGE_KEY
  AppRoot ConnectionProvider SessionContext AppContext NotificationContext NotificationStoreContext ThemeContext
  AttachmentCaptureContext NoteCaptureContext ContextMenuContext NavigationContext useNavigation
  DesktopNotificationExtensionsContext
  ScreenGroup AppContextProvider Menu InjectContext CustomViewRegistry SyncStatus Portal EventPoller
  Login PreLogin ResetPassword EmailValidation LOGIN_INFO_STORAGE_KEY
  probeServer probeErrorMessage DEFAULT_PROBE_TIMEOUT_MS ServerFavoritesStore SERVER_FAVORITES_STORAGE_KEY
  MAX_SERVER_FAVORITES defaultFavoriteLabel findFavorite parseFavorites sanitizeFavorites upsertFavorite
  removeFavorite touchFavorite
  postGooglePortalOperation GOOGLE_PORTAL_OPERATIONS IconButton DEFAULT_WIDGET_CREDENTIAL_FIELD
  DomainParser common Action createField
  Screen RecordListScreen SingleRecordScreen PublicScreen SINGLE_RECORD_TYPES isSingleRecordView ui_defaults
  NotificationCenter Modal pushEscapeHandler useEscapeKey
  AgentManager AgentSessionsCenter AgentSessionsDashboard AgentSessionsStore ChatRoomManager ChatRoomsCenter
  FieldAgentManager RecordChatManager ScreenAgentManager SessionAttachmentHandler StandaloneAgentManager
  formatActivityDuration groupChatEntries groupTurnActivity handleViewLinkAction isSessionRunStale
  normalizeReloadEntries reduceDelegationActivity summarizeDelegationActivity useSessionHeartbeat
  ConditionSet DefaultValueEditorModel FormulaEditorModel JsonEditor ModelBrowser ViewOrderHandler buildModelScreen
  isFormulaDefault parseDefault parseViewOrderPairs resolveCredentialId resolveEditedScreen scanTokens
  serializeDefault
  ComputedViewEditorScreen CustomViewEditorScreen roleTree`
  .trim()
  .split(/\s+/);

/** Names that only browser hosts need. The phone's bundle leaves them out. */
const of_a_page = `
  InjectContext Portal IconButton NotificationCenter Modal pushEscapeHandler useEscapeKey AgentSessionsCenter
  AgentSessionsDashboard ChatRoomsCenter useSessionHeartbeat DEFAULT_WIDGET_CREDENTIAL_FIELD ConditionSet
  DefaultValueEditorModel FormulaEditorModel JsonEditor ModelBrowser ViewOrderHandler buildModelScreen
  isFormulaDefault parseDefault parseViewOrderPairs resolveCredentialId resolveEditedScreen scanTokens
  serializeDefault ComputedViewEditorScreen CustomViewEditorScreen roleTree`
  .trim()
  .split(/\s+/);

test('exports every public name, and on phones all that need no page', async () => {
  const web: { [name: string]: unknown } = await import('./web');
  const phone: { [name: string]: unknown } = await import('./index');
  // A name counts as lacking if its value is undefined, so an export that exists but holds
  // undefined is reported too. Extra exports that are not in `promised` go unnoticed.
  const lacks = (names: { [name: string]: unknown }) =>
    promised.filter(name => names[name] === undefined).sort();
  // Guards the list itself: `lacks` looks only at promised names, so one that was dropped from the
  // list would otherwise disappear from both checks.
  expect(promised).toHaveLength(102);
  expect(lacks(web)).toEqual([]);
  // Equality works in both directions: a browser name that gets into the phone module breaks the
  // test just like a phone name that drops out.
  expect(lacks(phone)).toEqual(of_a_page.sort());
});

test('sends an operation of the Google portal with an object as its payload', async () => {
  const dispatch = vi.fn(async () => ({ folders: [] }));
  // The call has no payload, yet the body below must carry `{}`.
  const call = { operation: GOOGLE_PORTAL_OPERATIONS.DRIVE_LIST_CHILD_FOLDERS, credentialId: 4 };
  expect(await postGooglePortalOperation({ dispatch } as any, call)).toEqual({ folders: [] });
  const body = { operation: 'drive.list_child_folders', credential_id: 4, payload: {} };
  expect(dispatch).toHaveBeenCalledWith('POST', '/google/operation', body);
  // Without a connection the caller gets an object with an error, not an exception.
  expect(await postGooglePortalOperation(null, call)).toEqual({ error: 'No connection' });
});
