import type { FieldAgentManager } from '../agents/field-manager';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { LayoutPart, SubScreen } from '../screens/sub-screen';
import type { LayoutDefinition, ViewId } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import type { Field } from './field/field';

/** How records of a model are opened: in a dialog, in the server's own web client, or not at all. */
export interface ReferenceTarget {
  mode: string;
  view_id: ViewId | null;
}

/** Functions of later folders that fields need. `core/index.ts` sets them, because this folder can't import them. */
export const field_services: {
  make_sub_screen?: (
    screen: Screen,
    container: Field & LayoutPart,
    layout: LayoutDefinition | undefined,
  ) => SubScreen;
  make_agent_manager?: (field: Field, record: Record) => FieldAgentManager;
  references?: {
    fetchReferenceTarget(
      connection: Connection,
      model: string,
      open_in_lims: boolean,
    ): Promise<ReferenceTarget>;
    openSaoReference(screen: Screen, model: string | null, id: string | null): unknown;
    openReferenceModal(screen: Screen, records: Record[], view_id: ViewId, id: string | null): unknown;
  };
} = {};
