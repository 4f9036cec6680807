import { in_background } from '../../session/requests/background';
import { is_session_over } from '../../session/session-owner';
import { pause } from '../clock';
import type { AgentSessionDetail, AgentSessionRecord } from '../types';
import { heard_until, max_timestamp, settle_rows, take_over } from './binding';
import type { AgentManager } from './manager';

/** How often the session of a background task is read again. */
const rereads = 5;

/**
 * Reads the session's record after a run, which may have changed its title, its plans and the list of touched records.
 * The server updates the record of a background task a little late, so this one is read several times.
 */
export async function refresh_session(manager: AgentManager, attempt = 0): Promise<void> {
  const { session_uuid: uuid, run, transcript } = manager;
  if (!uuid || manager._closed || is_session_over(manager)) return;
  const has_news = run.watch();
  const is_latest = manager._record_reads();
  if (!attempt) in_background(manager._sessions_store?.refresh_shown(uuid));

  const detail = await manager._get_session_detail(uuid);
  if (manager.session_uuid !== uuid || manager._closed) return;
  const was_deleted = detail && !detail.session;
  if (was_deleted) return take_over(manager, detail);
  if (!is_latest()) return;
  if (detail) {
    take_record(manager, detail.session!, has_news());
    if (transcript === manager.transcript) settle_rows(manager, detail);
    look_for_late_events(manager, detail);
  }

  const task = manager.background_task_info?.status;
  const is_behind = !detail || task === 'queued' || task === 'running';
  if (!is_behind || attempt >= rereads) return;
  await pause(manager.clock, 2000);
  if (is_latest() && manager.session_uuid === uuid) await refresh_session(manager, attempt + 1);
}

/** If events came while the record was read, they know better whether the agent works. */
function take_record(manager: AgentManager, session: AgentSessionRecord, has_news: boolean) {
  const { runtime_status, last_activity_at } = manager.session_metadata ?? {};
  manager.set_session_metadata(has_news ? { ...session, runtime_status, last_activity_at } : session);
}

/** Some servers store an agent's last message after the end of the run, when polling has stopped. */
function look_for_late_events(manager: AgentManager, { conversation }: AgentSessionDetail) {
  const newest = max_timestamp(conversation);
  if (newest && newest > (heard_until(manager) ?? '')) in_background(manager.event_bus?.flush());
}
