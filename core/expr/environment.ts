import type { Environment } from '../session/types';

let declared: Environment | undefined;

/** A host that knows better than its globals says so before anything else is loaded. */
export function declare_environment(value: Environment | undefined) {
  declared = value;
}

/** What the core runs in. The answer stays the same while the program runs. */
export function environment(): Environment {
  if (declared) return declared;
  if (typeof document !== 'undefined') return 'web';
  return typeof navigator !== 'undefined' && navigator.product === 'ReactNative' ? 'native' : 'node';
}
