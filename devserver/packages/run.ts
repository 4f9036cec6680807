import { read_literal } from '../db/literal.ts';
import type { Values } from '../http.ts';
import type { Package } from './package.ts';

/**
 * Pretends to run Python code. It understands only a function that returns a literal value or raises an
 * error. A test may only contain lines such as `assert 'text' in read('file')`, also with `not in`.
 */
export function run_code(source: string): Values {
  const raised = /^\s*raise (\w+)\((['"])(.*?)\2\)/m.exec(source);
  if (raised) {
    const [, kind, , text] = raised;
    const line = source.slice(0, raised.index).split('\n').length;
    return { success: false, error: text, traceback: `line ${line}\n${kind}: ${text}` };
  }
  const [, returned] = /^\s*return\s+([\s\S]*)$/m.exec(source) ?? [];
  if (returned === undefined) return { success: true, result: null };
  // The returned value may take several lines. It ends with the first line that makes it complete.
  const lines = returned.split('\n');
  for (let count = 1; count <= lines.length; count++) {
    try {
      return { success: true, result: read_literal(lines.slice(0, count).join('\n').trim()) };
    } catch {}
  }
  return { success: false, error: 'This server runs only functions that return a written-out value' };
}

function run_test(code: Package, file: string, name: string, body: string): Values {
  const entry = { file, test: name };
  for (const line of body.split('\n').map(text => text.trim())) {
    if (!line || line.startsWith('#')) continue;
    const [, text, not, path] = /^assert '((?:[^'\\]|\\.)*)' (not )?in read\('([^']*)'\)$/.exec(line) ?? [];
    if (text === undefined) return { ...entry, result: 'error', error: `Can't run: ${line}` };
    if (!code.files.has(path!)) return { ...entry, result: 'error', error: `No file ${path}` };
    if (code.text(path!).includes(text) === Boolean(not))
      return { ...entry, result: 'fail', error: `AssertionError: ${line}` };
  }
  return { ...entry, result: 'pass', error: '' };
}

export function run_tests(code: Package): Values {
  const tests: Values[] = [];
  for (const file of [...code.files.keys()].sort()) {
    if (!/(^tests\/.*|^scenario)\.py$/.test(file)) continue;
    for (const [, name, body] of code.text(file).matchAll(/^def (test_\w+)\(\):\n((?:[ \t]+.*\n?|\n)*)/gm))
      tests.push(run_test(code, file, name!, body!));
  }
  const passed = tests.filter(({ result }) => result === 'pass').length;
  return { success: passed === tests.length, summary: `${passed} of ${tests.length} passed`, tests };
}
