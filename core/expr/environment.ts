import type { Environment } from '../session/types';

let declared: Environment | undefined;

/** For hosts that can't be recognised by their globals. They call this before they load anything else. */
export function declare_environment(value: Environment | undefined) {
  declared = value;
}

/** What the core runs in. The answer stays the same while the program runs. */
export function environment(): Environment {
  if (declared) return declared;
  if (typeof document !== 'undefined') return 'web';
  return typeof navigator !== 'undefined' && navigator.product === 'ReactNative' ? 'native' : 'node';
}
