/*
 * Loads the plan of the viewed record, polls it while its status is `in_progress`, and posts the
 * outcome of single verifications. A reaction set up in `start` passes each new record id to
 * `loadPlan`, and content that arrives there is shown and handed to `schedule`. Polling is
 * therefore a chain of single timers, each set after an answer, and not a fixed interval. `rest`
 * breaks the chain by clearing the timer and forgetting the running task.
 */
import { observable, observableRef, reaction, runInAction } from 'mobx';
import { type Clock, real_clock } from '../../agents/clock';
import { in_background } from '../../session/requests/background';
import { Failure, plain_answer } from '../../session/requests/failures';
import { object_with, optional } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_open, ViewerScreen, viewed_record } from './shown';

export interface PlanVerification {
  id: number | string;
  status: unknown;
  result?: unknown;
  [name: string]: unknown;
}
/** An agent's plan. The server sends more members than those named here. The host gets them all. */
export interface PlanContent {
  status?: string;
  verifications?: PlanVerification[];
  [name: string]: unknown;
}
const is_content = object_with<PlanContent>({
  verifications: optional((value): value is PlanVerification[] => Array.isArray(value)),
});

const is_verified = object_with<{ status?: unknown; result?: unknown }>({});

const poll_interval = 10_000;

/** Shows an agent's plan, and polls it while it is in progress. */
export class AgentPlanViewerScreen extends ViewerScreen {
  @observableRef accessor planContent: PlanContent | null = null;
  @observable accessor currentPlanId: number | string | null = null;
  clock: Clock = { ...real_clock };
  private timer: unknown = null;
  private stop_following?: () => void;

  override start(): void {
    super.start();
    this.stop_following = reaction(
      () => viewed_record(this)?.id ?? null,
      id => {
        if (id) in_background(this.loadPlan(id));
        else if (!is_open(this)) this.rest();
      },
      { fireImmediately: true },
    );
  }
  destroy(): void {
    this.stop_following?.();
    this.rest();
  }
  /** Stops polling. The answer of a running request is dropped. */
  private rest() {
    this.stop_timer();
    this.tasks.forget();
    // Reset by hand, because `load_content` returns early for a dropped answer and would leave the
    // flag set.
    this.contentLoading = false;
  }
  private stop_timer() {
    if (this.timer !== null) this.clock.clearTimer(this.timer);
    this.timer = null;
  }

  async loadPlan(given?: number | string): Promise<void> {
    const id = given ?? this.currentPlanId;
    if (!id) return;
    runInAction(() => {
      // A reload of the same plan keeps the content in view until the answer comes. Another plan's
      // content goes at once.
      if (id !== this.currentPlanId) this.planContent = null;
      this.currentPlanId = id;
    });
    await this.load_content(`/ai/plans/${id}`, is_content, 'Failed to load plan', content => {
      this.planContent = content;
      this.schedule();
    });
  }
  private schedule() {
    // At most one timer waits, so a refresh by hand replaces the pending poll instead of starting
    // a second chain.
    this.stop_timer();
    if (this.planContent?.status !== 'in_progress') return;
    this.timer = this.clock.setTimer(() => {
      this.timer = null;
      in_background(this.loadPlan());
    }, poll_interval);
  }
  async showPlan(id: number | string): Promise<void> {
    if (id && id !== this.currentPlanId) await this.loadPlan(id);
  }
  async refresh(): Promise<void> {
    await this.loadPlan();
  }

  /**
   * Posts the status, then merges the server's status and result into the matching verification.
   * Its other members, such as a title, are kept.
   */
  async markVerification(verification_id: number | string, status: string, note = ''): Promise<unknown> {
    const plan_id = this.currentPlanId;
    if (!plan_id || !verification_id) return undefined;
    const path = `/ai/plans/${plan_id}/verifications/${verification_id}`;
    const answer = await write(this, 'POST', path, { status, note }, is_verified);
    // Another plan was opened meanwhile, so the answer must not be merged into that one.
    if (plan_id !== this.currentPlanId) return plain_answer(answer);
    if (answer instanceof Failure) {
      in_background(this.refresh());
      return plain_answer(answer);
    }
    const { planContent: plan } = this;
    if (Array.isArray(plan?.verifications)) {
      const verifications = plan.verifications.map(each =>
        each.id === verification_id ? { ...each, status: answer.status, result: answer.result } : each,
      );
      this.planContent = { ...plan, verifications };
      // A running poll may lack this change, so drop its answer.
      this.tasks.forget();
      this.contentLoading = false;
      // The dropped poll would have set the next timer, so it is set here, or polling would end.
      this.schedule();
    }
    return answer;
  }
}
