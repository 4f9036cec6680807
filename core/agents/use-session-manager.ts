import { useContext, useEffect, useMemo, useRef } from 'react';
import { SessionContext } from '../session/contexts';
import { in_background } from '../session/requests/background';
import { StandaloneAgentManager } from './standalone-manager';
import type { AgentDefinition, AgentSessionRecord } from './types';

/** A session to show. `uuid` is null for a new conversation, whose first message creates the session. */
export type ShownSession = Omit<AgentSessionRecord, 'uuid'> & { uuid: string | null };

export interface SessionColumnOptions {
  session: ShownSession;
  agent?: AgentDefinition;
  onSessionCreated?(uuid: string, session?: AgentSessionRecord | null): unknown;
  /** Called with new data from the server, such as another title or status. */
  onSessionChange?(session: AgentSessionRecord): unknown;
  /** Opens the session that began a background task. */
  onOpenSession?(uuid: string): unknown;
}

/**
 * The manager of the conversation in a column. It stays the same when a new conversation gets its session, and polls
 * while `is_seen` is true. The component must be an `observer`.
 */
export function useSessionManager(options: SessionColumnOptions, is_seen = true): StandaloneAgentManager {
  const connection = useContext(SessionContext);
  const latest = useRef(options);
  latest.current = options;
  const manager = useMemo(() => {
    const { session, agent } = latest.current;
    const plain_agent = { id: session.agent_id!, name: session.agent_name ?? '', presentation_message: '' };
    return new StandaloneAgentManager(agent ?? plain_agent, connection, { session_uuid: session.uuid });
  }, [connection]);

  const { agent } = options;
  const is_met = useRef(!!agent);
  useEffect(() => {
    if (!agent || is_met.current) return;
    is_met.current = true;
    manager.meet_agent(agent);
  }, [manager, agent]);

  const can_open = !!options.onOpenSession;
  useEffect(() => {
    manager.on_open_session = can_open ? uuid => latest.current.onOpenSession?.(uuid) : undefined;
  }, [manager, can_open]);
  useEffect(() => {
    if (!is_seen) return;
    in_background(manager.start_session());
    return () => manager.dispose();
  }, [manager, is_seen]);

  const { session_uuid, session_metadata } = manager;
  const { uuid } = options.session;
  // Either a new conversation got its session, or the chosen session had been deleted and the next message created
  // another.
  useEffect(() => {
    if (session_uuid && session_uuid !== uuid)
      latest.current.onSessionCreated?.(session_uuid, manager.session_metadata);
  }, [uuid, session_uuid, manager]);

  useEffect(() => {
    if (session_metadata) latest.current.onSessionChange?.(session_metadata);
  }, [session_metadata]);
  return manager;
}
