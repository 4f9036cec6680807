/** Whether a request failed or was refused, so that the typed text has to go back into its field. */
export async function was_refused(sending: unknown): Promise<boolean> {
  try {
    const answer = (await sending) as { error?: unknown; refused?: unknown } | false | null | undefined;
    return answer === false || !!(answer?.error || answer?.refused);
  } catch {
    return true;
  }
}
