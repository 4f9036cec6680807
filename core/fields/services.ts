import type { Json } from '../expr/types';
import type { Record as DataRecord } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { LayoutPart, SubScreen } from '../screens/sub-screen';
import type { LayoutDefinition } from '../screens/types';
import type { Field } from './field/field';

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
} = {};
