import { own_copy } from '../../expr/common/data';
import type { Field } from '../../fields/field/field';
import type { Screen } from './screen';
import type { ScreenLock } from './state';

/** A screen is read-only while it has any lock. Removing one lock keeps the others. */
export function set_lock(screen: Screen, by: ScreenLock, is_locked: boolean): void {
  if (is_locked) screen.locks.add(by);
  else screen.locks.delete(by);
  const readonly = screen.locks.size > 0;
  // This runs for each new active record. Updating all rows every time would make selecting slow.
  if (screen.readonly === readonly) return;
  screen.readonly = readonly;
  forget_field_states(screen);
}

/** For scripts and hosts: false opens the screen, whatever has locked it. */
export function set_readonly(screen: Screen, readonly: boolean): void {
  if (!readonly) screen.locks.clear();
  set_lock(screen, 'holder', readonly);
}

/** The breakpoint decides which fields are visible, because some show only on phones. */
export function set_current_breakpoint(screen: Screen, name: string): void {
  if (screen.current_breakpoint === name) return;
  screen.current_breakpoint = name;
  forget_field_states(screen);
}

/** Records remember whether their fields are hidden or read-only. Clears that, so that it is computed again. */
function forget_field_states(screen: Screen): void {
  for (const record of screen.loaded_records) record.set_state_attrs();
}

/** Replaces the list of fields. Records that were drawn before have no rules and styles for the new ones yet. */
export function set_fields(screen: Screen, fields: readonly Field[]): void {
  const former = new Set(screen.conditional_style_fields);
  screen.fields = fields;
  forget_field_states(screen);
  const styled = screen.conditional_style_fields;
  // The server is asked again for each style that a record forgets.
  if (styled.length === former.size && styled.every(field => former.has(field))) return;
  for (const record of screen.loaded_records) void record.set_conditional_styles();
}

export function get_widget(screen: Screen, type: string, name: string, definition: boolean): unknown {
  const registry = screen.group?.widgets_registry;
  if (!registry) return false;
  if (definition) return own_copy(registry.get_definition?.(type, name)) ?? false;
  return registry.get?.(type, name) ?? false;
}

/** Returns a cached value, or creates it. Simultaneous callers share one request, and failures are not cached. */
export async function get_from_cache(screen: Screen, key: string, factory: () => unknown): Promise<unknown> {
  const cache = screen.local_cache;
  const kept = cache.get(key) || cache.set(key, factory());
  try {
    const value = await kept;
    if (!value) cache.drop(key, kept);
    return value;
  } catch (error) {
    cache.drop(key, kept);
    throw error;
  }
}
