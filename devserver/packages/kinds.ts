/*
 * Supplies the first files of each kind of package. The prefix of a package's path selects an
 * entry in `package_kinds`, which names the model that owns the package and makes the files from
 * the owning record.
 */
import type { Values } from '../http.ts';

export interface PackageKind {
  /** Model of the records that own such packages. */
  model: string;
  /**
   * The record may be an empty object, because a linked transformer gets its files without having
   * a record.
   */
  files(record: Values): { [name: string]: string };
}

/**
 * The tests keep to the one form of assertion that `run_tests` understands. They look for exact
 * text in the other two files, so a change to `RATE = 21` must be made in both places.
 */
const methods = (subject: string) => ({
  'methods.py': `def greet(record):\n    return 'Hello from ${subject}'\n`,
  'helpers.py': 'RATE = 21\n',
  'tests/test_methods.py':
    "def test_greets():\n    assert 'Hello' in read('methods.py')\n\ndef test_rate():\n    assert 'RATE = 21' in read('helpers.py')\n",
});

/**
 * Looked up by the record's `kind`. A kind that isn't listed gets the files of `python`.
 */
const package_files: { [name: string]: { [name: string]: string } } = {
  python: { '__init__.py': 'VERSION = 1\n' },
  css: { 'styles.css': 'h1 { color: teal }\n' },
  html: { 'blocks.html': '<p>With kind regards</p>\n', 'layout.html': '<main></main>\n' },
  assets: { 'README.md': '# Assets\n' },
  react: { '__init__.py': '' },
};

/**
 * The import of the style sheet is what brings `styles.css` into the bundle, so that file must
 * exist in the package.
 */
const view_source = `import './styles.css';

export default function CustomView({ screen }) {
  return <ul>{screen.data.records.map(record => <li key={record.id}>{record.get_value('name')}</li>)}</ul>;
}
`;

/** The kinds of packages, by the prefix of their paths. */
export const package_kinds = new Map<string, PackageKind>([
  ['portal-models', { model: 'portal.model', files: ({ name }) => methods(name) }],
  ['portal-views', { model: 'portal.view', files: ({ name }) => methods(name) }],
  [
    'transformer',
    {
      model: 'portal.transformer',
      // `run_code` can evaluate only a written-out value after `return`, so the rows must stay a
      // literal.
      files: () => ({
        'main.py':
          "def run(query):\n    return [\n        {'name': 'Harbour', 'net_amount': 120.5},\n        {'name': 'Southfield', 'net_amount': 80.25},\n    ]\n",
      }),
    },
  ],
  [
    'scenario-package',
    {
      model: 'portal.scenario',
      // The test reads its own file, which contains the word it looks for, so it passes.
      files: () => ({ 'scenario.py': "def test_confirm():\n    assert 'confirm' in read('scenario.py')\n" }),
    },
  ],
  ['package', { model: 'portal.package', files: ({ kind }) => package_files[kind] ?? package_files.python! }],
  [
    'report-package',
    {
      model: 'portal.report',
      // `render` fills these in: `_('…')` marks a text to translate, and a bare word names a field
      // of the party.
      files: () => ({
        'report.html': "<h1>{{ _('Dear') }} {{ name }}</h1>\n<p>{{ _('Your code is') }} {{ code }}.</p>\n",
        'styles.css': 'h1 { font-weight: 600 }\n',
        'context.py': '',
      }),
    },
  ],
  [
    'custom-view',
    {
      model: 'portal.custom.view',
      // `index.js` is the entry point that `build` asks for. Without it the bundle fails.
      files: () => ({
        'CustomView.jsx': view_source,
        'index.js': "export { default } from './CustomView.jsx';\nexport * from './CustomView.jsx';\n",
        'package.json': '{"dependencies": {}}\n',
        'styles.css': 'li { padding: 4px }\n',
      }),
    },
  ],
]);
