/*
 * Follows the background tasks of the open session with a single watcher, which fetches through
 * the manager and hands tasks and signs of a running session back to it. Tasks can also be
 * cancelled here, and the session they came from opened.
 */
import { environment } from '../../expr/environment';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { ask, is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import { is_tasks, read_tasks } from '../reading';
import { BackgroundTaskWatcher, type TasksAnswer } from '../task-watcher';
import type { AgentManager } from './manager';

/**
 * Null means that there is no session to ask about, false that the request failed.
 */
export async function fetch_background_tasks(manager: AgentManager): Promise<TasksAnswer | false | null> {
  const { session_uuid, run } = manager;
  if (!session_uuid) return null;
  // Taken before the request, so that events during it make its runtime status count as outdated.
  const has_news = run.watch();
  const answer = await ask(manager.connection, '/ai/background-tasks', { session_uuid }, is_tasks);
  if (answer instanceof Failure) return false;
  const { tasks, session_runtime_status } = answer;
  return {
    tasks: tasks === undefined ? undefined : read_tasks(tasks),
    // If events came meanwhile, they know better whether the agent works.
    session_runtime_status: has_news() ? undefined : session_runtime_status,
  };
}

export function start_background_watcher(manager: AgentManager) {
  // A running watcher is kept, so repeated calls don't poll twice.
  if (manager._bg_watcher?.running || manager._closed) return;
  manager._bg_watcher = new BackgroundTaskWatcher({
    ...manager.clock,
    fetchTasks: async () => {
      // The user has signed out: the next person's login must not be used to poll this session.
      if (!is_session_over(manager)) return manager._fetch_background_tasks();
      manager._stop_background_watcher();
      return null;
    },
    onTasks: tasks => {
      manager.set_background_tasks(tasks);
      // Results of tasks arrive as events of the session, which isn't polled while the agent rests.
      if (tasks.length && !manager.loading) in_background(manager.event_bus?.flush());
    },
    onSessionRunning: () => manager.run.follow('running'),
    // A function, so that the watcher gets the current value at each call, not the one from its
    // start.
    isLoading: () => manager.loading,
  });
  manager._bg_watcher.start();
}

export async function cancel_background_task(manager: AgentManager, uuid: string): Promise<void> {
  const path = `/ai/background-tasks/${encodeURIComponent(uuid)}/cancel`;
  await write(manager, 'POST', path, {}, is_done);
  // Reached whether the answer is a success or a returned failure, as the answer isn't examined.
  manager._bg_watcher?.bump();
}

export function open_background_coordinator(manager: AgentManager) {
  const uuid = manager.background_task_info?.origin_session_uuid;
  if (!uuid) return;
  const path = `/agent-sessions?open=${encodeURIComponent(uuid)}`;
  // The manager's own handler takes precedence. Without one, only the web can open the path;
  // elsewhere nothing happens.
  if (typeof manager.on_open_session === 'function') manager.on_open_session(uuid, path);
  else if (environment() === 'web') globalThis.location.assign(path);
}
