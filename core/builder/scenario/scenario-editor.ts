import { action, observable, observableRef, runInAction } from 'mobx';
import type { Record } from '../../records/record/record';
import { in_background } from '../../session/background';
import { list_of, object_with } from '../../session/reading';
import { CodeEditorScreen } from '../code/code-editor';
import type { RunOutput } from '../code/running';
import { is_done, is_new } from '../files/package';
import { log } from '../tasks';

export interface ScenarioRun {
  status: string;
  summary?: string;
  results?: { case: string; passed: boolean; error?: unknown; traceback?: string; message?: string }[];
  [key: string]: unknown;
}

const is_runs = list_of(object_with<ScenarioRun>({}));

export class ScenarioEditorScreen extends CodeEditorScreen {
  @observableRef accessor runs: readonly ScenarioRun[] = [];
  @observable accessor runsLoading = false;
  /** Null until the server has said whether it is one. */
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
    return this.testEnvironment === false;
  }

  @action override _resetEditorState(): void {
    super._resetEditorState();
    this.runs = [];
    this.runsLoading = false;
  }
  override async loadFiles(): Promise<void> {
    await super.loadFiles();
    in_background(this.loadRuns());
    if (this.testEnvironment === null) in_background(this._loadTestEnvironment());
  }
  async _loadTestEnvironment(): Promise<void> {
    const described = this.view?.test_environment;
    if (described !== undefined && described !== null) {
      this.testEnvironment = Boolean(described);
      return;
    }
    try {
      const answer = await this.connection.dispatch('GET', `${this._urlPrefix}/env`, {});
      this.testEnvironment = is_done(answer) && answer.test_environment === true;
    } catch (error) {
      log('ScenarioEditorScreen._loadTestEnvironment')(error);
    }
  }

  async loadRuns(): Promise<void> {
    const { copy } = this.shown;
    const is_wanted = this.tasks.begin('runs');
    this.runsLoading = copy.exists;
    const answer = copy.exists
      ? await copy.pkg.request('GET', '/runs').catch(log('ScenarioEditorScreen.loadRuns'))
      : undefined;
    if (!is_wanted()) return;
    runInAction(() => {
      this.runs = is_done(answer) && is_runs(answer.runs) ? answer.runs : [];
      this.runsLoading = false;
    });
  }
  async runScenario(): Promise<RunOutput | null> {
    await this.runTests();
    await this.reload_record('ScenarioEditorScreen.runScenario');
    await this.loadRuns();
    return this.output;
  }
  /** Shows the results of an earlier run as if it had just ended. */
  @action showRunResults(run?: ScenarioRun | null): void {
    if (!run) return;
    const results = Array.isArray(run.results) ? run.results : [];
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
