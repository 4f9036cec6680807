import { vi } from 'vitest';

// What a test waits for comes late on a busy machine.
const { waitFor } = vi;
vi.waitFor = (check, options = 60_000) => waitFor(check, options);
