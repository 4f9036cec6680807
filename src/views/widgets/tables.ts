/**
 * Which widget draws which field. `index.tsx` fills these tables: the dispatcher reads them without importing the
 * widgets, since a group's widget draws fields again.
 */
import type { Widget } from './types';

/** By field type. */
export const fieldTypeWidgets = new Map<string, Widget>();

export interface NamedWidget {
  draw: Widget;
  /** Members that the field takes over when it is built with this widget. */
  /** It takes no value from the user. */
  only_shows?: boolean;
  definition?: { no_wrap?: boolean; external_label?: boolean; [member: string]: unknown };
}

/** By field type and widget name, as "many2one link_radio_selection". */
export const named_widgets = new Map<string, NamedWidget>();

export const widget_key = (type: string, name: string) => `${type} ${name}`;
