import { defineConfig } from 'vitest/config';
import base from '../vitest.config.ts';

export default defineConfig({
  plugins: base.plugins,
  test: {
    include: ['e2e/**/*.e2e.ts'],
    environment: 'node',
    // A journey takes seconds; a machine that builds at the same time takes longer.
    testTimeout: 90_000,
    hookTimeout: 60_000,
    maxWorkers: 3,
  },
});
