/*
 * Puts the code editor through sixty random steps per seed while the server delays some requests
 * and loses some answers to saves. Two records are kept along the way: what each package stored
 * after a write, and the highest counter whose save the editor reported as done. Once all work has
 * ended, both are compared with the server's packages and with the open tabs.
 */
import { expect, test, vi } from 'vitest';
import { Dice } from '../../../devserver/data/seeding';
import { Package } from '../../../devserver/packages/package';
import type { Record } from '../../records/record/record';
import { server, settled, until, with_server } from '../../screens/testing';
import { code_of, open_editor } from '../testing';
import type { CodeEditorScreen } from './code-editor';

with_server();

const paths = ['methods.py', 'helpers.py', 'new.py'];
/** The texts of this test look like "1/methods.py #7": package, file, and a counter. */
const number_of = (text: string) => Number(text.split('#')[1] ?? 0);

test.each(Array.from({ length: 25 }, (_, seed) => seed))(
  'random edits, saves and reloads on a slow connection lose no text and mix up no packages, seed %i',
  async seed => {
    const dice = new Dice(seed);
    // Lost answers log errors.
    vi.spyOn(console, 'error').mockImplementation(() => {});
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const editor = await open_editor<CodeEditorScreen>(300, 1);
    const written: string[] = [];
    const write = Package.prototype.write;
    vi.spyOn(Package.prototype, 'write').mockImplementation(function (this: Package, ...given) {
      const answer = write.apply(this, given);
      // The package is found by identity. A write to any other package gives "undefined/..." as
      // its file, which fails the check below if the text has a counter.
      const id = [1, 2, 3].find(each => code_of('portal-models', each) === this);
      written.push(`${id}/${given[0]} ${this.text(String(given[0]))}`);
      return answer;
    });
    /** The highest counter that the editor has reported as saved, by file. */
    const saved = new Map<string, number>();
    // One counter serves all files and packages, so a higher number always means a later text.
    let count = 0;
    const place = () => editor.shown.copy.pkg.path!.replace('/portal-models/', '');
    const text_for = (path: string) => `${place()}/${path} #${++count}`;
    const work: Promise<unknown>[] = [];
    // Saves may finish out of order: if #9 is noted before #7, 9 stays.
    const note = (file: string, text: string) =>
      saved.set(file, Math.max(saved.get(file) ?? 0, number_of(text)));

    for (let step = 0; step < 60; step++) {
      const slow = { path: '/portal-models/*', delay: dice.number(1, 25), times: 1 };
      // Only saves lose their answers, because the editor can then look up what the server has.
      const lost = { ...slow, method: 'PUT', drop: 'after' as const };
      if (dice.chance(0.5)) server.world.faults.add(dice.chance(0.15) ? lost : slow);
      const path = dice.pick(paths);
      const choice = dice.number(0, 9);
      if (choice <= 3) {
        work.push(editor.openFile(path));
        // onCodeChange edits the active tab, so openFile has to be called first. A file that is
        // still loading gets no text in this step.
        if (editor.canEdit(path)) editor.onCodeChange(text_for(path));
      } else if (choice <= 5) {
        // Text and file are read before the save starts, since later steps may type more or switch
        // packages while it runs.
        const text = editor.fileContents[path];
        const file = `${place()}/${path}`;
        work.push(editor.saveFile(path).then(done => done && text && note(file, text)));
      } else if (choice === 6) work.push(editor.saveAll());
      else if (choice === 7) {
        const text = text_for(path);
        const file = { name: path, readed: true, data: `data:;base64,${btoa(text)}` };
        work.push(editor.uploadFiles([file]));
      } else if (choice === 8) {
        const id = dice.number(1, 3);
        // May switch to another package while requests for the former one are still running.
        work.push(editor.do_search({ current_search: [['id', '=', id]] }).catch(() => {}));
      } else if (dice.chance(0.5)) editor.scheduleResetAndLoadFiles();
      else work.push((editor.active_record as Record).reload_values().catch(() => {}));
      if (dice.chance(0.4)) await new Promise(resolve => setTimeout(resolve, dice.number(0, 15)));
    }
    await Promise.all(work);
    server.world.faults.clear();
    await settled(editor);
    await until(() => !editor.saving && !editor.uploading);
    await editor.shown.copy.reread();
    expect(await editor.saveAll()).toBe(true);
    vi.restoreAllMocks();

    for (const entry of written) {
      // Splits at the first space only, as the text has one too: "1/methods.py 1/methods.py #7"
      // gives "1/methods.py" and "1/methods.py #7".
      const [file, text] = [entry.split(' ')[0]!, entry.slice(entry.indexOf(' ') + 1)];
      if (text.includes('#')) expect(text.startsWith(`${file} #`), entry).toBe(true);
    }
    for (const [file, number] of saved) {
      const [id, path] = file.split('/') as [string, string];
      // The server may hold a higher number, because saveAll and uploads are not noted. A lower
      // one means lost text.
      expect(number_of(code_of('portal-models', Number(id)).text(path)), file).toBeGreaterThanOrEqual(number);
    }
    for (const [path, text] of Object.entries(editor.fileContents))
      if (editor.openTabs.includes(path))
        expect(code_of('portal-models', Number(place())).text(path)).toBe(text);
  },
);
