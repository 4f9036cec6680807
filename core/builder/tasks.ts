import { latest_only } from '../session/requests/latest';

/**
 * Tells whether an editor still wants an answer. It doesn't once it has sent a newer request of the same kind, or shows
 * another record.
 *
 *     const is_wanted = this.tasks.begin('preview');
 *     const answer = await ...;
 *     if (!is_wanted()) return;   // a newer preview, or another record
 */
export class Tasks {
  private kinds = new Map<string, ReturnType<typeof latest_only>>();

  begin(kind: string): () => boolean {
    const { kinds } = this;
    let newest = kinds.get(kind);
    if (!newest) kinds.set(kind, (newest = latest_only()));
    const is_latest = newest();
    return () => kinds === this.kinds && is_latest();
  }
  /** Called when the editor shows something else: answers to earlier requests are no longer wanted. */
  forget() {
    this.kinds = new Map();
  }
}

export const message_of = (error: unknown) => String((error as Error)?.message ?? error);

/** Logs a failure that the user need not see. */
export const log = (operation: string) => (error: unknown) => console.error(operation, message_of(error));
