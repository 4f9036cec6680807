import type { Divider, GroupField } from './containers';
import type { Field } from './field/field';
import type { NotebookField } from './notebook';

/** Type checks for modules that can't import the field classes, or shouldn't load them. */
type Asked = Field | false | null | undefined;

export const is_notebook = (field: Asked): field is NotebookField => !!field && field.type === 'notebook';
export const is_group = (field: Asked): field is GroupField => !!field && field.type === 'group';
export const is_divider = (field: Asked): field is Divider => !!field && field.type === 'divider';
