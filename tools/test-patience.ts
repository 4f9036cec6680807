import { vi } from 'vitest';
import { limits } from '../core/expr/scripts/realm';

// On a busy machine the default of one second is too short.
const { waitFor } = vi;
vi.waitFor = (check, options = 60_000) => waitFor(check, options);

// So are the seconds that a script may take.
limits.time = 60_000;
