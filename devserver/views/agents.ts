/*
 * Describes a read-only form for the model `agent.plan`, in the shape that `build` accepts; as a
 * "hidden" view, it is reached by a link.
 */
import type { ViewSource } from './build.ts';

export const agent_views: ViewSource[] = [
  {
    id: 120,
    key: 'agent_plan',
    name: 'Plan',
    type: 'form',
    model: 'agent.plan',
    place: 'hidden',
    readonly: true,
    fields: ['name', 'status', 'steps'],
  },
];
