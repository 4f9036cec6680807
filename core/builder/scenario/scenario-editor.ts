/*
 * Extends the code editor with scenario runs: it starts them, lists earlier ones and shows their
 * results in the same output area. It also finds out whether the server is a test environment,
 * from the view if that says so and otherwise by a request. Loading the files starts both the list
 * of runs and this check in the background. An answer about runs counts only while it is the
 * latest and the same record is shown.
 */
import { action, observable, observableRef, runInAction } from 'mobx';
import type { Record } from '../../records/record/record';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { list_of, object_with, object_with_list, or_null } from '../../session/requests/reading';
import { CodeEditorScreen } from '../code/code-editor';
import type { RunOutput } from '../code/running';
import { read } from '../expect-answer';
import { is_accepted, is_new } from '../files/package';

export interface ScenarioRun {
  status: string;
  summary?: string;
  results?: { case: string; passed: boolean; error?: unknown; traceback?: string; message?: string }[];
  [key: string]: unknown;
}

/**
 * Checks only that `runs` is a list of objects. The fields of a run aren't checked, so
 * `showRunResults` must cope with missing ones.
 */
const has_runs = object_with_list<{ runs: ScenarioRun[] }>('runs', list_of(object_with<ScenarioRun>({})));

export class ScenarioEditorScreen extends CodeEditorScreen {
  /**
   * Observed by reference: the list has to be replaced as a whole, since a change inside it
   * wouldn't be noticed.
   */
  @observableRef accessor runs: readonly ScenarioRun[] = [];
  @observable accessor runsLoading = false;
  /** Whether the server is a test environment. Scenarios run only there. Null until the server has answered. */
  @observable accessor testEnvironment: boolean | null = null;

  override get _urlPrefix(): string {
    return '/scenario-package';
  }
  override get _mainFilename(): string {
    return 'scenario.py';
  }
  get isNewScenario(): boolean {
    return is_new(this.active_record);
  }
  get runBlockedByEnv(): boolean {
    // Null, the unknown state, doesn't block. A plain falsy test would block scenarios until the
    // server has answered.
    return this.testEnvironment === false;
  }

  /**
   * `testEnvironment` isn't reset, because it describes the server and stays true for the next
   * record.
   */
  @action override _resetEditorState(): void {
    super._resetEditorState();
    this.runs = [];
    this.runsLoading = false;
  }
  override async loadFiles(): Promise<void> {
    await super.loadFiles();
    in_background(this.loadRuns());
    // Asked again with each loading of files until there is a definite answer.
    if (this.testEnvironment === null) in_background(this._loadTestEnvironment());
  }
  async _loadTestEnvironment(): Promise<void> {
    const described = this.view.test_environment;
    // A `false` from the view is an answer and saves the request. Only undefined and null lead to
    // one.
    if (described !== undefined && described !== null) {
      this.testEnvironment = Boolean(described);
      return;
    }
    const answer = await read(this, `${this._urlPrefix}/env`, {}, or_null(is_accepted));
    // An answer counts as yes only if the field is exactly true; null means no. A refusal with a
    // status below 500, or with none, means no as well. Other failures leave the value as it was.
    if (!(answer instanceof Failure)) this.testEnvironment = answer?.test_environment === true;
    else if (answer.kind === 'refused' && (answer.status ?? 0) < 500) this.testEnvironment = false;
  }

  async loadRuns(): Promise<void> {
    // The copy is taken before the request, so the request belongs to the record shown at this
    // moment.
    const { copy } = this.shown;
    const is_wanted = this.tasks.begin('runs');
    this.runsLoading = copy.exists;
    const answer = await copy.pkg.ask('/runs', {}, has_runs);
    // An outdated answer must not touch `runsLoading` either, as a newer request may still be
    // using it.
    if (!is_wanted()) return;
    runInAction(() => {
      // After a failure the earlier list stays, but the loading state ends.
      if (!(answer instanceof Failure)) this.runs = answer.runs;
      this.runsLoading = false;
    });
  }
  async runScenario(): Promise<RunOutput | null> {
    // The steps wait for each other: the list of runs is requested only after the tests have ended
    // and the record is reloaded, so it can include this run.
    await this.runTests();
    await this.reload_record('ScenarioEditorScreen.runScenario');
    await this.loadRuns();
    return this.output;
  }
  /** Shows the results of an earlier run like those of a new one. */
  @action showRunResults(run?: ScenarioRun | null): void {
    if (!run) return;
    const results = Array.isArray(run.results) ? run.results : [];
    // Whether a failed case is an 'error' or a 'fail' depends on `error`, but the text comes from
    // `traceback` or else `message`. So `{ passed: false, message: 'x' }` becomes a 'fail' with
    // the text 'x'. A run without a summary shows its status.
    this.output = {
      isTestResult: true,
      summary: run.summary || run.status,
      tests: results.map(({ case: test, passed, error, traceback, message }) => ({
        file: this._mainFilename,
        test,
        result: passed ? 'pass' : error ? 'error' : 'fail',
        error: traceback || message || '',
      })),
    };
  }
  previewAfterAgentChange(): void {
    in_background(this.loadRuns());
  }
  saveScenario(): Promise<Record[] | false> {
    return this.saveRecord();
  }
}
