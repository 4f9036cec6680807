/*
 * Gives a screen its methods for workflows and agents that work on its records. Nearly all of them
 * hand `this.self` and their arguments to a function of the workflow modules and pass on its
 * result, so the logic is found there and callers need only the screen. The few that answer here
 * read `workflow_waits` and `agent_turns`, two inherited maps with a list for each record id, in
 * which an id may be absent. Finding steps that already run starts from the loaded records and
 * ends in the same busy check that callers can use directly with ids of their own.
 */
import { action } from 'mobx';
import type { ScreenAgentManager } from '../../agents/screen-manager';
import type { AgentSessionRecord } from '../../agents/types';
import type { Record } from '../../records/record/record';
import type { HumanInputStep, RecordId, WorkflowWait } from '../../records/types';
import type { StepSubject } from '../../records/workflow/asked-step';
import * as human_input from '../../records/workflow/human-input';
import * as locks from '../../records/workflow/locks';
import * as runs from '../../records/workflow/runs';
import * as sessions from '../../records/workflow/sessions';
import * as waits from '../../records/workflow/waits';
import type { ViewId } from '../types';
import { DerivedScreen } from './derived';
import type { Screen } from './screen';

/** The part of a screen that deals with workflows and agents working on its records. */
export abstract class ScreenWithBackgroundWork extends DerivedScreen {
  /** Ids of the workflow steps that this screen is polling. */
  readonly _workflow_watched = new Set<WorkflowWait['id']>();
  /** Shows the session of an agent beside the record it works on. */
  abstract show_session_in_knowledge(
    session: AgentSessionRecord,
    target: { view_id: ViewId; record_id: RecordId },
    wait: WorkflowWait | null,
  ): void;

  run_actions_workflow(
    workflow_id: number | string,
    records: Record | readonly Record[],
    options: runs.RunOptions = {},
  ): Promise<readonly Record[] | false | undefined> {
    // This class is only one part of a screen, so the helpers get `this.self` instead of `this`.
    return runs.run_workflow(this.self, workflow_id, records, options);
  }
  add_workflow_waits(added: readonly WorkflowWait[]): void {
    locks.add_waits(this.self, added);
  }
  /**
   * As a MobX action, this lets reactions run only after the whole removal, so they don't see a
   * half-changed state.
   */
  @action remove_workflow_wait(wait_id: WorkflowWait['id']): void {
    locks.remove_wait(this.self, wait_id);
  }
  set_record_workflow_waits(record_id: RecordId, given: WorkflowWait[]): void {
    locks.set_record_waits(this.self, record_id, given);
  }
  workflow_waits_for(record_id: RecordId): WorkflowWait[] {
    // For a record without an entry, this is a new array that isn't stored: adding to it changes
    // nothing on the screen.
    return this.workflow_waits[record_id] ?? [];
  }
  @action _apply_workflow_lock(record_id: RecordId): void {
    locks.apply_lock(this.self, record_id);
  }
  is_record_locked(record_id: RecordId): boolean {
    return locks.is_locked(this.self, record_id);
  }
  @action apply_workflow_locks(): void {
    locks.apply_locks(this.self);
  }
  /**
   * One record can have turns of several managers at once, so the manager is needed besides the
   * record id.
   */
  set_agent_turn(record_id: RecordId, manager: ScreenAgentManager, on: boolean): void {
    locks.set_agent_turn(this.self, record_id, manager, on);
  }
  agent_working_on(record_id: RecordId): boolean {
    // A missing entry and an empty list both mean that no agent is at work.
    return Boolean(this.agent_turns[record_id]?.length);
  }
  agent_turn_manager(record_id: RecordId): ScreenAgentManager | null {
    // The last manager in the list wins: with `[a, b]` this is `b`. Without any it is null, not
    // undefined.
    return this.agent_turns[record_id]?.at(-1) ?? null;
  }
  reload_after_agent(record_id: RecordId): Promise<boolean> {
    return runs.reload_after_agent(this.self, record_id);
  }
  reload_workflow_result(): Promise<void> {
    return runs.reload_workflow_result(this.self);
  }
  load_workflow_busy(record_ids: RecordId[]): Promise<boolean> {
    return waits.load_busy(this.self, record_ids);
  }
  /**
   * Finds workflow steps that other users or earlier sessions have started. Returns false if no workflow runs here, or
   * if the request failed.
   */
  async find_background_steps(): Promise<boolean> {
    // One action of the type 'workflow' is enough, even if the screen itself has no workflow.
    const has_workflows = this.workflow || this.actions.some(({ type }) => type === 'workflow');
    // `&&` stops before the request if there are no workflows. Otherwise only loaded records are
    // asked about, so steps on other records stay unnoticed.
    return !!has_workflows && this.load_workflow_busy(this.loaded_records.map(({ id }) => id));
  }
  open_workflow_session(session_uuid?: string, wait: WorkflowWait | null = null): Promise<boolean> {
    return sessions.open_session(this.self, session_uuid, wait);
  }
  @action note_workflow_settled(wait: WorkflowWait): void {
    sessions.note_settled(this.self, wait);
  }
  /** Opens the form of a workflow step that needs input from the user. */
  open_human_input(
    step: HumanInputStep,
    subject?: StepSubject,
    interrupts?: boolean,
    is_own?: boolean,
  ): Promise<Screen | false> {
    // Arguments that the caller left out arrive as undefined, so any defaults must be set in the
    // helper.
    return human_input.open_human_input_modal(this.self, step, subject, interrupts, is_own);
  }
  open_human_input_deeplink(token: string): Promise<void> {
    return human_input.open_human_input_deeplink(this.self, token);
  }
}
