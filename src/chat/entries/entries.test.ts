import { expect, test } from 'vitest';
import {
  buildWizardPayloadList,
  parseNumberedQuestionsFromContent,
  resolveHitlQuestionSteps,
} from '../../../core/agents/question-steps';
import { palette } from '../../ui/tokens';
import { beside } from './beside';
import { resolveCategory, resolveFileType } from './file-types';

test.each([
  ['report.final.PDF', '', 'pdf', 'PDF'],
  ['photo', 'image/heic', 'image', 'Image'],
  ['drawing', 'image/svg+xml', 'image', 'Image'],
  ['data.bin', 'application/octet-stream', 'file', 'BIN'],
  ['notes.csv', 'application/xml', 'code', 'CSV'],
  ['notes.txt', 'text/plain', 'document', 'TXT'],
  ['sheet', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'spreadsheet', 'Sheet'],
  ['ends in a dot.', null, 'file', 'File'],
  ['constructor', null, 'file', 'File'],
])('the kind of a file: %s (%s)', (name, type, category, label) => {
  expect(resolveCategory(name, type)).toBe(category);
  expect(resolveFileType(name, type, palette).subLabel).toBe(label);
});

test('only messages of one person stand together, whatever their role', () => {
  const say = (role: string, author_name?: string, kind = 'human') => ({ role, kind, author_name });
  const rows = [
    say('user', 'Ana'),
    say('user', 'Ana'),
    say('user', 'Ben'),
    say('assistant', 'Ben'),
    say('assistant', 'Ben'),
    say('assistant', 'Operations', 'agent'),
    say('assistant', 'Operations', 'agent'),
  ];
  const together = rows.map((_row, place) => !!beside(rows, place, 1).continues);
  expect(together).toEqual([false, true, false, false, true, false, false]);
});

const numbered = 'Before I start:\n1. How many?\r\n\n2) By when?\n  any day works\n5.';

test('numbered lines become steps, with the lines that follow them', () => {
  expect(parseNumberedQuestionsFromContent(numbered).map(({ id, question }) => [id, question])).toEqual([
    ['q1', 'How many?'],
    ['q2', 'By when?\nany day works'],
  ]);
});

test('a question with options of its own is asked as a whole', () => {
  const steps = resolveHitlQuestionSteps(numbered, [], [{ id: 3 }]);
  expect(steps).toEqual([
    { id: 'q1', question: numbered, options: [{ id: '3', label: '3' }], allow_text: true },
  ]);
});

const options = [{ id: 1, label: 'Yes' }];
test.each<[string, Parameters<typeof resolveHitlQuestionSteps>, string, number, boolean]>([
  ['without options only a text can answer', ['Why?', [], [], false], 'Why?', 0, true],
  ['so can it in a list', ['', [{ question: 'Why?', allow_text: false }]], 'Why?', 0, true],
  [
    'one in a list has its own options',
    ['', [{ question: 'Go?', options, allow_text: false }]],
    'Go?',
    1,
    false,
  ],
  ['or those of its entry', ['Go?', [{ id: 'a' }], options, false], 'Go?', 1, false],
  ['a server says none by null', ['Why?', null, null, null], 'Why?', 0, true],
])('a single question: %s', (_case, given, question, count, allow_text) => {
  const [step] = resolveHitlQuestionSteps(...given);
  expect([step!.question, step!.options.length, step!.allow_text]).toEqual([question, count, allow_text]);
});

test('steps numbered alike keep answers of their own', () => {
  const steps = resolveHitlQuestionSteps('Size:\n1. Width?\n2. Height?\nColour:\n1. Inside?');
  expect(steps.map(({ id }) => id)).toEqual(['q1', 'q2', 'q1']);
  const option = { id: 'r', label: 'Red' };
  expect(buildWizardPayloadList(steps, [{ text: '4' }, undefined, { text: 'Red', option }])).toEqual([
    { id: 'q1', text: '4' },
    { id: 'q2', text: '' },
    { id: 'q1', text: 'Red', option },
  ]);
});
