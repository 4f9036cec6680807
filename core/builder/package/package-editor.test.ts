/*
 * Checks the snippets that refer to a package's files, then follows one editor through its
 * preview: typed styles, a change made on the server, and a switch to a package without a preview.
 */
import { expect, test } from 'vitest';
import { until, with_server } from '../../screens/testing';
import { code_of, open_editor, requests, turn_to } from '../testing';
import type { PackageEditorScreen } from './package-editor';
import { reference_for } from './references';

with_server();

test.each([
  ['css', 'styles.css', "{{ include_css('@house') }}"],
  ['css', 'STYLES.CSS', "{{ include_css('@house/STYLES.CSS') }}"],
  ['html', 'data/more.css', "{{ include_css('@house/data/more.css') }}"],
  ['html', 'a/Layout.htm', "{% extends '@house/a/Layout.htm' %}"],
  ['html', 'layouts/a.html', "{% import '@house/layouts/a.html' as house %}"],
  ['html', 'sections/a.html', "{% import '@house/sections/a.html' as house %}"],
  ['html', 'sections/a.pdf', '{"file": "@house/sections/a.pdf"}'],
  ['assets', 'data/a.bin', "{{ read_asset('@house/data/a.bin') }}"],
  ['assets', 'logo.png', "{{ asset('@house/logo.png') }}"],
  ['css', null, '@house'],
])('the template snippet for a file of a package: %s %s', (kind, path, snippet) => {
  expect(reference_for('house', kind, path)).toBe(snippet);
});

test('the preview shows typed styles, and a package of code has none', async () => {
  const editor = await open_editor<PackageEditorScreen>(305, 2);
  expect([editor._mainFilename, editor.previewCandidates]).toEqual(['styles.css', ['styles.css']]);
  editor.onCodeChange('h1 { color: red }');
  editor.setCenterView('preview');
  await until(() => editor.previewHtml);
  expect([editor.previewHtml, code_of('package', 2).text('styles.css')]).toEqual([
    '<style>h1 { color: red }</style><h1>Heading</h1>',
    'h1 { color: red }',
  ]);
  // Writes past the editor, so the blue text can only appear once the files are loaded again.
  code_of('package', 2).write('styles.css', 'h1 { color: blue }', '');
  editor.scheduleResetAndLoadFiles();
  editor.previewAfterAgentChange();
  await until(() => editor.previewHtml.includes('blue'), 'the preview of what an agent has written');
  await turn_to(editor, 1);
  // The count is taken after the switch, so that requests for the styles package don't blur the
  // check.
  const before = requests('/preview').length;
  await editor.generatePreview();
  expect(requests('/preview')).toHaveLength(before);
  expect(await editor.runPackageTests()).toMatchObject({ summary: '0 of 0 passed' });
  expect(editor.output).toMatchObject({ isTestResult: true });
});
