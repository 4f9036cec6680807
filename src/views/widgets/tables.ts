/**
 * The tables of widgets. `index.tsx` fills them, and `Field` reads them. They are in a file of their own because some
 * widgets, such as a group, draw fields again: importing the widgets from `Field` would be a cycle.
 */
import type { Widget } from './types';

/** Widgets by field type. */
export const fieldTypeWidgets = new Map<string, Widget>();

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
