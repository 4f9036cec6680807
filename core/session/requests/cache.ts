import { action, observable } from 'mobx';

/**
 * Values under text keys, often promises, so that callers who ask at the same time share one request. A component that
 * reads a key redraws when its value arrives.
 */
export class Cache<V = unknown> {
  readonly store = observable.map<string, V>(undefined, { deep: false });

  get(key: string | number): V | undefined {
    return this.store.get(String(key));
  }

  @action set<T extends V>(key: string | number, value: T): T {
    this.store.set(String(key), value);
    return value;
  }

  /** Removes a value that turned out to be a failure, unless a newer one has replaced it. */
  @action drop(key: string | number, value: unknown) {
    if (this.store.get(String(key)) === value) this.store.delete(String(key));
  }

  @action clear() {
    this.store.clear();
  }
}
