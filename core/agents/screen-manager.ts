import { reaction } from 'mobx';
import type { Field } from '../fields/field/field';
import type { Record } from '../records/record/record';
import { known_to_server } from '../records/record-ids';
import type { Screen } from '../screens/screen/screen';
import type { LayoutItem, Layouts, ViewAgents } from '../screens/types';
import { translated } from '../session/language/translated';
import { succeeded } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { object_with } from '../session/requests/reading';
import { refusal } from './conversation';
import { AgentManager, type SessionQuery } from './manager/manager';
import { type RunPrompt, read_prompt } from './manager/prompts';
import type { ConversationEntry } from './types';

const LIST_LIKE = new Set(['list', 'spreadsheet', 'board']);
const is_designed = (screen: Screen): boolean => !!screen.editor && screen.editor.design_mode;

/** Optional methods of screens that show an agent's work, such as a code editor. */
interface TurnListener {
  onAgentTurnEnd?(turn: { cancelled: boolean }): unknown;
  scheduleResetAndLoadFiles?(): unknown;
  previewAfterAgentChange?(): unknown;
}

interface ProposedField {
  type: string;
  ai_new?: boolean;
  ai_modified?: boolean;
  [attribute: string]: unknown;
}
/** The changes to a view's fields and layout that an agent proposes in design mode. */
interface WorkingChanges {
  fields?: { [name: string]: ProposedField };
  view_layout?: { layouts?: Layouts };
}
const has_changes = object_with<{ working_changes: WorkingChanges }>({ working_changes: object_with({}) });

/**
 * The agent of one screen. While the agent works on the screen's record, the user can't edit that record. Afterwards
 * the screen loads what the agent wrote, without discarding the user's edits.
 */
export class ScreenAgentManager extends AgentManager {
  /** The record that was active when the screen opened the conversation, which stays bound to it. */
  readonly record: Record | false;
  /** Set by the screen. Resolves when the session has been opened. */
  session_ready: Promise<void> | undefined;
  /** Set while the agent works: the id of the record that it locks, and what has happened during the turn. */
  private turn: { record: number | null; cancelled?: boolean; wrote?: boolean } | undefined;
  private reloading = false;
  private reload_again = false;
  private stop_watching: (() => void) | undefined;

  constructor(
    private readonly host: Screen & TurnListener,
    readonly config: ViewAgents,
    connection = host.connection,
  ) {
    super(is_designed(host) ? config.edition_mode_agent : config.operation_mode_agent, connection);
    this.screen = host;
    this.record = host.active_record;
    this.client_actions.set('apply_smart_filter', entry => this.apply_smart_filter(entry));
    this.client_actions.set('reload_code_editor', () => this.reload_code_editor());
    this.client_actions.set('reload_screen', () => this.reload_screen());
    this.client_actions.set('reload_view_after_model_apply', () => this.reload_view_after_model_apply());
  }

  override start_session(): Promise<void> {
    this.watch_turns();
    return super.start_session();
  }
  override dispose() {
    super.dispose();
    this.stop_watching?.();
    this.stop_watching = undefined;
    this.leave_turn();
  }

  override get_session_query(): SessionQuery {
    const { host: screen, record } = this;
    if (is_designed(screen)) return { bound_model: 'portal.view', bound_record_id: screen.id as number };
    return { bound_model: screen.model, bound_record_id: record ? record.id : null };
  }

  /** The id of the saved record that a form shows; null for lists and in design mode. */
  private get form_record_id(): number | null {
    const { host: screen, record } = this;
    const is_form = screen.type === 'form' && screen.single_record && !is_designed(screen);
    return is_form && record && known_to_server(record.id) ? record.id : null;
  }

  // Turns. A turn ends when the agent is done or asks the user something. The user's answer begins the next turn.
  private watch_turns() {
    this.stop_watching ??= reaction(
      // A prompt that waits for its run doesn't lock the record yet. But one that is sent during a turn continues it.
      () => this.state === 'working' || (!!this.turn && this.state === 'queued'),
      working => (working ? this.begin_turn() : this.end_turn()),
      { fireImmediately: this.state === 'working' },
    );
  }
  private begin_turn() {
    const record = this.form_record_id;
    this.turn = { record };
    if (record) this.host.set_agent_turn(record, this, true);
  }
  private leave_turn() {
    const { turn } = this;
    this.turn = undefined;
    if (turn?.record) this.host.set_agent_turn(turn.record, this, false);
    return turn;
  }
  private end_turn() {
    const turn = this.leave_turn();
    if (turn?.wrote) in_background(this.reload_written());
    this.host.onAgentTurnEnd?.({ cancelled: !!turn?.cancelled });
  }
  override cancel_current_run(): Promise<void> {
    if (this.turn) this.turn.cancelled = true;
    return super.cancel_current_run();
  }
  override add_entry_object(entry: ConversationEntry) {
    super.add_entry_object(entry);
    if (!entry.writes || !this.generating) return;
    if (this.turn) this.turn.wrote = true;
    if (entry.status === 'completed' && this.form_record_id) in_background(this.reload_written());
  }

  /** Loads what the agent wrote. Any number of writes during a reload cause one more reload after it. */
  private async reload_written(): Promise<void> {
    const id = this.form_record_id;
    if (!id && !LIST_LIKE.has(this.host.type)) return;
    this.reload_again = true;
    if (this.reloading) return;
    this.reloading = true;
    try {
      while (this.reload_again) {
        this.reload_again = false;
        await this.host.reload_after_agent(id as number);
      }
    } catch (error) {
      console.warn('Reloading the record after the agent failed', String(error));
    } finally {
      this.reloading = false;
    }
  }

  // Runs.
  private async save_pending_edits(): Promise<boolean> {
    const { host: screen, form_record_id: id } = this;
    const active = screen.active_record;
    if (!id || !active || active.id !== id || !screen.has_pending_changes()) return true;
    const saved = await screen.save_active_record({ with_childs: true }).catch(() => false);
    if (succeeded(saved)) return true;
    const text = 'Save your changes before asking the agent: the record could not be saved.';
    screen.notifications.addSnack({ message: translated(screen.locale, text), level: 'error' });
    return false;
  }

  override async get_agent_response(input?: RunPrompt | string | null): Promise<unknown> {
    const prompt = read_prompt(input);
    this.watch_turns();
    if (!(await this.save_pending_edits())) return refusal;
    const { host: screen, record } = this;
    const designed = is_designed(screen);
    const answer = await super.get_agent_response({
      ...prompt,
      active_record: designed ? screen.id : record ? record.id : null,
      model: designed ? 'portal.view' : screen.model,
      custom_inputs: {
        active_view: screen.id,
        current_search: screen.search_state,
        ...(screen.type === 'list' && { active_ids: (screen.selected_records ?? []).map(({ id }) => id) }),
        ...prompt.custom_inputs,
      },
    });
    this.update_from_session(answer);
    return answer;
  }

  // Actions that the agent asks the screen to do.
  async apply_smart_filter({ args }: ConversationEntry): Promise<boolean> {
    // On a form, the filter could replace the record that the user works on.
    if (this.host.single_record) return false;
    this.host.apply_smart_filter({ domain: args?.domain || '', id: -1, name: args?.name || 'AI FILTER' });
    return true;
  }
  async reload_code_editor(): Promise<boolean> {
    const editor = this.host;
    if (!editor.scheduleResetAndLoadFiles) return false;
    await editor.scheduleResetAndLoadFiles();
    await editor.previewAfterAgentChange?.();
    return true;
  }
  async reload_screen(): Promise<boolean> {
    await this.host.reload_data();
    return true;
  }
  async reload_view_after_model_apply(): Promise<boolean> {
    await this.host.reinitialize({ bypassFieldsCache: true });
    await this.host.reload_field_childs();
    return true;
  }

  /** Applies the fields and the layout that the agent proposes to the view's editor. */
  update_from_session(answer: unknown) {
    const { editor, view_layout } = this.host;
    if (!has_changes(answer) || !editor) return;
    const changes = answer.working_changes;
    const names = new Map(this.host.fields.map(field => [designed_name(field), field]));
    const added = new Map<string, string>();
    for (const [name, attributes] of Object.entries(changes.fields ?? {})) {
      const field = names.get(name);
      if (attributes.ai_new && !field) {
        const created = editor.add_field(attributes.type, attributes);
        if (created) added.set(String(created.id), name);
      } else if (attributes.ai_modified && field) editor.edit_field(field, attributes);
    }
    const layouts = changes.view_layout?.layouts;
    if (layouts && view_layout) view_layout.set_layouts(this.with_new_ids(layouts, added));
  }
  /**
   * In the agent's layouts, new fields go by their names. The screen knows them by ids below 0, which replace the names
   * here.
   */
  private with_new_ids(layouts: Layouts, added: Map<string, string>): Layouts {
    const ids = new Map<string, string>();
    for (const field of this.host.fields)
      if (Number(field.id) < 0)
        ids.set(added.get(String(field.id)) ?? designed_name(field), String(field.id));
    const place = (items: LayoutItem[]) => {
      if (!Array.isArray(items)) return items;
      const left = new Map(ids);
      return items.map(item => {
        const id = left.get(item.i);
        left.delete(item.i);
        return id ? { ...item, i: id } : item;
      });
    };
    return Object.fromEntries(
      Object.entries(layouts).map(([breakpoint, items]) => [breakpoint, place(items)]),
    );
  }
}

const designed_name = (field: Field): string =>
  String((field.edition_record && field.edition_record.get_value('name')) || field.name);
