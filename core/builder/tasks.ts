import { latestOnly } from '../session/latest';

/**
 * Which answers an editor still waits for: the newest of each kind, for the record that it shows now.
 *
 *     const is_wanted = this.tasks.begin('preview');
 *     const answer = await ...;
 *     if (!is_wanted()) return;   // a newer preview, or another record
 */
export class Tasks {
  private kinds = new Map<string, ReturnType<typeof latestOnly>>();

  begin(kind: string): () => boolean {
    const { kinds } = this;
    let newest = kinds.get(kind);
    if (!newest) kinds.set(kind, (newest = latestOnly()));
    const is_latest = newest();
    return () => kinds === this.kinds && is_latest();
  }
  /** The editor turns to something else: nothing that was begun is waited for any more. */
  forget() {
    this.kinds = new Map();
  }
}

export const message_of = (error: unknown) => String((error as Error)?.message ?? error);

/** Writes a failure that nobody needs to see to the log. */
export const log = (operation: string) => (error: unknown) => console.error(operation, message_of(error));
