import { _isComputingDerivation, createAtom, type IAtom } from 'mobx';
import { is_object } from '../session/requests/answers';

/** Observable members for objects that exist by the ten thousand. Only written or watched ones take memory. */
export abstract class Watched {
  static readonly script_members = 'all';

  private atoms?: Map<string, IAtom>;

  /** True once a component has drawn this object, or other code has watched it. */
  get is_watched(): boolean {
    return !!this.atoms;
  }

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

  /** Does nothing while a component draws: what is stored then follows from values that it watches already. */
  protected changed(name: string) {
    if (this.atoms && !_isComputingDerivation()) this.atoms.get(name)?.reportChanged();
  }
}

interface Slots {
  [slot: symbol]: unknown;
  observed(name: string): void;
  changed(name: string): void;
}

/** Two empty plain objects count as equal. Otherwise, a save without errors would draw every line of a long order again. */
const is_empty = (value: unknown) =>
  is_object(value) && Object.getPrototypeOf(value) === Object.prototype && !Object.keys(value).length;

/**
 * A base class with these members, each watched by itself. Instances share the default objects, so these are frozen.
 */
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
  // The compiler can't see members that are defined in a loop.
  return WithMembers as unknown as abstract new () => Watched & Members;
}
