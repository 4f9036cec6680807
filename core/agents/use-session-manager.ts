import { useContext, useEffect, useMemo, useRef } from 'react';
import { in_background } from '../session/background';
import { SessionContext } from '../session/contexts';
import { StandaloneAgentManager } from './standalone-manager';
import type { AgentDefinition, AgentSessionRecord } from './types';

/** A session, or one that begins with its first message. */
export type ShownSession = Omit<AgentSessionRecord, 'uuid'> & { uuid: string | null };

export interface SessionColumnOptions {
  session: ShownSession;
  agent?: AgentDefinition;
  onSessionCreated?(uuid: string, session?: AgentSessionRecord | null): unknown;
  /** The server has told something new: a title, or that the agent works. */
  onSessionChange?(session: AgentSessionRecord): unknown;
  /** Opens the session that began a background task. */
  onOpenSession?(uuid: string): unknown;
}

/**
 * The conversation of a column. It lives as long as the column, also when a draft becomes a session, and is followed
 * while the column is seen. For components that observe.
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
  // Also where the one that was to be opened had been deleted.
  useEffect(() => {
    if (session_uuid && session_uuid !== uuid)
      latest.current.onSessionCreated?.(session_uuid, manager.session_metadata);
  }, [uuid, session_uuid, manager]);

  useEffect(() => {
    if (session_metadata) latest.current.onSessionChange?.(session_metadata);
  }, [session_metadata]);
  return manager;
}
