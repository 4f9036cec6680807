import type { Values } from '../http.ts';
import type { World } from '../world.ts';

/** The entries of the files that were sent with a message. */
export const file_entries = ({ db }: World, message_id: string, files: number[] = []): Values[] =>
  files.map(attachment_id => {
    const file = db.get('attachment', attachment_id);
    const [name, mime_type] = [file?.filename, file?.type];
    const id = `${message_id}_${attachment_id}`;
    return { id, content: name, content_type: 'attachment', attachment_id, attachment_name: name, mime_type };
  });

/** Stores a new plan, and gives the entry in which an agent asks for its approval. */
export function propose_plan({ db }: World, number?: number) {
  const title = 'Deliver what is late';
  const steps = '1. Find late sales\n2. Book a truck\n3. Tell the customers';
  const plan = db.insert('agent.plan', { name: title, status: 'proposed', steps });
  return {
    content_type: 'hitl_approval',
    content: `**${title}**\n\n${steps}`,
    tool_name: 'propose_plan',
    plan_id: plan.id,
    plan_view_key: 'agent_plan',
    plan_summary: { number: number ?? plan.id, title },
  };
}
