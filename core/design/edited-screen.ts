import type { Screen } from '../screens/screen/screen';
import type { SubScreen } from '../screens/sub-screen';

/** What design mode edits: a whole screen, or a part of one that has a grid of its own. */
export type DesignedScreen = Screen | SubScreen;

export const is_part = (screen: DesignedScreen): screen is SubScreen =>
  'sub_screen' in screen && !!screen.sub_screen;
export const main_of = (screen: DesignedScreen): Screen => (is_part(screen) ? screen.main_screen : screen);

/** The screen that is being designed. Also finds it from a form that edits a part of it. */
export function resolveEditedScreen(screen: DesignedScreen | null | undefined): Screen | null {
  if (!screen) return null;
  const main = main_of(screen);
  const edited = main.editor_attributes?._editing_screen;
  return edited ? main_of(edited) : main;
}
