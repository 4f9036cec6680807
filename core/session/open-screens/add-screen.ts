import type { Screen } from '../../screens/screen/screen';
import type {
  ActionTitles,
  DataCallback,
  MaybeSearch,
  Navigate,
  ScreenCallback,
  ScreenContext,
  ViewDefinition,
} from '../../screens/types';
import type { ScreenGroup } from './screen-group';

interface ScreenOptions {
  navigate?: Navigate;
  search?: MaybeSearch;
  titles?: ActionTitles;
  set_active?: boolean;
  /** True, or the side on which it opens. */
  modal?: boolean | 'left';
  parent?: Screen | false;
  initialize_fields?: boolean;
  initialize_actions?: boolean;
  initialize_data?: boolean;
  initialize_callback?: ScreenCallback;
  data_callback?: DataCallback;
  context?: ScreenContext;
  type_override?: string | false;
}

/** Calls the group's `addScreen` with named options, because it takes fifteen arguments, most of them flags. */
export function add_screen(group: ScreenGroup, view: ViewDefinition, options: ScreenOptions): Screen | false {
  return group.addScreen(
    view,
    options.navigate,
    options.search,
    options.titles,
    options.set_active,
    options.modal,
    options.parent,
    options.initialize_fields,
    options.initialize_actions,
    options.initialize_data,
    options.initialize_callback,
    false,
    options.data_callback,
    options.context,
    options.type_override,
  );
}
