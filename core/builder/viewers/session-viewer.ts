/*
 * Shows the content of the agent session whose uuid the viewed record holds, and opens the plan
 * that the content refers to. A reaction set up in `start` passes each new uuid to `loadContent`,
 * which fills `sessionContent`, and `planRef` and `openPlan` work from that. The fetch functions
 * read other sessions without touching what is shown.
 */
import { action, observable, observableRef, reaction, runInAction } from 'mobx';
import type { AgentSessionRecord, ConversationEntry } from '../../agents/types';
import { openPlanModal } from '../../agents/view-links';
import type { Record } from '../../records/record/record';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { object_with, optional } from '../../session/requests/reading';
import { read } from '../expect-answer';
import { ViewerScreen, viewed_record } from './shown';

/** An agent's session. The server sends more members than those named here. The host gets them all. */
export interface SessionContent {
  parsed?: ConversationEntry[];
  session?: AgentSessionRecord;
  [name: string]: unknown;
}
const is_content = object_with<SessionContent>({
  parsed: optional((value): value is ConversationEntry[] => Array.isArray(value)),
});

const path_of = (uuid: string) => `/ai/sessions/${uuid}/content`;
/**
 * A missing record and an empty uuid both give null, so callers need a single test.
 */
const uuid_of = (record: Record | null) => String(record?.get_value('uuid') || '') || null;

/** Shows an agent's session. */
export class AgentSessionViewerScreen extends ViewerScreen {
  @observableRef accessor sessionContent: SessionContent | null = null;
  @observable accessor presentationMode = 'parsed';
  @observable accessor currentUuid: string | null = null;
  private stop_following?: () => void;

  override start(): void {
    super.start();
    this.stop_following = reaction(
      () => uuid_of(viewed_record(this)),
      uuid => uuid && in_background(this.loadContent(uuid)),
      { fireImmediately: true },
    );
  }
  destroy(): void {
    this.stop_following?.();
    this.tasks.forget();
  }

  /**
   * Read from the loaded content, so it is null until that arrives. A session with plan 1 and no
   * view key gives `{ plan_id: 1, plan_view_key: 'agent_plan' }`.
   */
  get planRef(): { plan_id: number | string; plan_view_key: string } | null {
    const session = this.sessionContent?.session;
    if (!session?.plan_id) return null;
    return { plan_id: session.plan_id, plan_view_key: session.plan_view_key || 'agent_plan' };
  }

  async loadContent(given?: string): Promise<void> {
    const uuid = given ?? this.currentUuid;
    if (!uuid) return;
    runInAction(() => {
      // Don't show the former session's content while this one loads.
      if (uuid !== this.currentUuid) this.sessionContent = null;
      this.currentUuid = uuid;
    });
    await this.load_content(path_of(uuid), is_content, 'Failed to load session content', content => {
      this.sessionContent = content;
    });
  }
  async refresh(): Promise<void> {
    // The uuid loaded last wins over the record's, so a session opened through `loadContent` is
    // the one loaded again.
    await this.loadContent(this.currentUuid ?? uuid_of(this.active_record || null) ?? undefined);
  }
  @action setMode(mode: string): void {
    this.presentationMode = mode;
  }

  /**
   * An arrow function in a field keeps its `this` when it is called detached from the screen.
   */
  readonly openPlan = async (): Promise<unknown> => {
    const plan = this.planRef;
    if (!plan) return null;
    return openPlanModal({
      screen: this,
      connection: this.connection,
      plan_id: plan.plan_id,
      view_key: plan.plan_view_key,
      onError: message => this.notifications.addSnack({ message }),
    });
  };
  /** Loads any session, such as one that this session has started. */
  readonly fetchContent = async (uuid: string): Promise<SessionContent | null> => {
    // Bypasses `load_content`, so the loading flag, the error text and the shown session stay as
    // they are.
    const content = await read(this, path_of(uuid), {}, is_content);
    return content instanceof Failure ? null : content;
  };
  /**
   * A failed read and an answer without `parsed` both give an empty conversation, so a caller
   * can't tell them apart.
   */
  readonly fetchSession = async (uuid: string): Promise<{ conversation: ConversationEntry[] }> => ({
    conversation: (await this.fetchContent(uuid))?.parsed ?? [],
  });
}
