/*
 * Drives the report editor against a test server and compares what the screen shows with what the
 * server then holds. A test opens a report with open_editor, acts through the screen's own
 * methods, and reads the stored package through letter() or counts requests. Faults put into
 * server.world.faults delay or refuse chosen requests, so that refused saves and slow answers can
 * be played through.
 */
import { expect, test, vi } from 'vitest';
import { connection, server, until, with_server } from '../../screens/testing';
import { snack_texts } from '../../session/testing';
import { code_of, open_editor, requests, turn_to } from '../testing';
import { parse_ids, type ReportEditorScreen } from './report-editor';

with_server('rita@example.com');

const open_letter = () => open_editor<ReportEditorScreen>(306, 1);
/**
 * A function and not a constant, so a check looks the package up anew after the editor's requests.
 */
const letter = () => code_of('report-package', 1);
/**
 * The content is the file's name unless a text is given, so two files of one name can be told
 * apart.
 */
const file = (name: string, text = name) => ({ name, readed: true, data: `data:;base64,${btoa(text)}` });
const names = (editor: ReportEditorScreen) => editor.sections.pre.map(each => each.file);

test.each([
  ['[1, 2,3]', [1, 2, 3]],
  ['7 x 12abc', [7, 12]],
  ['', []],
])('reads record ids from the text %j', (text, ids) => {
  expect(parse_ids(text)).toEqual(ids);
});

test('the preview of a report shows the typed text in the chosen language', async () => {
  const editor = await open_letter();
  await editor.setCenterView('preview');
  // Entering the preview fills in the record's test ids but runs nothing while the format is html.
  expect([editor.previewIds, requests('/run').length]).toEqual(['[1, 2]', 0]);
  editor.onCodeChange("<h1>{{ _('Dear') }} {{ name }}</h1>");
  // Must come before setTranslation, which ignores edits until the stored translations are loaded.
  await editor.loadTranslations();
  editor.setTranslation('es', 'Dear', 'Querida');
  // Choosing the language renders at once, and the result holds the typed heading and its
  // translation although no save was called.
  await editor.setPreviewLocale('es');
  const party = server.world.db.get('party', 2)!;
  expect(editor.previewHtml).toContain(`<h1>Querida ${party.name}</h1>`);
  await editor.setPreviewFormat('pdf');
  expect(atob(editor.pdfPreviewUri.split(',')[1]!)).toMatch(/^%PDF/);

  await editor.setPreviewFormat('html');
  const before = editor.previewHtml;
  editor.onCodeChange('{{ name');
  // A failed render sets the error and leaves the last good html in place.
  await editor.generatePreview();
  expect([editor.previewError, editor.previewHtml]).toEqual(['report.html: a field never ends', before]);
  // The slow first run is still open when the second preview starts and fails on its save. The
  // newer error must stand after both have ended.
  server.world.faults.add({ path: '*/run', delay: 80 });
  const slow = editor.generatePreview();
  await until(() => editor.previewLoading);
  server.world.faults.add({ path: '*/file', method: 'PUT', status: 504 });
  editor.onCodeChange('typed');
  await Promise.all([slow, editor.generatePreview()]);
  expect([editor.previewError, editor.previewLoading]).toEqual(['Could not save report.html', false]);
});

test('a spreadsheet is downloaded once, when the agent has finished its turn', async () => {
  const editor = await open_editor<ReportEditorScreen>(306, 2);
  // Takes the place of the page's link element, so that the click, file name and content of a
  // download can be checked.
  const link: any = { click: vi.fn(), remove: vi.fn() };
  vi.stubGlobal('document', { createElement: () => link, body: { appendChild: () => {} } });
  editor.scheduleResetAndLoadFiles();
  await editor.previewAfterAgentChange();
  await until(() => !editor._resetLoadScheduled);
  expect([editor.centerView, requests('/preview_xlsx').length]).toEqual(['preview', 0]);
  await editor.onAgentTurnEnd({ cancelled: false });
  // The first call has cleared xlsxExportPending, so this one must not download again.
  await editor.onAgentTurnEnd({ cancelled: false });
  vi.unstubAllGlobals();
  expect([link.click.mock.calls.length, link.download]).toEqual([1, 'parties.xlsx']);
  expect(atob(link.href.split(',')[1])).toMatch(/^PK/);
});

test('sections can be added, moved and removed, and a change that failed to save stays', async () => {
  const editor = await open_letter();
  await editor.addSectionFiles('pre', [file('a.pdf'), file('x/b.pdf'), file('c.pdf')]);
  // The name is already available, so 'another' is not uploaded: the server keeps the first
  // content and both lists share the file.
  await editor.addSection('post', file('a.pdf', 'another'));
  expect([names(editor), letter().read('sections/a.pdf')]).toMatchObject([
    ['a.pdf', 'b.pdf', 'c.pdf'],
    { data_uri: `data:;base64,${btoa('a.pdf')}` },
  ]);
  // Slot 2 is the gap between b and c as they stand before the move, so a lands between them.
  await editor.reorderSection('pre', 0, 'pre', 2);
  expect(names(editor)).toEqual(['b.pdf', 'a.pdf', 'c.pdf']);
  await editor.reorderSection('pre', 2, 'pre', 0);
  // No entry is at position 9, so nothing moves and nothing is saved.
  await editor.reorderSection('pre', 9, 'pre', 0);
  expect(letter().extra.sections.pre).toEqual([{ file: 'c.pdf' }, { file: 'b.pdf' }, { file: 'a.pdf' }]);
  // The file a.pdf stays because the "post" list still uses it; b.pdf, removed next, has no other
  // use and is deleted.
  await editor.removeSection('pre', 2);
  await editor.removeSection('pre', 1);
  expect([...letter().files.keys()].filter(path => path.startsWith('sections'))).toEqual([
    'sections/a.pdf',
    'sections/c.pdf',
  ]);

  server.world.faults.add({ path: '*/sections', method: 'PUT', body: { error: 'Locked' }, times: 1 });
  await editor.reorderSection('post', 0, 'pre', 0);
  // Loads the lists again, which must keep the unsaved move and its error.
  await editor.setCenterView('sections');
  expect([names(editor), editor.sectionsError, editor.is_dirty]).toEqual([
    ['a.pdf', 'c.pdf'],
    'Locked',
    true,
  ]);
  await editor.saveSections();
  expect([letter().extra.sections.pre.length, editor.sectionsError, editor.is_dirty]).toEqual([
    2,
    null,
    false,
  ]);
});

test('sections and translations that failed to load are not overwritten', async () => {
  const editor = await open_letter();
  await editor.addSectionFiles('pre', [file('a.pdf')]);
  // Leaves the report and comes back, so that its lists and translations have to be loaded anew.
  await turn_to(editor, 2);
  await turn_to(editor, 1);
  server.world.faults.add({ path: '*/sections', method: 'GET', status: 500 });
  server.world.faults.add({ path: '*/i18n', method: 'GET', status: 500 });
  await editor.setCenterView('sections');
  await editor.addSection('pre', file('b.pdf'));
  expect([editor.sectionsError, editor.is_dirty]).toEqual(['Load failed', false]);
  await editor.setCenterView('translations');
  editor.setTranslation('es', 'Dear', 'Querida');
  expect(editor.is_dirty).toBe(false);
  server.world.faults.clear();
  await editor.addSection('pre', file('b.pdf'));
  expect(letter().extra.sections.pre).toEqual([{ file: 'a.pdf' }, { file: 'b.pdf' }]);
});

test('translations that failed to save stay, with the reason, and do not show in another report', async () => {
  const editor = await open_letter();
  await editor.loadTranslations();
  await editor.addLanguage('fr');
  editor.setTranslation('es', 'Dear', 'Querida');
  editor.setTranslation('fr', 'Dear', 'Chère');
  server.world.faults.add({ path: '*/i18n', method: 'PUT', delay: 20, times: 1 });
  // The first PUT, for es, is only delayed; the second, for fr, is refused.
  server.world.faults.add({ path: '*/i18n', method: 'PUT', body: { error: 'No room' }, times: 1 });
  const save = editor.saveTranslations();
  await until(() => requests('/i18n', 'PUT').length === 1);
  // Typed while 'Querida' is on its way, so it must outlive the save of es.
  editor.setTranslation('es', 'Dear', 'Estimada');
  await save;
  expect([editor.translationsError, letter().extra.catalogs]).toEqual([
    'No room',
    { es: { Dear: 'Querida' }, fr: {} },
  ]);
  await editor.reload_data();
  expect(editor.translationDraft).toEqual({ es: { Dear: 'Estimada' }, fr: { Dear: 'Chère' } });
  expect(await editor.save_active_record()).toBe(true);
  expect([letter().extra.catalogs, editor.is_dirty]).toEqual([editor.translationDraft, false]);

  editor.setTranslation('es', 'Dear', 'A');
  await turn_to(editor, 2);
  expect([editor.translationsDirty, editor.translationDraft, editor.is_dirty]).toEqual([false, {}, false]);
});

test('a person who may not change a report can publish it', async () => {
  server.world.faults.add({ path: '/view/actions', body: [] });
  const editor = await open_letter();
  expect(await editor.saveReport()).toBe(false);
  // Nothing is unsaved, so publishing goes straight to its own request without the save that was
  // just refused.
  await editor.publishToTryton();
  expect(server.world.outbox).toHaveLength(1);
});

test('the preview names the model that the saved report has now', async () => {
  const editor = await open_letter();
  await editor.setCenterView('preview');
  await until(() => editor.previewModelName === 'party');
  server.world.faults.add({ path: '*/model_context', body: { model_name: 'sale' } });
  await editor.saveReport();
  await until(() => editor.previewModelName === 'sale', 'the name of the new model');
});

test('a report is not published if a file can not be saved', async () => {
  const editor = await open_letter();
  editor.onCodeChange('new');
  await editor.loadTranslations();
  editor.setTranslation('es', 'Dear', 'Querida');
  server.world.faults.add({ path: '*/file', method: 'PUT', body: { error: 'Locked' }, times: 1 });
  await editor.publishToTryton();
  expect([server.world.outbox, snack_texts(connection)]).toEqual([
    [],
    ['Could not save report.html', 'Publish to Tryton failed.'],
  ]);
  // The second call finds publishing set and returns, so the outbox gets one entry.
  await Promise.all([editor.publishToTryton(), editor.publishToTryton()]);
  expect(server.world.outbox).toMatchObject([{ data: { 'report.html': 'new' } }]);
  expect(letter().extra.catalogs).toEqual({ es: { Dear: 'Querida' } });
});
