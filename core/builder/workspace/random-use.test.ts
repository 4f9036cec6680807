/*
 * Plays a random but repeatable session in the workspace screen, with slow and failing requests,
 * and then compares the screen with the files on the server. Each step may add a fault and starts
 * one action without waiting for it, so loads, saves and commits overlap. `typed` holds the text
 * that must survive: the last one entered in each file whose tab was not closed since.
 */
import { expect, test, vi } from 'vitest';
import { Dice } from '../../../devserver/data/seeding';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { code_of } from '../testing';
import type { DevWorkspaceScreen } from './dev-workspace';
import { parseWsPath } from './roots';

with_server();

const paths = ['m:1/methods.py', 'm:1/helpers.py', 'm:2/methods.py', 'p:1/__init__.py', 'p:1/new.py'];
const stored = (path: string) => {
  const { kind, id, rel } = parseWsPath(path)!;
  return code_of(kind === 'model' ? 'portal-models' : 'package', id).text(rel);
};

// The seed is part of the test's name, so a failing sequence of dice can be run again alone.
test.each(Array.from({ length: 12 }, (_, seed) => seed))(
  'random edits, saves and commits in several roots keep the text typed last, seed %i',
  async seed => {
    const dice = new Dice(seed);
    vi.spyOn(console, 'error').mockImplementation(() => {});
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const workspace = await open_view<DevWorkspaceScreen>(connection, 309);
    await until(() => workspace.models.length);
    await Promise.all(paths.map(path => workspace.openFile(path)));
    const typed = new Map<string, string>();
    // Promises are collected instead of awaited, since waiting here would keep the actions from
    // overlapping.
    const work: Promise<unknown>[] = [];
    for (let step = 0; step < 60; step++) {
      const slow = {
        path: dice.pick(['/portal-models/*', '/package/*']),
        delay: dice.number(1, 25),
        times: 1,
      };
      if (dice.chance(0.5))
        server.world.faults.add(dice.chance(0.2) ? { ...slow, method: 'PUT', drop: 'after' } : slow);
      const path = dice.pick(paths);
      const choice = dice.number(0, 9);
      if (choice <= 1) work.push(workspace.openFile(path));
      else if (choice <= 4 && workspace.openTabs.includes(path) && workspace.canEdit(path)) {
        // The step number makes each text unique, so an older save that lands last shows up as a
        // wrong text.
        const text = `${path} #${step}`;
        workspace.setActiveTab(path);
        workspace.onCodeChange(text);
        typed.set(path, text);
      } else if (choice === 5) work.push(workspace.saveFile(path));
      else if (choice === 6) work.push(workspace.saveAll());
      else if (choice === 7) {
        workspace.closeTab(path);
        // Closing a tab may drop text that was not saved, so nothing is expected of this file
        // until it is typed in again.
        typed.delete(path);
      } else if (choice === 8) work.push(workspace.commitRoots(['m:1', 'p:1'], `Step ${step}`));
      else if (choice === 9) work.push(workspace.loadFiles());
      await new Promise(resolve => setTimeout(resolve, dice.number(0, 8)));
    }
    await Promise.all(work);
    // The last save below must succeed, so faults that no request has used up are removed first.
    server.world.faults.clear();
    // A tab that counts as saved must show exactly what the server holds, even before the final
    // save.
    for (const path of workspace.openTabs)
      if (!workspace.dirtyFiles.has(path) && workspace.canEdit(path))
        expect([path, workspace.fileContents[path] ?? '']).toEqual([path, stored(path)]);
    expect(await workspace.saveAll()).toBe(true);
    for (const [path, text] of typed) expect([path, stored(path)]).toEqual([path, text]);
    expect([workspace.is_dirty, workspace.saving]).toEqual([false, false]);
  },
);
