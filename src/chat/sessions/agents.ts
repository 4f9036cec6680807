import { useCallback, useEffect, useRef, useState } from 'react';
import type { AgentDefinition, Connection } from '../../../core';

/** The agents that the user may talk to. */
export function useAgents(connection: Connection) {
  const [agents, set_agents] = useState<readonly AgentDefinition[]>([]);
  const [loaded, set_loaded] = useState(false);
  const known = useRef(new Map<number, AgentDefinition>());
  const request = useRef<AbortController>(undefined);

  const load = useCallback(async () => {
    if (!connection.token) return;
    request.current?.abort();
    const mine = (request.current = new AbortController());
    const answer = await connection
      .dispatch('GET', '/ai/agents', {}, undefined, undefined, undefined, mine)
      .catch(() => undefined);
    if (mine.signal.aborted) return;
    const list: AgentDefinition[] = Array.isArray(answer?.agents) ? answer.agents : [];
    for (const agent of list) if (!known.current.has(agent.id)) known.current.set(agent.id, agent);
    if (answer) set_agents(list);
    set_loaded(true);
  }, [connection]);

  useEffect(() => {
    void load();
    return () => request.current?.abort();
  }, [load]);

  return {
    agents,
    /** A request has ended, with an answer or without. */
    loaded,
    load,
    agent_of: (id?: number | null) => (id == null ? undefined : known.current.get(id)),
    remember: (agent: AgentDefinition) => void known.current.set(agent.id, agent),
  };
}
