/**
 * The tables of widgets. `index.tsx` fills them, and `Field` reads them. They are in a file of their own because some
 * widgets, such as a group, draw fields again: importing the widgets from `Field` would be a cycle.
 */
import type { Widget } from './types';

/** How the values of a field type are drawn. Sizes are in points. */
export interface TypeWidget {
  /** Missing for buttons, which forms draw themselves. */
  draw?: Widget;
  /** Set if the widget has a frame and a label of its own, or needs none. */
  unframed?: boolean;
  /**
   * Height of the frame, if the value scrolls inside it. Other fields grow with the text size. So do these while they are
   * read-only, because users can't scroll a read-only input on a phone.
   */
  height?: number;
  /** Height on the card of a list, which draws the widget. Missing for types whose value is a line of text there. */
  card_height?: number;
}

/** Widgets by field type. */
export const fieldTypeWidgets = new Map<string, TypeWidget>();

export interface NamedWidget {
  draw: Widget;
  /** True when the user can't edit a value in this widget. */
  only_shows?: boolean;
  /** Members that a field with this widget gets in its definition. */
  definition?: { no_wrap?: boolean; external_label?: boolean; [member: string]: unknown };
}

/** Widgets by field type and widget name, such as "many2one link_radio_selection". */
export const named_widgets = new Map<string, NamedWidget>();

export const widget_key = (type: string, name: string) => `${type} ${name}`;
