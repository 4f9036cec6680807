import { environment } from '../../expr/environment';
import { in_background } from '../../session/requests/background';
import { ask, is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import { pause } from '../clock';
import { is_tasks, or_false, read_tasks } from '../reading';
import { BackgroundTaskWatcher, type TasksAnswer } from '../task-watcher';
import { heard_until, max_timestamp, settle_rows, take_over } from './binding';
import type { AgentManager } from './manager';

export async function fetch_background_tasks(manager: AgentManager): Promise<TasksAnswer | false | null> {
  const { session_uuid, run } = manager;
  if (!session_uuid) return null;
  const { course } = run;
  const answer = or_false(await ask(manager.connection, '/ai/background-tasks', { session_uuid }, is_tasks));
  // If an event came meanwhile, it knows better than this answer whether the session runs.
  return (
    answer && {
      ...answer,
      tasks: answer.tasks === undefined ? undefined : read_tasks(answer.tasks),
      ...(course !== run.course && { session_runtime_status: undefined }),
    }
  );
}

export function start_background_watcher(manager: AgentManager) {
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
    isLoading: () => manager.loading,
  });
  manager._bg_watcher.start();
}

export async function cancel_background_task(manager: AgentManager, uuid: string): Promise<void> {
  const path = `/ai/background-tasks/${encodeURIComponent(uuid)}/cancel`;
  await write(manager, 'POST', path, {}, is_done);
  manager._bg_watcher?.bump();
}

export function open_background_coordinator(manager: AgentManager) {
  const uuid = manager.background_task_info?.origin_session_uuid;
  if (!uuid) return;
  const path = `/agent-sessions?open=${encodeURIComponent(uuid)}`;
  if (typeof manager.on_open_session === 'function') manager.on_open_session(uuid, path);
  else if (environment() === 'web') globalThis.location.assign(path);
}

const rereads = 5;

/**
 * Reads the session's record after a turn, which may have changed the title, the plans and the list of touched records.
 * The record of a background task's session is updated a little late, so it is read several times.
 */
export async function refresh_task_session(manager: AgentManager, attempt = 0): Promise<void> {
  const { session_uuid: uuid, run } = manager;
  if (!uuid || manager._closed || is_session_over(manager)) return;
  const { course } = run;
  const { transcript } = manager;
  const is_latest = manager._refreshes();
  if (!attempt) in_background(manager._sessions_store?.refresh_shown(uuid));
  const detail = await manager._get_session_detail(uuid);
  if (manager.session_uuid !== uuid || manager._closed) return;
  const session = detail && detail.session;
  if (detail && !session) return take_over(manager, detail);
  if (!is_latest()) return;
  // If an event came meanwhile, it knows better than this answer whether the session runs.
  const { runtime_status, last_activity_at } = manager.session_metadata ?? {};
  if (session)
    manager.set_session_metadata(
      course === run.course ? session : { ...session, runtime_status, last_activity_at },
    );
  if (detail && transcript === manager.transcript) settle_rows(manager, detail);
  // Some servers store an agent's last message after the end of the run, when polling has stopped.
  const newest = detail && max_timestamp(detail.conversation);
  if (newest && newest > (heard_until(manager) ?? '')) in_background(manager.event_bus?.flush());
  const status = (session ? session.background_task : manager.background_task_info)?.status;
  const is_behind = !detail || status === 'queued' || status === 'running';
  if (!is_behind || attempt >= rereads) return;
  await pause(manager.clock, 2000);
  if (is_latest() && manager.session_uuid === uuid) await refresh_task_session(manager, attempt + 1);
}
