import { defineConfig } from 'vitest/config';
import base from '../vitest.config.ts';

export default defineConfig({
  plugins: base.plugins,
  test: {
    include: ['phone/**/*.phone.ts'],
    environment: 'node',
    setupFiles: 'tools/test-pace.ts',
    // A journey takes seconds, but much longer on a machine that builds at the same time.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    maxWorkers: 3,
  },
});
