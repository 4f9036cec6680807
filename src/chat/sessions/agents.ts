/*
 * Loads the agents for a connection and keeps two views of them: the latest list for display, and
 * a map by id that also retains agents from earlier answers.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { AgentDefinition, Connection } from '../../../core';
import { ask_agents } from '../../../core/agents/reading';
import { Failure } from '../../../core/session/requests/failures';

/** The agents that the user may talk to. */
export function useAgents(connection: Connection) {
  const [agents, set_agents] = useState<readonly AgentDefinition[]>([]);
  const [loaded, set_loaded] = useState(false);
  const [failed, set_failed] = useState(false);
  const known = useRef(new Map<number, AgentDefinition>());
  const request = useRef<AbortController>(undefined);

  const load = useCallback(async () => {
    if (!connection.token) return;
    request.current?.abort();
    // A newer load aborts this one. The check after the await then stops the older answer from
    // overwriting the newer state.
    const mine = (request.current = new AbortController());
    const answer = await ask_agents(connection, mine);
    if (mine.signal.aborted) return;
    set_failed(answer instanceof Failure);
    // After a failure the previous list stays.
    if (!(answer instanceof Failure)) {
      // Known entries are kept, including those set by `remember`.
      for (const agent of answer) if (!known.current.has(agent.id)) known.current.set(agent.id, agent);
      set_agents(answer);
    }
    set_loaded(true);
  }, [connection]);

  useEffect(() => {
    void load();
    return () => request.current?.abort();
  }, [load]);

  return {
    agents,
    /** True after the first request has ended, also if it failed. */
    loaded,
    failed,
    load,
    // Null and undefined have no agent, but an id of 0 is still looked up.
    agent_of: (id?: number | null) => (id == null ? undefined : known.current.get(id)),
    remember: (agent: AgentDefinition) => void known.current.set(agent.id, agent),
  };
}
