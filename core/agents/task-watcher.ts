/*
 * Runs a chain of timed polls that hands a session's tasks to callbacks and picks each wait from
 * what came back. `start` opens the chain, each finished `tick` schedules the next one, and `bump`
 * pulls the next poll forward. `_running` is checked before scheduling and again after the fetch,
 * so `stop` also discards an answer still under way.
 */
import { type Clock, real_clock } from './clock';
import { hasActiveTasks, tasksSignature } from './sessions';
import type { BackgroundTaskRecord } from './types';

export interface TasksAnswer {
  tasks?: BackgroundTaskRecord[];
  session_runtime_status?: string;
}

interface WatcherOptions extends Partial<Clock> {
  fetchTasks(): Promise<TasksAnswer | false | null | undefined>;
  onTasks(tasks: BackgroundTaskRecord[]): void;
  /** Called when the server reports a running session while `isLoading()` is false. */
  onSessionRunning(): void;
  isLoading?(): boolean;
  fastMs?: number;
  slowMs?: number;
  burstMs?: number;
}

/** Polls the background tasks of a session: often while something happens, rarely when all is quiet. */
export class BackgroundTaskWatcher {
  private readonly options: Required<WatcherOptions>;
  private timer: unknown = null;
  private _running = false;
  /**
   * Null until the first answer, which therefore doesn't count as a change.
   */
  private signature: string | null = null;
  private fast_until = 0;
  private in_flight = false;

  constructor(options: WatcherOptions) {
    this.options = {
      ...real_clock,
      isLoading: () => false,
      fastMs: 5000,
      slowMs: 30_000,
      burstMs: 120_000,
      ...options,
    };
  }
  get running(): boolean {
    return this._running;
  }

  start() {
    if (this._running) return;
    this._running = true;
    this.schedule(0);
  }
  stop() {
    this._running = false;
    this.drop_timer();
  }
  /** Polls after `delay` milliseconds, and often for a while. To be called when a task may have changed. */
  bump(delay = 0) {
    this.stay_fast();
    this.schedule(delay);
  }

  nextDelay(tasks: readonly BackgroundTaskRecord[]): number {
    const { now, fastMs, slowMs } = this.options;
    // With the defaults, a change seen at 0 s without active tasks keeps polls 5 s apart until 120
    // s, then 30 s apart.
    return hasActiveTasks(tasks) || now() < this.fast_until ? fastMs : slowMs;
  }
  private stay_fast() {
    this.fast_until = this.options.now() + this.options.burstMs;
  }
  private drop_timer() {
    if (this.timer !== null) this.options.clearTimer(this.timer);
    this.timer = null;
  }
  private schedule(delay: number) {
    if (!this._running) return;
    this.drop_timer();
    this.timer = this.options.setTimer(() => {
      this.timer = null;
      void this.tick();
    }, delay);
  }

  async tick(): Promise<void> {
    // A timer from `bump` can fire during a slow fetch. Returning without a new timer is enough,
    // as the tick in flight schedules the next.
    if (this.in_flight) return;
    this.in_flight = true;
    // A rejected fetch counts as no answer: `onTasks` isn't called, but polling goes on.
    const answer = await this.options.fetchTasks().catch(() => undefined);
    this.in_flight = false;
    if (!this._running) return;
    const { tasks, session_runtime_status }: TasksAnswer = answer || {};
    if (tasks) this.take(tasks, session_runtime_status);
    this.schedule(this.nextDelay(tasks ?? []));
  }
  private take(tasks: BackgroundTaskRecord[], status?: string) {
    const signature = tasksSignature(tasks);
    if (this.signature !== null && signature !== this.signature) this.stay_fast();
    this.signature = signature;
    this.options.onTasks(tasks);
    // `waiting_for_human` doesn't count as running here, unlike in `isWorkingStatus`.
    const is_running = status === 'running' || status === 'waiting_for_subtask';
    if (is_running && !this.options.isLoading()) this.options.onSessionRunning();
  }
}
