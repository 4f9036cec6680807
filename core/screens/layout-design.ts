/*
 * Works out new arrangements for a `ScreenLayout` and exchanges them with the server. Adding and
 * renaming return new lists for the caller to store, while completing, saving and applying an
 * answer write to the layout themselves. A save completes the breakpoints, sends the layout
 * together with those of its parts, and takes over the answer only if nothing was edited
 * meanwhile.
 */
import { own } from '../records/by-name';
import { refusal_of } from '../session/requests/answers';
import { write_design } from '../session/requests/design-write';
import { Failure } from '../session/requests/failures';
import { object_with, optional } from '../session/requests/reading';
import type { ScreenLayout } from './layout';
import type { SubScreen } from './sub-screen';
import type { LayoutItem, Layouts } from './types';

/** Places an element below all others. The grid then moves it up. */
const LAST_ROW = 9999;

/**
 * Builds a new object, because `ScreenLayout` observes its layouts by reference and would miss a
 * change inside the old one.
 */
function map_lists(
  layouts: Layouts,
  change: (items: LayoutItem[], breakpoint: string) => LayoutItem[],
): Layouts {
  return Object.fromEntries(Object.entries(layouts).map(([name, items]) => [name, change(items, name)]));
}

export function with_element(layouts: Layouts, name: string, w: number, h: number): Layouts {
  const item = { i: name, x: 0, y: LAST_ROW, w, h, moved: false, static: false };
  // Checked for each breakpoint separately, so an element that is already placed at one keeps its
  // position there and is added only to the lists that lack it.
  return map_lists(layouts, items =>
    items.some(({ i }) => String(i) === String(name)) ? items : [...items, item],
  );
}

/** Renames an element. Without a new name, removes it. */
export function with_renamed(layouts: Layouts, name: string, new_name: string | false | undefined): Layouts {
  return map_lists(layouts, items =>
    new_name
      ? items.map(item => (item.i === name ? { ...item, i: new_name } : item))
      : items.filter(({ i }) => i !== name),
  );
}

/** Completes the breakpoints. Those without a layout inherit the default one, arranged in one column. */
export function complete_breakpoints(layout: ScreenLayout) {
  const { current_breakpoint, breakpoints, cols } = layout;
  // The breakpoint being edited stops inheriting, so its stored arrangement is kept below instead
  // of being rebuilt from the default one.
  const inherited = (layout.inherited_breakpoints || []).filter(name => name !== current_breakpoint);
  const layouts = { ...layout.layouts };
  for (const name of Object.keys(breakpoints)) {
    if (layouts[name] && !inherited.includes(name)) continue;
    // Sorting works in place, so it gets a copy. The default list itself must keep its order.
    const items = layout.get_ordered_layout([...(layouts['default'] || [])]);
    // The index becomes the row. With two columns, items at (x 6, y 0), (x 0, y 0) and (x 0, y 1)
    // become rows 1, 0 and 2, each with `w` 2.
    layouts[name] = items.map((item, y) => ({ ...item, w: own(cols, name) ?? item.w, x: 0, y }));
    if (!inherited.includes(name)) inherited.push(name);
  }
  layout.set_layouts(layouts);
  layout.set_inherited_breakpoints(inherited);
  return { new_layouts: layouts, inherited_breakpoints: inherited };
}

/** Adds the elements that `target` lacks at the current breakpoint. */
export function merge_breakpoint(layout: ScreenLayout, target: Layouts): Layouts {
  const own = layout.layouts[layout.current_breakpoint];
  const items = target[layout.current_breakpoint];
  if (own && items) {
    const names = new Set(items.map(({ i }) => i));
    // Extends the list inside `target` itself, so pass an object that may be changed.
    items.push(...own.filter(({ i }) => !names.has(i)));
  }
  return target;
}

/** Returns false if the server refuses the layout. The changes then stay unsaved. */
export async function save_view_layout(layout: ScreenLayout): Promise<boolean> {
  const { screen } = layout;
  layout.complete_layout_breakpoints();
  const parts = Object.values(screen.sub_screens || {}).filter(({ view_layout }) => view_layout);
  // Parts without an id or with a negative one are left out of the request.
  const nested = Object.fromEntries(
    parts
      .filter(({ id }) => id && !(Number(id) < 0))
      .map(({ id, view_layout }) => [id, JSON.stringify(view_layout.definition)]),
  );
  const text = JSON.stringify(layout.definition);
  // Read after the breakpoints are completed, since that stores a new object. Later edits replace
  // the object too, which is how they are noticed after the request.
  const sent = layout.layouts;
  const body = { view_id: screen.id, layout: text, nested_layouts: nested };
  const answer = layout.save_layout
    ? await layout.save_layout(text, nested)
    : await write_design(screen, '/view_handler/save_view_layout', body);
  if (answer === false || refusal_of(answer)) return false;
  // Elements may have been moved during the request. Those changes wait for the next save.
  const is_current = layout.layouts === sent;
  // Applying the answer replaces `layouts`, so `is_current` has to be known before this. A layout
  // with its own save function keeps what it has.
  if (!layout.save_layout && is_current) apply_answer(layout, answer, false);
  for (const { parent_object, view_layout } of parts) {
    if (parent_object.standalone_layout) void view_layout.save_view_layout();
  }
  if (layout.editor) layout.editor.solve_childs_draft_operations();
  if (is_current) layout.set_changed(false);
  screen.notifications.addSnack({ message: 'Vista Actualizada', persistant: false });
  return true;
}

interface SavedLayout {
  main_layout?: { layouts?: Layouts };
  nested_layouts?: { [part_id: string]: SavedLayout };
}
/**
 * Looks only at `main_layout`. Nested entries are checked one by one when `apply_answer` calls
 * itself for them.
 */
const is_saved = object_with<SavedLayout>({ main_layout: optional(object_with({})) });

/** Applies the server's layout. A copied one still has to be saved (`is_change`), the answer to a save doesn't. */
export function apply_answer(layout: ScreenLayout, answer: unknown, is_change = true): void {
  if (!is_saved(answer)) return;
  const layouts = answer.main_layout?.layouts;
  if (layouts && is_change) layout.set_layout_change(layouts);
  else if (layouts) layout.set_layouts(layouts);
  // A part looks up nested ids among the parts of the whole screen.
  const parts = (layout.screen.main_screen || layout.screen).sub_screens || {};
  for (const [id, entry] of Object.entries(answer.nested_layouts || {})) {
    const part = own<SubScreen>(parts, id)?.view_layout;
    if (part) apply_answer(part, entry, is_change);
  }
}

export async function copy_breakpoint(layout: ScreenLayout, from_breakpoint: string, to_breakpoint: string) {
  const body = { view_id: layout.screen.id, from_breakpoint, to_breakpoint };
  const answer = await write_design(layout.screen, '/view_handler/copy_breakpoint_layout', body);
  // After a failure the layout stays as it was.
  if (!(answer instanceof Failure)) layout.apply_new_layout(answer);
}
