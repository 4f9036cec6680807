import type { Divider, GroupField } from './containers';
import type { Field } from './field/field';
import type { NotebookField } from './notebook';

/** Tell fields by their type. Where a module can't import their classes, or need not load them, it asks here. */
type Asked = Field | false | null | undefined;

export const is_notebook = (field: Asked): field is NotebookField => !!field && field.type === 'notebook';
export const is_group = (field: Asked): field is GroupField => !!field && field.type === 'group';
export const is_divider = (field: Asked): field is Divider => !!field && field.type === 'divider';
