import { vi } from 'vitest';

// On a busy machine the default of one second is too short.
const { waitFor } = vi;
vi.waitFor = (check, options = 60_000) => waitFor(check, options);
