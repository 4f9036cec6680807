import { made_once } from '../../expr/common/made-once';
import { is_session_over } from '../../session/session-owner';
import type { CodePackage } from './package';
import { Turns } from './turns';
import type { WorkingCopy } from './working-copy';

/** What all editors of one package share: its own editor, the workspace, and closed editors whose saves still run. */
class SharedPackage {
  readonly turns = new Turns();
  /** Weak references, because editors don't report when they are closed. */
  private readonly copies = new Set<WeakRef<WorkingCopy>>();

  add(copy: WorkingCopy) {
    this.copies.add(new WeakRef(copy));
  }
  others_than(one: WorkingCopy): WorkingCopy[] {
    return [...this.copies].flatMap(reference => {
      const copy = reference.deref();
      if (!copy) this.copies.delete(reference);
      return copy && copy !== one && !is_session_over(copy.pkg) ? copy : [];
    });
  }
}

const packages_by_connection = new WeakMap<object, Map<string, SharedPackage>>();

export function shared_package({ connection, path }: CodePackage): SharedPackage {
  if (!path) return new SharedPackage();
  const packages = made_once(packages_by_connection, connection, () => new Map());
  return made_once(packages, path, () => new SharedPackage());
}
