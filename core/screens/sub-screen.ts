/*
 * Lets a layout and an editor work on one part of a screen as if it were a screen. The part
 * supplies the id, the visible fields and the way to save, while record, view, breakpoints and
 * field lookups come from the main screen. These are read through getters at each access, so
 * nothing has to be copied when the main screen changes. Only the part itself and its layout are
 * state that can be replaced here.
 */
import { computed, observableRef } from 'mobx';
import type { ScreenEditor } from '../design/screen-editor';
import type { Field } from '../fields/field/field';
import type { FieldDefinition } from '../fields/types';
import type { Record } from '../records/record/record';
import { make_editor } from './editor';
import { type LayoutElement, ScreenLayout } from './layout';
import type { Screen } from './screen/screen';
import type { LayoutDefinition, ViewId } from './types';

/** A part of a screen with a grid of its own: a section, a notebook or the filter bar. */
export interface LayoutPart {
  id?: ViewId;
  visible_fields: readonly (LayoutElement & { is_visible(record: Record): boolean })[];
  save_layout(layout: string): unknown;
  /** True if its layout is saved separately from the screen's layout. */
  standalone_layout?: boolean;
}

/** Acts as the screen for a layout that covers only a part of it. */
export class SubScreen {
  static readonly script_members = 'all';

  readonly sub_screen = true;
  /** Linked to the editor of the whole screen. Fields that it adds belong to this part. */
  readonly editor: ScreenEditor | false;
  /**
   * Only replacing the object is observed, not a change inside it. The same holds for the layout
   * below.
   */
  @observableRef accessor parent_object: LayoutPart;
  @observableRef accessor view_layout: ScreenLayout;

  constructor(
    readonly main_screen: Screen,
    parent_object: LayoutPart,
    layout: LayoutDefinition | null | undefined,
  ) {
    // Must come first: the editor and the layout are given this object, and its `id` and
    // `visible_fields` read the part.
    this.parent_object = parent_object;
    this.editor = make_editor(this, main_screen.view, main_screen);
    this.view_layout = this.make_layout(layout);
  }

  get id() {
    return this.parent_object.id as ViewId;
  }
  get view() {
    return this.main_screen.view;
  }
  get connection() {
    return this.main_screen.connection;
  }
  get active_record() {
    return this.main_screen.active_record;
  }
  get editable_view() {
    return this.main_screen.editable_view;
  }
  get modal_childs() {
    return this.main_screen.modal_childs;
  }
  get parent() {
    return this.main_screen.parent;
  }
  get notifications() {
    return this.main_screen.notifications;
  }
  get current_breakpoint() {
    return this.main_screen.current_breakpoint;
  }
  get single_breakpoint() {
    return this.main_screen.single_breakpoint;
  }
  get master_breakpoint() {
    return this.main_screen.master_breakpoint;
  }
  /**
   * The layout of the whole screen, whereas `view_layout` is that of this part.
   */
  get main_view_layout() {
    return this.main_screen.view_layout;
  }
  get main_screen_design_mode(): boolean {
    return !!this.main_screen.editor && this.main_screen.editor.design_mode;
  }
  get visible_fields() {
    return this.parent_object.visible_fields;
  }
  /**
   * Visibility is decided per record, so without an active record the fields are returned
   * unfiltered.
   */
  @computed get currently_visible_fields() {
    const record = this.active_record;
    return record ? this.visible_fields.filter(element => element.is_visible(record)) : this.visible_fields;
  }
  get_visible_fields() {
    return this.currently_visible_fields;
  }

  get_field_by_id(id: number | string): Field | undefined {
    return this.main_screen.get_field_by_id(id);
  }
  get_field_by_name(name: string): Field | undefined {
    return this.main_screen.get_field_by_name(name);
  }
  get_field_by_any_name(name: string): Field | undefined {
    return this.main_screen.get_field_by_any_name(name);
  }

  /**
   * The field is created by the main screen. The id of this part goes along as the third argument,
   * which ties the field to it.
   */
  add_field(type: string, id = -1): Field {
    return this.main_screen.add_field(type, id, this.id);
  }
  replace_field(field: Field | undefined | false, definition: FieldDefinition) {
    return this.main_screen.replace_field(field, definition);
  }
  reset_field(field: Field): void {
    this.main_screen.reset_field(field);
  }

  /**
   * Saves through the part, not through the main screen. Being async, it also turns a plain result
   * or a thrown error into a promise.
   */
  async save_view_layout(layout: string): Promise<unknown> {
    return this.parent_object.save_layout(layout);
  }
  /**
   * Takes a definition and builds a new layout from it, so references to the former `view_layout`
   * become outdated.
   */
  set_view_layout(layout: LayoutDefinition | null | undefined): void {
    this.view_layout = this.make_layout(layout);
  }
  /**
   * Breakpoints are shared: this switches the whole screen, and `current_breakpoint` then reads
   * the result from there.
   */
  set_current_breakpoint(name: string): void {
    this.main_screen.set_current_breakpoint(name);
  }

  /**
   * The callback looks up `parent_object` only when it saves. If the part was replaced meanwhile,
   * the text goes to the new one.
   */
  private make_layout(layout: LayoutDefinition | null | undefined): ScreenLayout {
    return new ScreenLayout(this, layout, text => this.save_view_layout(text));
  }
}
