import type { Screen } from './screen';

/** One lock doesn't open another. The rows' fields follow at once. */
export function set_lock(screen: Screen, by: 'rule' | 'holder', is_locked: boolean): void {
  if (is_locked) screen.locks.add(by);
  else screen.locks.delete(by);
  const readonly = screen.locks.size > 0;
  // Each new active record sets the flag again: walking all rows each time would make a selection slow.
  if (screen.readonly === readonly) return;
  screen.readonly = readonly;
  forget_field_states(screen);
}

/** Some fields show on phones only, or everywhere else. */
export function set_current_breakpoint(screen: Screen, name: string): void {
  if (screen.current_breakpoint === name) return;
  screen.current_breakpoint = name;
  forget_field_states(screen);
}

/** The rows keep how their fields stand: it is worked out anew when it is next asked for. */
function forget_field_states(screen: Screen): void {
  for (const record of screen.loaded_records) record.set_state_attrs();
}

export function get_widget(screen: Screen, type: string, name: string, definition: boolean): unknown {
  const registry = screen.group?.widgets_registry;
  if (!registry) return false;
  return (definition ? registry.get_definition?.(type, name) : registry.get?.(type, name)) ?? false;
}

/** Callers that ask at the same time share one request; a failed one is asked again. */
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
