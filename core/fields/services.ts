import type { Json } from '../expr/types';
import type { Record as DataRecord } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { LayoutPart, SubScreen } from '../screens/sub-screen';
import type { LayoutDefinition } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import type { Field } from './field/field';

/** How records of a model are opened: in a dialog of this app, in the server's own client, or not at all. */
export interface ReferenceTarget {
  mode: string;
  view_id: Json;
}

/** Classes of later folders that fields make. `core/index.ts` fills them in. */
export const field_services: {
  make_sub_screen?: (
    screen: Screen,
    container: Field & LayoutPart,
    layout: LayoutDefinition | undefined,
  ) => SubScreen;
  make_agent_manager?: (
    field: Field,
    record: DataRecord,
  ) => { start_session(): unknown; [key: string]: Json };
  references?: {
    fetchReferenceTarget(connection: Connection, model: string, open_in_lims: Json): Promise<ReferenceTarget>;
    openSaoReference(screen: Screen, model: Json, id: Json): Json;
    openReferenceModal(screen: Screen, records: DataRecord[], view_id: Json, id: Json): Json;
  };
} = {};
