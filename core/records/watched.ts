import { _isComputingDerivation, createAtom, type IAtom } from 'mobx';

/**
 * Observable members for objects that come by the ten thousand. Nothing is allocated for a member until
 * somebody watches it, and a member that was never written takes no room at all.
 */
export abstract class Watched {
  static readonly script_members = 'all';

  private atoms?: Map<string, IAtom>;

  protected observed(name: string) {
    if (!_isComputingDerivation()) return;
    this.atoms ??= new Map();
    let atom = this.atoms.get(name);
    if (!atom) {
      atom = createAtom(name);
      this.atoms.set(name, atom);
    }
    atom.reportObserved();
  }

  /** Silent within a draw: what a draw stores follows from what it has read. */
  protected changed(name: string) {
    if (this.atoms && !_isComputingDerivation()) this.atoms.get(name)?.reportChanged();
  }
}

interface Slots {
  [slot: symbol]: unknown;
  observed(name: string): void;
  changed(name: string): void;
}

/** One empty object is as good as another: a save without faults would draw each line of a long order anew. */
const is_empty = (value: unknown) =>
  typeof value === 'object' && value !== null && !Object.keys(value).length;

/** A base class with these members, each watched on its own. Objects among the defaults are frozen: all share them. */
export function watched<Members extends object>(defaults: Members): abstract new () => Watched & Members {
  abstract class WithMembers extends Watched {}
  for (const [name, initial] of Object.entries(defaults)) {
    const slot = Symbol(name);
    Object.defineProperty(WithMembers.prototype, slot, { value: Object.freeze(initial), writable: true });
    Object.defineProperty(WithMembers.prototype, name, {
      configurable: true,
      get(this: Slots) {
        this.observed(name);
        return this[slot];
      },
      set(this: Slots, value: unknown) {
        if (this[slot] === value || (is_empty(this[slot]) && is_empty(value))) return;
        this[slot] = value;
        this.changed(name);
      },
    });
  }
  // The members were defined one by one, which the compiler can't follow.
  return WithMembers as unknown as abstract new () => Watched & Members;
}
