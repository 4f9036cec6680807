import type { ConversationEntry, FeedbackGroup } from '../../../core';

/** Results are cut after so many characters: longer ones slow the screen down. */
const longest_result = 2000;

function text_of(value: unknown): string {
  if (value === null || typeof value !== 'object') return String(value);
  try {
    return JSON.stringify(value, null, 2);
  } catch {
    return String(value);
  }
}

const cut = (text: string) => (text.length > longest_result ? `${text.slice(0, longest_result)}\n…` : text);

export const result_text = (result: unknown) => cut(result == null || result === '' ? '' : text_of(result));

export const args_text = (args: unknown) => (args && typeof args === 'object' ? text_of(args) : '');

/** Whether the names of the called tools need their own line, because the thought doesn't contain them. */
export function rawContentDiffersFromSummary(content?: string | null, summary?: string | null): boolean {
  if (!summary) return false;
  return !content?.trim().includes(summary);
}

const thought_texts = (row?: ConversationEntry | null) => [
  row?.thought,
  row?.tool_calls_summary && `Tools: ${row.tool_calls_summary}`,
];

const join = (parts: unknown[]) => parts.filter(Boolean).join('\n\n');

/** An activity row as text, for the clipboard. */
export function row_copy_text(row: ConversationEntry): string {
  const args = args_text(row.args);
  const result = result_text(row.result);
  return join([
    ...thought_texts(row),
    row.tool && `${row.tool} [${row.status ?? ''}]`,
    args && `Args:\n${args}`,
    result && `Result:\n${result}`,
  ]);
}

export function group_copy_text({
  thought_entry,
  tools,
}: Pick<FeedbackGroup, 'thought_entry' | 'tools'>): string {
  const calls = (tools ?? []).flatMap(({ tool, status, args, result }) => {
    const given = args_text(args);
    return [
      `${tool ?? ''} [${status ?? ''}]`,
      given && `Args:\n${given}`,
      result && `Result:\n${result_text(result)}`,
    ];
  });
  return join([...thought_texts(thought_entry), ...calls]);
}
