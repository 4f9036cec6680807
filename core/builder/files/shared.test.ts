/*
 * Runs random edits, saves and reloads in two screens that hold the same package, while some
 * requests are delayed. Afterwards it checks that files without unsaved edits match the server,
 * then saves both screens and expects them to agree with the stored text.
 */
import { expect, test, vi } from 'vitest';
import { Dice } from '../../../devserver/data/seeding';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import type { CodeEditorScreen } from '../code/code-editor';
import { code_of, open_editor } from '../testing';
import type { DevWorkspaceScreen } from '../workspace/dev-workspace';

with_server();

const paths = ['methods.py', 'helpers.py', 'tests/test_methods.py'];
const stored = (path: string) => code_of('portal-models', 1).text(path);

// The seed decides the choices, so a failing run can be repeated by its number.
test.each(Array.from({ length: 12 }, (_, seed) => seed))(
  'two editors of one package never overwrite newer text, and end with the text of the server, seed %i',
  async seed => {
    const dice = new Dice(seed);
    vi.spyOn(console, 'error').mockImplementation(() => {});
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const workspace = await open_view<DevWorkspaceScreen>(connection, 309);
    await until(() => workspace.models.length);
    const editor = await open_editor<CodeEditorScreen>(300, 1);
    const both = [
      { screen: editor, name: (path: string) => path },
      { screen: workspace, name: (path: string) => `m:1/${path}` },
    ];
    for (const { screen, name } of both) for (const path of paths) await screen.openFile(name(path));
    const work: Promise<unknown>[] = [];
    for (let step = 1; step < 60; step++) {
      // A delay on some requests lets answers arrive in a different order from the requests.
      if (dice.chance(0.5))
        server.world.faults.add({ path: '/portal-models/*', delay: dice.number(1, 25), times: 1 });
      const { screen, name } = dice.pick(both);
      const path = dice.pick(paths);
      const choice = dice.number(0, 9);
      // If the file cannot be edited at this moment, the step becomes a save instead.
      if (choice <= 4 && screen.canEdit(name(path))) {
        screen.setActiveTab(name(path));
        // The step number makes each typed text unique, so an old text cannot pass for a newer
        // one.
        screen.onCodeChange(`${path} #${step}`);
      } else if (choice <= 7) work.push(screen.saveFile(name(path)));
      else if (choice === 8) work.push(screen.saveAll());
      else work.push(screen.loadFiles());
      if (dice.chance(0.5)) await new Promise(resolve => setTimeout(resolve, dice.number(0, 10)));
    }
    await Promise.all(work);
    await until(() => !editor.saving && !workspace.saving);
    vi.restoreAllMocks();
    // Delays that were not used up must not slow the final saves.
    server.world.faults.clear();
    for (const { screen, name } of both)
      for (const path of paths)
        if (!screen.dirtyFiles.has(name(path))) expect(screen.fileContents[name(path)]).toBe(stored(path));
    expect([await editor.saveAll(), await workspace.saveAll()]).toEqual([true, true]);
    for (const path of paths)
      expect(both.map(({ screen, name }) => screen.fileContents[name(path)])).toEqual([
        stored(path),
        stored(path),
      ]);
  },
);
