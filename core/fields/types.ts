import type { Json } from '../expr/types';

/** The server's description of one field of a view. */
export interface FieldDefinition {
  id: number | string;
  name: string;
  type: string;
  [key: string]: Json;
}

/** Style properties with camel-case names; the views turn them into their own form. */
export type Style = Record<string, Json>;

/** The three flags that decide how a field stands on one record. */
export interface FieldState {
  invisible: boolean;
  readonly: boolean;
  required: boolean;
}

export interface SelectionOption {
  value: Json;
  label: string;
  color?: string;
}

/** One selectable target of a relation. `data` is the row as the server sent it. */
export interface RelationOption {
  id: Json;
  rec_name: string;
  style?: Style;
  color?: string;
  data?: Json;
  [key: string]: Json;
}

export interface ContextMenuOption {
  label: string;
  icon?: { name: string; size?: number };
  action?: () => unknown;
  disabled?: boolean;
  /** Why it is disabled. */
  title?: string;
  children?: ContextMenuOption[];
  style?: Style;
  label_classname?: string;
  classname?: string;
}

/** A file that the user picked. `data` is a base64 data URL. */
export interface PickedFile {
  name: string;
  type: string;
  data: string;
  size: number;
}

/** Tells the record panels and captures which field a comment or attachment belongs to. */
export interface MetadataScope {
  id: number | string;
  name: string;
  label: string;
}

export interface UploadOptions {
  /** Absent: images only. An empty value: every type. */
  allowed_types?: string[] | false | null;
}

export interface ValueEditorOptions {
  component?: Json;
  position?: Json;
  custom_style?: Json;
  record?: Json;
  strict_set_values?: boolean;
  anchor_screen?: Json;
  add_ok_button?: boolean;
  add_close_button?: boolean;
}
