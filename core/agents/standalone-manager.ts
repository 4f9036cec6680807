/*
 * Runs an agent conversation that may be tied to one record. The constructor settles the tie once,
 * and `is_bound` decides from then on how sessions are looked up and what a prompt carries. A
 * bound manager queries by model and record and sends both with its prompts; an unbound one
 * queries with an empty object and sends null for both.
 */
import type { Connection } from '../session/connection/connection';
import { AgentManager, type SessionQuery } from './manager/manager';
import { type RunPrompt, read_prompt } from './manager/prompts';
import { no_session } from './reading';
import type { AgentDefinition, AgentSessionDetail } from './types';

export interface StandaloneOptions {
  /** The session to open. Without it, the one bound to the record opens, or else a new conversation. */
  session_uuid?: string | null;
  bound_model?: string | null;
  bound_record_id?: number | null;
  view_id?: number | string | null;
}

/** A conversation with an agent that belongs to no screen. */
export class StandaloneAgentManager extends AgentManager {
  readonly bound_model: string | null;
  readonly bound_record_id: number | null;
  readonly bound_view_id: number | string | null;

  constructor(agent: AgentDefinition, connection: Connection, options: StandaloneOptions = {}) {
    super(agent, connection);
    this._preset_session_uuid = options.session_uuid || null;
    this.bound_model = options.bound_model || null;
    // A record id counts only together with a model: with model '' and record 5 this stays null.
    // Record 0 is kept, as `??` replaces null and undefined only.
    this.bound_record_id = this.bound_model ? (options.bound_record_id ?? null) : null;
    this.bound_view_id = options.view_id ?? null;
  }

  get is_bound(): boolean {
    return !!this.bound_model && this.bound_record_id !== null;
  }

  override get_session_query(): SessionQuery {
    const { bound_model, bound_record_id } = this;
    return this.is_bound ? { bound_model, bound_record_id } : {};
  }
  override async get_session(): Promise<AgentSessionDetail | false> {
    // An unbound new conversation has nothing to look up, so the base class isn't asked.
    return this.is_bound || !this.is_new ? super.get_session() : no_session;
  }

  start_new_session() {
    this.detach_session();
  }

  override get_agent_response(input?: RunPrompt | string | null): Promise<unknown> {
    const prompt = read_prompt(input);
    const { custom_inputs } = prompt;
    // An `active_view` from the caller wins over the bound view.
    const with_view =
      this.is_bound && this.bound_view_id !== null && (custom_inputs?.active_view ?? null) === null;
    return super.get_agent_response({
      ...prompt,
      custom_inputs: with_view ? { ...custom_inputs, active_view: this.bound_view_id } : custom_inputs,
      active_record: this.is_bound ? this.bound_record_id : null,
      model: this.is_bound ? this.bound_model : null,
    });
  }
}
