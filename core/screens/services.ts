import type { ChatRoomManager } from '../agents/rooms/manager';
import type { ScreenAgentManager } from '../agents/screen-manager';
import type { StandaloneAgentManager, StandaloneOptions } from '../agents/standalone-manager';
import type { AgentDefinition, ChatAnchor } from '../agents/types';
import type { ScreenEditor } from '../design/screen-editor';
import type { Connection } from '../session/connection/connection';
import type { Screen } from './screen/screen';
import type { SubScreen } from './sub-screen';
import type { ViewPermissions } from './types';

/** Functions of later folders that screens need. `core/index.ts` sets them, because this folder can't import them. */
export const screen_services: {
  make_room_manager?: (screen: Screen, anchor: ChatAnchor) => ChatRoomManager;
  make_agent_manager?: (
    agent: AgentDefinition,
    connection: Connection,
    options: StandaloneOptions,
  ) => StandaloneAgentManager;
  /** For a part of a screen, `main_editor` is the editor of the whole screen. */
  make_editor?: (
    screen: Screen | SubScreen,
    permissions: ViewPermissions | undefined,
    main_editor: ScreenEditor | false,
  ) => ScreenEditor;
  make_screen_agent_manager?: (screen: Screen) => ScreenAgentManager;
} = {};
