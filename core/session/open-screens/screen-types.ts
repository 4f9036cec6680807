import type { Screen } from '../../screens/screen/screen';

export type ScreenClass = new (...args: ConstructorParameters<typeof Screen>) => Screen;

/** The screen class for each view type. `core/index.ts` and `core/web.ts` fill this map. */
export const screen_type_registry = new Map<string, ScreenClass>();

export function register_screens(classes: { [type: string]: ScreenClass }) {
  for (const [type, screen_class] of Object.entries(classes)) screen_type_registry.set(type, screen_class);
}

let base_class: ScreenClass | undefined;

/** The class of views whose type is not in the registry. */
export function register_base_screen(screen_class: ScreenClass) {
  base_class = screen_class;
}

export function screen_class_of(type: string | undefined): ScreenClass {
  const found = screen_type_registry.get(type ?? '') ?? base_class;
  if (!found) throw new Error(`No screen class is registered for "${type}"`);
  return found;
}
