import { routes } from '../router.ts';

/** This company has no agents, rooms or dossiers yet: lists ask all the same. */
export const ai_routes = routes({
  'GET /ai/agents': () => ({ agents: [] }),
  'GET /chat/unread': () => [],
  'GET /dossier/exists': () => ({ ids: [] }),
});
