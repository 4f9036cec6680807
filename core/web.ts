/** The public names for browser hosts: those of all hosts, and those that need a page. */
import { AgentToolEditorScreen } from './builder/agent-tool/agent-tool-editor';
import { AppManagerScreen } from './builder/app-center/app-manager';
import { CodeEditorScreen } from './builder/code/code-editor';
import { ComputedViewEditorScreen } from './builder/computed-view/computed-view-editor';
import { CustomViewEditorScreen } from './builder/custom-view/custom-view-editor';
import { PackageEditorScreen } from './builder/package/package-editor';
import { ReportEditorScreen } from './builder/report/report-editor';
import { RoleEditorScreen } from './builder/role/role-editor';
import { roleTree } from './builder/role/role-tree';
import { ScenarioEditorScreen } from './builder/scenario/scenario-editor';
import { TeamEditorScreen } from './builder/team/team-editor';
import { AgentPlanViewerScreen } from './builder/viewers/plan-viewer';
import { AgentSessionViewerScreen } from './builder/viewers/session-viewer';
import { WorkflowEditorScreen } from './builder/workflow/workflow-editor';
import { DevWorkspaceScreen } from './builder/workspace/dev-workspace';
import { EditorConfig } from './design/editor-config';
import { ScreenEditor } from './design/screen-editor';
import { browser_notifications } from './notifications/browser-notifications';
import { ConfirmationDialog } from './notifications/confirmation-dialog';
import * as desktop from './notifications/desktop';
import { SnackStack } from './notifications/snack-stack';
import {
  documentHasFocus,
  startNotificationTabSync,
  supportsNotificationTabSync,
} from './notifications/tab-sync';
import { module_loader } from './screens/custom-views';
import { screen_services } from './screens/services';
import { register_screens } from './session/open-screens/screen-types';
import { session_services } from './session/services';

// These assignments run once, when a host first imports anything from here. They change shared
// objects in place, so modules that already hold `browser_notifications` see the new members too.
// The modules that this one imports or re-exports, also those further down, are evaluated before
// this line. They should therefore read the members inside functions, not at their top level.
Object.assign(browser_notifications, {
  SnackStack,
  ConfirmationDialog,
  documentHasFocus,
  startNotificationTabSync,
  supportsNotificationTabSync,
  desktopNotificationsActive: desktop.desktopNotificationsActive,
  showDesktopNotification: desktop.showDesktopNotification,
  showDesktopNotificationSummary: desktop.showDesktopNotificationSummary,
});
// The address is known only at run time, so the bundler can't resolve it. The comment inside the
// call tells Vite to leave the import alone, and the browser then loads the address as it stands.
// A failed load rejects the returned promise, which the caller has to handle.
module_loader.load = address => import(/* @vite-ignore */ address);

// The designer and the editors exist only in browser hosts.
session_services.EditorConfig = EditorConfig;
// The settings come from the screen's own connection, and are read when the editor is made. With
// two connections, each editor thus gets those of its own.
screen_services.make_editor = (screen, permissions, main_editor) =>
  new ScreenEditor(screen.connection.editor_config, screen, permissions, main_editor);

// The keys are independent of the class names: `team_config_editor` stands for `TeamEditorScreen`.
// A class can be renamed freely, but a key has to match what the screens are looked up by.
register_screens({
  code_editor: CodeEditorScreen,
  agent_tool_editor: AgentToolEditorScreen,
  scenario_editor: ScenarioEditorScreen,
  package_editor: PackageEditorScreen,
  report_editor: ReportEditorScreen,
  custom_view_editor: CustomViewEditorScreen,
  computed_view_editor: ComputedViewEditorScreen,
  dev_workspace: DevWorkspaceScreen,
  app_manager: AppManagerScreen,
  workflow_editor: WorkflowEditorScreen,
  agent_session_viewer: AgentSessionViewerScreen,
  agent_plan_viewer: AgentPlanViewerScreen,
  role_editor: RoleEditorScreen,
  team_config_editor: TeamEditorScreen,
});

export { AgentPickerModal } from './agents/dashboard/agent-picker';
export { AgentSessionsDashboard } from './agents/dashboard/dashboard';
export { AgentSessionsCenter, ChatRoomsCenter } from './agents/dashboard/header-buttons';
export { useSessionHeartbeat } from './agents/dashboard/heartbeat';
export { DashboardSessionColumn } from './agents/dashboard/session-column';
export { SessionStatusBadge } from './agents/dashboard/status-badge';
export * from './design';
export * from './index';
export { NotificationCenter } from './notifications/notification-center';
export { InjectContext } from './providers/inject-context';
export { IconButton } from './web-kit/buttons';
export { DefaultBody, FormButton, Modal } from './web-kit/dialog-kit';
export { pushEscapeHandler, useEscapeKey } from './web-kit/escape-key';
export { Portal } from './web-kit/portal';
export { register_web_components, type WebComponents } from './web-kit/web-components';
/**
 * Exported from the imports above, as the two screens are needed there for the registration as
 * well. A name listed explicitly also takes precedence over the same name from an `export *`.
 */
export { ComputedViewEditorScreen, CustomViewEditorScreen, roleTree };
