/** A choice or an answer that the server didn't take: what was typed for it goes back into its field. */
export async function was_refused(sending: unknown): Promise<boolean> {
  try {
    const answer = (await sending) as { error?: unknown; refused?: unknown } | false | null | undefined;
    return answer === false || !!(answer?.error || answer?.refused);
  } catch {
    return true;
  }
}
