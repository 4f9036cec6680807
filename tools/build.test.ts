/*
 * Checks in a temporary folder that build_app gives up before it starts the export, which would
 * empty its target.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { build_app } from './build.mjs';

test('the build refuses a folder that holds other files, and deletes none of them', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'bworkspace-build-'));
  writeFileSync(path.join(folder, 'letter.txt'), 'Dear Ana');
  // One file and no `.sources` mark: export_app throws before it runs Expo.
  await expect(build_app(folder)).rejects.toThrow('holds other files');
  expect(readdirSync(folder)).toEqual(['letter.txt']);
  rmSync(folder, { recursive: true });
});
