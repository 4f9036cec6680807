import { observable, observableRef, reaction, runInAction } from 'mobx';
import { type Clock, real_clock } from '../../agents/clock';
import { FormScreen } from '../../screens/form';
import { isRecord } from '../../session/answers';
import { in_background } from '../../session/background';
import { tellNetworkFailure } from '../../session/network-failure';
import { write } from '../../session/own-session';
import { object_with, optional } from '../../session/reading';
import { message_of, Tasks } from '../tasks';
import { is_open, shown_record } from './shown';

export interface PlanVerification {
  id: number | string;
  status: unknown;
  result?: unknown;
  [name: string]: unknown;
}
/** All that a plan holds. The host draws more of it than is named here. */
export interface PlanContent {
  status?: string;
  verifications?: PlanVerification[];
  [name: string]: unknown;
}
const is_content = object_with<PlanContent>({
  verifications: optional((value): value is PlanVerification[] => Array.isArray(value)),
});

const poll_interval = 10_000;

/** A plan of an agent, read again as long as somebody works on it. */
export class AgentPlanViewerScreen extends FormScreen {
  @observableRef accessor planContent: PlanContent | null = null;
  @observable accessor contentLoading = false;
  @observable accessor contentError: string | null = null;
  @observable accessor currentPlanId: number | string | null = null;
  clock: Clock = real_clock;
  private readonly tasks = new Tasks();
  private timer: unknown = null;
  private stop_following?: () => void;

  override start(): void {
    super.start();
    this.stop_following = reaction(
      () => shown_record(this)?.id ?? null,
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
  /** Nothing more is asked, and what is on its way asks nothing again. */
  private rest() {
    this.stop_timer();
    this.tasks.forget();
    this.contentLoading = false;
  }
  private stop_timer() {
    if (this.timer !== null) this.clock.clearTimer(this.timer);
    this.timer = null;
  }

  async loadPlan(given?: number | string): Promise<void> {
    const id = given ?? this.currentPlanId;
    if (!id) return;
    const is_latest = this.tasks.begin('plan');
    runInAction(() => {
      if (id !== this.currentPlanId) this.planContent = null;
      this.contentLoading = true;
      this.contentError = null;
      this.currentPlanId = id;
    });
    try {
      const answer = await this.connection.dispatch('GET', `/ai/plans/${id}`, {});
      if (!is_latest()) return;
      this.planContent = is_content(answer) ? answer : null;
      this.schedule();
    } catch (error) {
      if (is_latest()) this.contentError = message_of(error) || 'Failed to load plan';
    } finally {
      if (is_latest()) this.contentLoading = false;
    }
  }
  private schedule() {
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

  async markVerification(verification_id: number | string, status: string, note = ''): Promise<unknown> {
    const plan_id = this.currentPlanId;
    if (!plan_id || !verification_id) return undefined;
    const path = `/ai/plans/${plan_id}/verifications/${verification_id}`;
    const answer = await write(this, 'POST', path, { status, note });
    tellNetworkFailure(this.connection, answer);
    if (plan_id !== this.currentPlanId) return answer;
    if (!isRecord(answer) || answer.error) {
      in_background(this.refresh());
      return answer;
    }
    const { planContent: plan } = this;
    if (Array.isArray(plan?.verifications)) {
      const verifications = plan.verifications.map(each =>
        each.id === verification_id ? { ...each, status: answer.status, result: answer.result } : each,
      );
      this.planContent = { ...plan, verifications };
      // A poll that was asked before doesn't know of it.
      this.tasks.forget();
      this.contentLoading = false;
      this.schedule();
    }
    return answer;
  }
}
