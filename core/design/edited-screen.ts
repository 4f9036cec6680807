import type { Json } from '../expr/types';

const main_of = (screen: Json): Json => (screen?.sub_screen ? screen.main_screen : screen);

/** The screen that is being designed, from any form that edits a part of it. */
export function resolveEditedScreen(screen: Json): Json {
  const main = main_of(screen);
  return main_of(main?.editor_attributes?._editing_screen) || main;
}
