import type { Model } from '../db/model.ts';
import { agent_models } from './agents.ts';
import { code_models } from './code.ts';
import { designer_models } from './designer.ts';
import { machine_models } from './machines.ts';
import { party_models } from './parties.ts';
import { process_models } from './processes.ts';
import { sale_models } from './sales.ts';
import { sample_models } from './samples.ts';
import { setup_models } from './teams.ts';
import { work_models } from './work.ts';
import { workflow_models } from './workflows.ts';

/** All models. The seeds of a model may read the models before it. */
export const models = new Map<string, Model>(
  [
    ...party_models,
    ...sale_models,
    ...work_models,
    ...sample_models,
    ...code_models,
    ...agent_models,
    ...process_models,
    ...designer_models,
    ...workflow_models,
    ...setup_models,
    ...machine_models,
  ].map(model => [model.name, model]),
);
