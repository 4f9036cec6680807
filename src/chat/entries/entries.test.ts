/*
 * Checks the plain functions behind the transcript, without drawing a component. The tests cover
 * three areas: the type and label of a file, which messages join the one before them and where a
 * day begins, and how a question is split into steps and its answers are put together again.
 */
import { expect, test } from 'vitest';
import {
  buildWizardPayloadList,
  parseNumberedQuestionsFromContent,
  resolveHitlQuestionSteps,
} from '../../../core/agents/question-steps';
import { palette } from '../../ui/tokens';
import { beside, new_day } from './beside';
import { resolveCategory, resolveFileType } from './file-types';

// Each row holds a name, a MIME type, the expected category and the expected label. The two
// results can differ: notes.csv sent as XML is code by its MIME type, yet its label is CSV from
// the name. SVG and the long sheet type both contain "xml", so they also check that the code
// pattern is tried last.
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
])('finds the type of a file: %s (%s)', (name, type, category, label) => {
  expect(resolveCategory(name, type)).toBe(category);
  expect(resolveFileType(name, type, palette).subLabel).toBe(label);
});

// The fourth row shows that a new role starts a new group even with the same name, Ben. The last
// row shows that entries of an agent don't join, though name and role repeat.
test('groups messages by their author, not by their role', () => {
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
  // The double negation turns a missing flag into false, so the lists compare as plain booleans.
  const together = rows.map((_row, place) => !!beside(rows, place, 1).continues);
  expect(together).toEqual([false, true, false, false, true, false, false]);
});

test('repeats the name and the time after a pause, and begins each day with its date', () => {
  // The parts are read as local time and month 2 is March. Only the finished string is in UTC.
  const say = (hour: number, minute: number, day = 3) => {
    const timestamp = new Date(2026, 2, day, hour, minute).toISOString();
    return { role: 'user', kind: 'human', author_name: 'Ana', timestamp };
  };
  const rows = [say(9, 0), say(9, 4), say(9, 20), say(23, 59), say(0, 1, 4), { role: 'user' }];
  const at = (place: number) => [!!beside(rows, place, 1).continues, new_day(rows, place, 1) !== undefined];
  // Four minutes after 9:00 still continues, but 9:20 is 16 minutes after its neighbour and
  // doesn't. 0:01 follows by two minutes, yet the new date separates it. The last row has no time
  // and so begins no day.
  expect(rows.map((_row, place) => at(place))).toEqual([
    [false, true],
    [true, false],
    [false, false],
    [false, false],
    [false, true],
    [false, false],
  ]);
});

/**
 * Mixes both number styles, both line endings, an empty line and an indented one. The introduction
 * and the bare "5." must not become steps.
 */
const numbered = 'Before I start:\n1. How many?\r\n\n2) By when?\n  any day works\n5.';

test('turns numbered lines into steps, with the lines that follow them', () => {
  expect(parseNumberedQuestionsFromContent(numbered).map(({ id, question }) => [id, question])).toEqual([
    ['q1', 'How many?'],
    ['q2', 'By when?\nany day works'],
  ]);
});

test('asks a question with options in one step, also if it contains numbered lines', () => {
  const steps = resolveHitlQuestionSteps(numbered, [], [{ id: 3 }]);
  expect(steps).toEqual([
    { id: 'q1', question: numbered, options: [{ id: '3', label: '3' }], allow_text: true },
  ]);
});

const options = [{ id: 1, label: 'Yes' }];
// Each row gives the arguments, then the expected question, number of options and allow_text. A
// false allow_text holds only where options exist, since otherwise there would be no way to
// answer.
test.each<[string, Parameters<typeof resolveHitlQuestionSteps>, string, number, boolean]>([
  ['allows a text if there are no options', ['Why?', [], [], false], 'Why?', 0, true],
  [
    'allows a text for a listed question without options',
    ['', [{ question: 'Why?', allow_text: false }]],
    'Why?',
    0,
    true,
  ],
  [
    'uses the options of a listed question',
    ['', [{ question: 'Go?', options, allow_text: false }]],
    'Go?',
    1,
    false,
  ],
  [
    'uses the options of the entry if the listed question has none',
    ['Go?', [{ id: 'a' }], options, false],
    'Go?',
    1,
    false,
  ],
  ['takes null for an empty list', ['Why?', null, null, null], 'Why?', 0, true],
])('a single question: %s', (_case, given, question, count, allow_text) => {
  const [step] = resolveHitlQuestionSteps(...given);
  expect([step!.question, step!.options.length, step!.allow_text]).toEqual([question, count, allow_text]);
});

// Ids come from the written numbers, so q1 occurs twice here. Answers are therefore matched by
// position, and a skipped step sends an empty text.
test('keeps separate answers for steps with the same number', () => {
  const steps = resolveHitlQuestionSteps('Size:\n1. Width?\n2. Height?\nColour:\n1. Inside?');
  expect(steps.map(({ id }) => id)).toEqual(['q1', 'q2', 'q1']);
  const option = { id: 'r', label: 'Red' };
  expect(buildWizardPayloadList(steps, [{ text: '4' }, undefined, { text: 'Red', option }])).toEqual([
    { id: 'q1', text: '4' },
    { id: 'q2', text: '' },
    { id: 'q1', text: 'Red', option },
  ]);
});
