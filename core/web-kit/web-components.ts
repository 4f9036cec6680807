import type { ComponentType, ReactNode, RefObject } from 'react';
import type { AgentManager } from '../agents/manager/manager';
import type { Screen } from '../screens/screen/screen';

/** Components that the core's pages take from a browser host. */
export interface WebComponents {
  /** The conversation of an agent's session, and the place to write to it. */
  BasePrompt: ComponentType<{ agent_manager: AgentManager }>;
  /** The records that the session has changed. */
  TouchedRecordsList: ComponentType<{ agent_manager: AgentManager }>;
  View_: ComponentType<{ screen: Screen; container: string }>;
  DropDown: ComponentType<{
    anchor: RefObject<HTMLElement | null>;
    open: boolean;
    modifiers: { width: number; left: number };
    closeOnClickOutside?: boolean;
    onClose(): unknown;
    children?: ReactNode;
  }>;
  Paper: ComponentType<{ shadowClass?: string; children?: ReactNode }>;
}

const Nothing = () => null;

/** Without a host that registers its own components, as on the phone, these draw nothing. */
export const web_components: WebComponents = {
  BasePrompt: Nothing,
  TouchedRecordsList: Nothing,
  View_: Nothing,
  DropDown: Nothing,
  Paper: Nothing,
};

export function register_web_components(components: Partial<WebComponents>) {
  Object.assign(web_components, components);
}
