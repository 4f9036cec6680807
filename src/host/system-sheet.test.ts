/*
 * Checks that the file picker and the share sheet are counted as open just while they show, even
 * when they fail. Both mocks lead to `sheet`, which notes the state at the moment it is called,
 * and the test reads the state again after each call.
 */
import { expect, test, vi } from 'vitest';
import { is_system_sheet_open } from './system-sheet';

const system = vi.hoisted(() => ({ open: [] as boolean[], fails: false }));
const sheet = async () => {
  system.open.push(is_system_sheet_open());
  if (system.fails) throw new Error('No view to show it on');
  return { assets: null };
};
vi.mock('react-native', () => ({ Platform: { OS: 'ios' } }));
vi.mock('expo-document-picker', () => ({ getDocumentAsync: () => sheet() }));
vi.mock('expo-sharing', () => ({ isAvailableAsync: async () => true, shareAsync: () => sheet() }));
vi.mock('expo-intent-launcher', () => ({}));
vi.mock('expo-media-library/legacy', () => ({}));
vi.mock('expo-file-system', () => ({
  Paths: { document: { uri: 'file:///data' } },
  File: class {
    create() {}
    write() {}
  },
}));

test.each([false, true])(
  'a system sheet counts as open until it closes (it fails to open: %s)',
  async fails => {
    // Gets the same instance of `system-sheet` as the import at the top, so both see one count.
    const { pick_document } = await import('./pick-file');
    const { save_and_open } = await import('./files');
    Object.assign(system, { open: [], fails });
    for (const show of [pick_document, () => save_and_open('report.pdf', 'JVBERg==')]) {
      // The failure itself doesn't matter here, only that the count is back at zero after it.
      await show().catch(() => undefined);
      expect(is_system_sheet_open()).toBe(false);
    }
    // Two entries prove that both functions really reached their sheet, and that it was counted as
    // open by then.
    expect(system.open).toEqual([true, true]);
  },
);
