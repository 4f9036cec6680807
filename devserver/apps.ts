/*
 * Models apps whose records are versioned and exchanged with a repository, all in memory. Local
 * changes go through stage, commit and push; changes from the repository go through pull and
 * apply. Both paths compare texts record by record and meet in two maps: contents holds what users
 * see now, versioned holds the last agreed state. The difference between the two is what the next
 * draft contains.
 */
import { randomUUID } from 'node:crypto';
import type { Row } from './db/model.ts';
import { Refusal, type Values } from './http.ts';

/** The records that an app ships, by name. One text stands for each record. */
type Contents = { [name: string]: string };

interface Version {
  uuid: string;
  /**
   * A version made here goes from draft to committed to pushed. One from the repository arrives as
   * fetched and ends as applied.
   */
  state: 'draft' | 'committed' | 'pushed' | 'fetched' | 'applied';
  message: string;
  description: string;
  /**
   * A missing was means that the record is new, and a missing now means that it was deleted.
   */
  changes: { record: string; was?: string; now?: string }[];
}

/**
 * Looks at the names from both sides, so additions and deletions show up too. From { a: '1' } to {
 * a: '2', b: '3' }, a changes from '1' to '2' and b has no earlier text.
 */
const differences = (before: Contents, after: Contents) =>
  [...new Set([...Object.keys(before), ...Object.keys(after)])]
    .filter(record => before[record] !== after[record])
    .map(record => ({ record, was: before[record], now: after[record] }));

/** One app with its versions, here and in the repository. */
export class App {
  readonly uuid: string;
  readonly versions: Version[] = [];
  /** Versions in the repository that this server hasn't fetched yet. */
  readonly published: Version[] = [];
  readonly extra_records: Values[] = [];
  /**
   * Replaced on each apply, so it describes the latest attempt only and is empty once that attempt
   * succeeds.
   */
  conflicts: Values[] = [];
  installed = false;
  /**
   * The texts as of the last commit or apply. It starts empty, so the first draft lists all
   * records as new.
   */
  private versioned: Contents = {};

  constructor(
    readonly record: Row,
    readonly is_base: boolean,
    /** The app's records as they are now, with the users' changes. */
    readonly contents: Contents,
  ) {
    // Derived from the record's id, so it stays the same across restarts. Id 7 ends in
    // 000000000007, the twelve digits that the last group of a UUID needs.
    this.uuid = `5e1c0000-0000-4000-8000-${String(record.id).padStart(12, '0')}`;
  }

  get summary(): Values {
    const { uuid, is_base, installed } = this;
    return { uuid, is_base, installed, name: this.record.name };
  }
  get detail(): Values {
    const { versions, extra_records, installed } = this;
    // Versions that still lie in published don't count; an update shows up only after pull.
    const update_available = versions.some(({ state }) => state === 'fetched');
    return {
      ...this.summary,
      id: this.record.id,
      versions: versions.map(({ changes: _, ...version }) => version),
      sync: { installed, update_available, has_conflicts: this.conflicts.length > 0 },
      extra_records,
      contents: Object.keys(this.contents),
    };
  }
  get draft(): Version | undefined {
    return this.versions.find(({ state }) => state === 'draft');
  }
  private the_draft(): Version {
    if (!this.draft) throw new Refusal(409, 'There is no draft');
    return this.draft;
  }

  /**
   * Keeps at most one draft. An existing draft takes the new changes but retains its uuid and
   * message.
   */
  stage(message = '') {
    const changes = differences(this.versioned, this.contents);
    if (!changes.length) throw new Refusal(409, { error: 'Nothing has changed', no_changes: true });
    if (this.draft) this.draft.changes = changes;
    else this.versions.unshift({ uuid: randomUUID(), state: 'draft', message, description: '', changes });
  }
  describe(values: Values) {
    const draft = this.the_draft();
    draft.message = String(values.message);
    if (values.description !== undefined) draft.description = String(values.description);
  }
  commit(values: Values) {
    const draft = this.the_draft();
    if (!String(values.message).trim()) throw new Refusal(400, 'A version needs a message');
    this.describe(values);
    draft.state = 'committed';
    // Takes over the changes recorded by stage, not the current contents. An edit made after
    // staging therefore remains a difference for the next draft.
    for (const { record, now } of draft.changes) this.set(this.versioned, record, now);
  }
  discard() {
    // the_draft throws if there is no draft, so indexOf can't yield -1 here, which would make
    // splice remove the oldest version.
    this.versions.splice(this.versions.indexOf(this.the_draft()), 1);
  }

  push(): Values {
    const committed = this.versions.filter(({ state }) => state === 'committed');
    for (const version of committed) version.state = 'pushed';
    return committed.length ? {} : { push_result: 'nothing_to_push' };
  }
  pull(): Values {
    if (!this.published.length) return { pull_result: 'up_to_date' };
    // splice(0) empties published while handing over its versions, so a second pull reports
    // up_to_date. They go to the front because versions are kept newest first.
    this.versions.unshift(...this.published.splice(0));
    return {};
  }
  /** Applies the fetched versions. Records that were changed here, too, are conflicts until resolved. */
  apply(resolutions: Values = {}) {
    // Oldest first, so that a later version has the last word on a record. filter returns a new
    // array, so reversing it leaves versions in order.
    const fetched = this.versions.filter(({ state }) => state === 'fetched').reverse();
    const changes = fetched.flatMap(version => version.changes);
    // A record conflicts only if its text here is neither the old nor the new one. For a change
    // from '5 %' to '7 %', a local '5 %' or '7 %' is fine, while '6 %' conflicts.
    const is_conflict = ({ record, was, now }: Version['changes'][number]) =>
      this.contents[record] !== was && this.contents[record] !== now;
    this.conflicts = changes
      .filter(change => is_conflict(change) && !['ours', 'theirs'].includes(resolutions[change.record]))
      .map(({ record, now }) => ({ id: record, ours: this.contents[record], theirs: now }));
    // One open conflict holds back everything: no text changes and the versions stay fetched, so
    // apply can be called again with resolutions.
    if (this.conflicts.length) return;
    for (const { record, now } of changes) {
      // The agreed state takes the repository's text even for "ours". A kept '6 %' against '7 %'
      // then counts as a local change, which the next stage picks up.
      this.set(this.versioned, record, now);
      if (resolutions[record] !== 'ours') this.set(this.contents, record, now);
    }
    for (const version of fetched) version.state = 'applied';
  }
  private set(contents: Contents, record: string, value: string | undefined) {
    if (value === undefined) delete contents[record];
    else contents[record] = value;
  }
}

/** Creates the sample apps, one for each record of their model. */
export function make_apps(records: Row[]): App[] {
  // The names need exactly three records: the cast hides from the compiler that a shorter list
  // would leave some of them undefined.
  const [base, trading, visits] = records.map(
    (record, index) =>
      new App(record, index === 0, { 'Sales list': 'number, party, date', 'Discount rule': '5 %' }),
  ) as [App, App, App];
  base.installed = true;
  trading.stage('First version');
  trading.commit({ message: 'First version' });
  trading.push();
  // Each was equals the text that the app starts with, so applying this version works without
  // conflicts until a user edits one of the two records.
  trading.published.push({
    uuid: randomUUID(),
    state: 'fetched',
    message: 'Totals in the list, a higher discount',
    description: '',
    changes: [
      { record: 'Sales list', was: 'number, party, date', now: 'number, party, total' },
      { record: 'Discount rule', was: '5 %', now: '7 %' },
    ],
  });
  return [base, trading, visits];
}
