/*
 * Runs the agents that the knowledge panel shows: one for a free task, kept in knowledge_agent,
 * and one bound to a record, kept in knowledge_record_agent. To open either, the code looks up a
 * definition on the server, wraps it in a manager, stores that on the screen while switching the
 * panel, and then starts the session. A workflow step skips the lookup, because its session
 * already names the agent. A manager is disposed when another takes its place or its agent is
 * closed. The rest keeps track of whether the current record has a dossier and opens the panel
 * from a link.
 */
import { runInAction } from 'mobx';
import type { StandaloneAgentManager, StandaloneOptions } from '../../agents/standalone-manager';
import type { AgentDefinition, AgentSessionRecord } from '../../agents/types';
import type { WorkflowWait } from '../../records/types';
import { translated } from '../../session/language/translated';
import { same_id } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import {
  ask,
  is_id,
  list_of,
  object_with,
  object_with_list,
  optional,
  or_null,
} from '../../session/requests/reading';
import { is_session_over } from '../../session/session-owner';
import { screen_services } from '../services';
import type { SearchState, ViewId } from '../types';
import { activate_loaded, searched_record } from './chat';
import { open_right_panel } from './panels';
import type { Screen } from './screen';

/** An agent that works on a task in the knowledge panel. */
export interface KnowledgeAgent {
  manager: StandaloneAgentManager;
  agent_name: string;
  task: string;
  /** What the panel shows after the agent is closed. */
  back_mode: 'dossier' | 'docs';
}

/** The progress of a workflow step that an agent runs. */
interface WorkflowNotice {
  /**
   * Null if the session was opened without a wait.
   */
  wait_id: WorkflowWait['id'] | null;
  session_uuid: string;
  node: string;
  state: 'running' | 'settled';
  failed?: boolean;
  message?: string;
}

/** The agent for the current record. */
export interface RecordAgent {
  manager: StandaloneAgentManager;
  agent_key?: string;
  agent_name: string;
  model: string;
  view_id: ViewId;
  record_id: number;
  notice?: string | null;
  /** Set if the agent runs a workflow step. */
  workflow?: WorkflowNotice;
}

export interface AgentChoice {
  agent_key?: string;
}

const are_agents = object_with_list<{ agents: AgentDefinition[] }>('agents', list_of(object_with({})));
const have_dossier = or_null(object_with<{ ids?: unknown[] }>({ ids: optional(list_of(is_id)) }));
const busy_notice = 'The agent is still working on the previous request. Try again when it finishes.';

/**
 * Null means either that the session is over, which stays silent, or that the agent wasn't found,
 * which shows the message. A failed request counts as not found.
 */
async function find_agent(screen: Screen, key: string, missing: string): Promise<AgentDefinition | null> {
  const answer = await ask(screen.connection, '/ai/agents', { key }, are_agents);
  // The user has signed out, so don't show messages to the next one.
  if (is_session_over(screen)) return null;
  const agent = !(answer instanceof Failure) && answer.agents.find(each => each.key === key);
  if (!agent) screen.notifications.addSnack({ message: translated(screen.locale, missing), level: 'error' });
  return agent || null;
}

function make_manager(screen: Screen, agent: AgentDefinition, options: StandaloneOptions = {}) {
  return screen_services.make_agent_manager!(agent, screen.connection, options);
}

/** What the panel will show again when the agent is closed. */
function mode_to_return_to(screen: Screen): KnowledgeAgent['back_mode'] {
  const { knowledge_open, knowledge_mode: mode, knowledge_agent: former } = screen;
  // If a second agent starts while the first is showing, the mode is 'agent' and can't be returned
  // to. Then the first agent's back_mode is passed on: docs, agent A, agent B still leads back to
  // docs.
  if (knowledge_open && mode !== 'agent') return mode;
  return former?.back_mode || screen.default_knowledge_mode;
}

export async function start_knowledge_agent(
  screen: Screen,
  given: string,
  { agent_key = 'documenter_agent' }: AgentChoice,
): Promise<boolean> {
  const task = String(given ?? '').trim();
  if (!task || !agent_key) return false;
  const agent = await find_agent(screen, agent_key, 'The Documenter agent is not available.');
  if (!agent) return false;
  const manager = make_manager(screen, agent);
  runInAction(() => {
    screen.knowledge_agent?.manager.dispose();
    // Must run before the next lines overwrite the mode and the former agent, from which it is
    // worked out.
    const back_mode = mode_to_return_to(screen);
    screen.knowledge_agent = { manager, agent_name: agent.name, task, back_mode };
    screen.knowledge_mode = 'agent';
    screen.knowledge_expanded = true;
    open_right_panel(screen, 'knowledge');
  });
  await manager.start_session();
  // The task is sent after the session has started. The answer isn't awaited, so true means that
  // the agent got the task, not that it has finished.
  in_background(manager.get_agent_response(task));
  return true;
}

/** Returns to what the panel showed before. The agent may have changed the documents, so they are read again. */
export function restore_from_agent_mode(screen: Screen) {
  screen.knowledge_mode = screen.knowledge_agent?.back_mode || screen.default_knowledge_mode;
  screen.knowledge_docs_rev++;
}

export function end_knowledge_agent(screen: Screen) {
  // The mode to return to is stored in the agent, so this has to happen before the agent is
  // cleared. Both branches raise knowledge_docs_rev once.
  if (screen.knowledge_mode === 'agent') restore_from_agent_mode(screen);
  else screen.knowledge_docs_rev++;
  screen.knowledge_agent?.manager.dispose();
  screen.knowledge_agent = null;
}

/** Shows the agent of a record instead of the former one. */
async function show(screen: Screen, agent: RecordAgent): Promise<void> {
  runInAction(() => {
    // Compares managers, not agents, because set_notice replaces the agent object but keeps its
    // manager. Showing the same agent again must not dispose the manager in use.
    if (screen.knowledge_record_agent?.manager !== agent.manager)
      screen.knowledge_record_agent?.manager.dispose();
    screen.knowledge_record_agent = agent;
    // The mode set here is overwritten by the next line, but the raised knowledge_docs_rev
    // remains. The task agent isn't disposed, so the panel can return to it.
    if (screen.knowledge_mode === 'agent') restore_from_agent_mode(screen);
    screen.knowledge_mode = 'dossier';
    screen.knowledge_expanded = true;
    open_right_panel(screen, 'knowledge');
  });
}

export async function open_record_agent(
  screen: Screen,
  { agent_key = 'operation_agent' }: AgentChoice,
): Promise<boolean> {
  const { model, dossier_target: target } = screen;
  if (!target || !model) return false;
  // A function, because the agent on the screen can change during the request below. An agent that
  // show_workflow_session opened has no agent_key, so it doesn't match and gets replaced.
  const shown = () => {
    const agent = screen.knowledge_record_agent;
    return agent?.record_id === target.record_id && agent.agent_key === agent_key ? agent : undefined;
  };
  if (!shown()) {
    const agent = await find_agent(screen, agent_key, 'The Operation Agent is not available.');
    // The user may have moved to another record during the request. Then nothing opens.
    if (!agent || screen.dossier_target?.record_id !== target.record_id) return false;
    // Another call may have opened the same agent in the meantime. From this check until show has
    // stored the agent nothing is awaited, so two calls can't both create a manager.
    if (!shown()) {
      const manager = make_manager(screen, agent, {
        bound_model: model,
        bound_record_id: target.record_id,
        view_id: target.view_id,
      });
      await show(screen, { manager, agent_key, agent_name: agent.name, model, ...target });
      await manager.start_session();
      return true;
    }
  }
  // Both ways to this line have just found a matching agent without awaiting anything since, so it
  // exists.
  await show(screen, shown()!);
  return true;
}

export function set_notice(screen: Screen, notice: string | null) {
  const agent = screen.knowledge_record_agent;
  // Undefined, null and an empty text count as the same, so clearing a notice that isn't there
  // doesn't replace the agent.
  if (agent && (agent.notice || null) !== (notice || null))
    screen.knowledge_record_agent = { ...agent, notice };
}

/** Sends a task to the agent of the record. If the agent is still busy, shows a notice and returns "busy". */
export async function send_to_record_agent(
  screen: Screen,
  given: string,
  options: AgentChoice,
): Promise<'sent' | 'busy' | false> {
  const text = String(given ?? '').trim();
  if (!text || !(await open_record_agent(screen, options))) return false;
  const manager = screen.knowledge_record_agent?.manager;
  if (!manager) return false;
  if (manager.loading || manager.loading_session || screen.record_agent_busy) {
    set_notice(screen, translated(screen.locale, busy_notice));
    return 'busy';
  }
  set_notice(screen, null);
  // Set before the manager is called, which happens in a later microtask. A second call in between
  // is therefore told "busy".
  screen.record_agent_busy = true;
  // Calling the manager inside then turns an error that it throws at once into a rejection, so the
  // flag is cleared in that case too.
  const run = Promise.resolve()
    .then(() => manager.get_agent_response(text))
    .finally(() => {
      screen.record_agent_busy = false;
    });
  in_background(run);
  return 'sent';
}

export function close_record_agent(screen: Screen) {
  screen.knowledge_record_agent?.manager.dispose();
  screen.knowledge_record_agent = null;
}

/** Shows the session in which an agent runs a workflow step. */
export function show_workflow_session(
  screen: Screen,
  session: AgentSessionRecord,
  target: { view_id: ViewId; record_id: number },
  wait: WorkflowWait | null,
) {
  const { uuid: session_uuid, agent_id, agent_name = '' } = session;
  const { model } = screen;
  const manager = make_manager(
    screen,
    { id: agent_id ?? 0, name: agent_name },
    { session_uuid, bound_model: model, bound_record_id: target.record_id, view_id: target.view_id },
  );
  const workflow: WorkflowNotice = {
    wait_id: wait?.id ?? null,
    session_uuid,
    node: wait?.node ?? '',
    state: 'running',
  };
  // Without awaiting, show still stores the agent and opens the panel before it returns, so the
  // agent is on the screen when the session starts.
  in_background(show(screen, { manager, agent_name, model, ...target, workflow }));
  in_background(manager.start_session());
}

/** Checks whether the current record has a dossier. Quick successive calls send only one request. */
export function refresh_dossier_flag(screen: Screen, delay: number) {
  // With a delay of 300, calls at 0 and 100 ms lead to one load at about 400 ms.
  clearTimeout(screen.dossier_timer);
  screen.dossier_timer = setTimeout(() => in_background(load_dossier_flag(screen)), delay);
}

async function load_dossier_flag(screen: Screen): Promise<void> {
  // Taken before the early return below, so that an answer still on its way for the former record
  // is dropped even if no new request follows.
  const is_latest = screen.dossier_loads();
  const { dossier_target: target } = screen;
  if (!target || (screen.editor && screen.editor.design_mode) || screen.modal)
    return screen.set_dossier_flag(false);
  const { view_id, record_id } = target;
  const args = { view_id, record_ids: JSON.stringify([record_id]) };
  const answer = await ask(screen.connection, '/dossier/exists', args, have_dossier);
  // After a failure the flag keeps its former value. An answer of null or without ids, however,
  // means that there is no dossier.
  if (!is_latest() || answer instanceof Failure) return;
  screen.set_dossier_flag({ record_id, exists: !!answer?.ids?.some(id => same_id(id, record_id)) });
}

/**
 * Returns false, and changes nothing, if the link names no mode or one other than docs and
 * dossier. So a link can't open the agent mode.
 */
export function open_knowledge_deeplink(screen: Screen, state: SearchState): boolean {
  const { mode, path = null } = state.knowledge ?? {};
  if (mode !== 'docs' && mode !== 'dossier') return false;
  // A dossier belongs to a record, so the record from the link is made active before the panel
  // opens.
  if (mode === 'dossier') activate_loaded(screen, searched_record(state));
  screen.knowledge_request = { mode, path };
  screen.open_knowledge(mode);
  return true;
}
