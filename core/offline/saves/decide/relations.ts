import type { Save, State } from './plan';

/* How the saves that wait on this device depend on each other. */

export const is_one_of =
  (...states: readonly State[]) =>
  ({ state }: Save) =>
    states.includes(state);
export const is_waiting = is_one_of('held', 'broken');

/** Whether a save does no more than to close a record. */
export const only_closes = (save: Save, copy: string) =>
  !save.makes.length &&
  [...save.values.keys()].every(value => {
    const closing = save.closing.get(value);
    return closing?.is_sure && closing.copy === copy;
  });

/** What the steps of a plan have to know. */
export interface Relations {
  /** In the order in which the user made them. */
  all: readonly Save[];
  /** The saves that create what a save names or changes. Until these are done, it can't leave. */
  needs(save: Save): readonly Save[];
  /** Earlier saves that change the same records and rows, or whose records refer to these, such as stops to their trip. */
  before(save: Save): readonly Save[];
  /** The saves that the server would not take any more after this one, because it closes their records. */
  closes(save: Save, value?: string): readonly Save[];
  /** The saves that get on without the user. */
  moving: ReadonlySet<Save>;
  /** The refused saves about which the user has yet to decide, and those that wait for them. */
  undecided: ReadonlySet<Save>;
  /** The saves about which the user has to decide, and those that wait for them. */
  needs_user: ReadonlySet<Save>;
  /** The saves that don't get on for now. Later ones go ahead of them. */
  late: ReadonlySet<Save>;
}

/** What replaces a refused value is a correction, and joins the refused save like a text. It doesn't wait for the others. */
function with_corrections(all: readonly Save[]): readonly Save[] {
  /** The records of the refused values. */
  const refused = new Map<string, string>();
  return all.map(save => {
    const closing = [...save.closing].filter(([value]) => refused.get(value) !== save.record);
    if (save.state === 'refused') for (const value of save.values.keys()) refused.set(value, save.record);
    return { ...save, closing: new Map(closing) };
  });
}

export function relations_of(saves: readonly Save[]): Relations {
  const all = with_corrections([...saves].sort((one, other) => one.at - other.at));
  const creators = new Map(all.flatMap(save => save.makes.map(copy => [copy, save])));
  const needed = new Map<Save, readonly Save[]>();
  const former = new Map<Save, readonly Save[]>();
  /** All saves by the copies that they change, or to which their records refer. */
  const concerning = new Map<string, Save[]>();
  for (const save of all) {
    const { copies, names, links } = save;
    const creating = new Set([...names.keys(), ...copies].flatMap(copy => creators.get(copy) ?? []));
    creating.delete(save);
    needed.set(save, [...creating]);
    former.set(save, [...new Set(copies.flatMap(copy => concerning.get(copy) ?? []))]);
    for (const copy of new Set([...copies, ...links]))
      if (!concerning.get(copy)?.push(save)) concerning.set(copy, [save]);
  }
  const needs = (save: Save) => needed.get(save)!;
  const before = (save: Save) => former.get(save)!;

  /** Adds the saves on the device that wait for one of these, or for one that does. */
  function with_waiting(given: readonly Save[], waits_for: (save: Save) => readonly Save[]) {
    const found = new Set(given);
    for (let size = -1; size < found.size; ) {
      size = found.size;
      for (const save of all)
        if (is_waiting(save) && waits_for(save).some(each => found.has(each))) found.add(save);
    }
    return found;
  }
  const kept = with_waiting(
    all.filter(({ is_kept }) => is_kept),
    needs,
  );

  const closes = (save: Save, values: Iterable<string>) => {
    const found = new Set<Save>();
    for (const value of values) {
      const { copy, is_sure } = save.closing.get(value)!;
      // The user has chosen it because of the refusal.
      if (save.is_whole && !is_sure) continue;
      for (const other of concerning.get(copy) ?? []) {
        if (other === save || other.state === 'done') continue;
        const is_earlier = other.at < save.at;
        // A choice in a customer closes no stop that names him, so it doesn't wait for the texts of stops. It waits for their
        // photos, because these would be lost if it did, and for the rest of its own save.
        const may_be_closed =
          (other.is_photo || other.copies.includes(copy) || other.owners.includes(copy)) &&
          (is_earlier ? !kept.has(other) : other.saved_at === save.saved_at);
        if (is_sure ? is_earlier || !only_closes(other, copy) : may_be_closed) found.add(other);
      }
    }
    return [...found];
  };
  const closed = new Map(all.map(save => [save, closes(save, save.closing.keys())]));
  const waits_for = (save: Save) => [...needs(save), ...closed.get(save)!];

  const moving = new Set<Save>();
  for (let size = -1; size < moving.size; ) {
    size = moving.size;
    for (const save of all)
      if (
        is_one_of('sent', 'done')(save) ||
        (is_waiting(save) && waits_for(save).every(each => moving.has(each)))
      )
        moving.add(save);
  }
  return {
    all,
    needs,
    before,
    closes: (save, value) => (value ? closes(save, [value]) : closed.get(save)!),
    moving,
    undecided: new Set(all.filter(save => !moving.has(save) && !kept.has(save))),
    needs_user: with_waiting(all.filter(is_one_of('refused', 'too large', 'in doubt')), waits_for),
    late: with_waiting(
      all.filter(
        save =>
          !moving.has(save) ||
          save.state === 'broken' ||
          // What closes a record also waits for later saves.
          closed.get(save)!.some(({ at }) => at > save.at),
      ),
      waits_for,
    ),
  };
}
