/*
 * Keeps one team as an immutable draft and derives what the view shows from it with computed
 * getters. Edits go through `edit`, which replaces the draft with the result of a function from
 * `config`. The reaction set up in `start` notices the new draft and schedules a preview, whose
 * problems decide through `errors` whether `canSave` allows saving. Loading, saving and preview
 * requests are handed to `saving` together with the screen, so that module works on the fields
 * declared here.
 */
import { action, computed, observable, observableRef, reaction } from 'mobx';
import { in_background } from '../../session/requests/background';
import { Creation } from '../creation';
import { DraftEditorScreen } from '../draft-editor';
import { explain, type TeamPreviewRow } from './explanation';
import * as saving from './saving';
import type { Level, TeamAgent, TeamConfig, TeamLine, TeamModel, Tier } from './team-config';
import * as config from './team-config';

export interface TeamPreview {
  rows?: TeamPreviewRow[];
  problems?: { level: string; [name: string]: unknown }[];
  ranges?: { [tier: string]: unknown };
}
interface ModelRow {
  id: number;
  model: TeamModel;
  tiers: Tier[];
  cells: { [level in Level]: string };
  isDefault: boolean;
  lines: number;
  inUse: boolean;
}

const preview_delay = 300;

/** Edits a team of agents, beside the server's preview of the settings that each agent gets. */
export class TeamEditorScreen extends DraftEditorScreen<saving.TeamEditorPayload> {
  /**
   * Tracked by reference: assigning a new draft is noticed, changing one in place is not. The same
   * holds for the other `observableRef` fields.
   */
  @observableRef accessor draft: TeamConfig | null = null;
  @observableRef accessor models: readonly TeamModel[] = [];
  @observableRef accessor agents: readonly TeamAgent[] = [];
  /** The team that new sessions start with. */
  @observableRef accessor tenant: saving.TenantDefault | null = null;
  @observable accessor working = false;
  @observableRef accessor preview: TeamPreview | null = null;
  @observable accessor previewLoading = false;
  /** Null for the team's default level. */
  @observable accessor previewLevel: Level | null = null;
  @observable accessor previewTier = '';
  @observable accessor previewAgent: number | null = null;
  @observable accessor previewCustom = false;
  @observable accessor showCustom = false;
  @observableRef accessor graph: { root: number; skipped: readonly number[] } | null = null;
  readonly creation = new Creation(this);
  /**
   * Undefined unless a preview is waiting to be sent; `schedule_preview` relies on this.
   */
  private preview_timer?: ReturnType<typeof setTimeout>;
  private stop_previewing?: () => void;

  /**
   * The reaction doesn't run at once but at the first change of the draft, level or tier.
   * `previewAgent` and `previewCustom` are left out because they choose among rows that are
   * already there.
   */
  override start(): void {
    super.start();
    this.stop_previewing = reaction(
      () => [this.draft, this.previewLevel, this.previewTier],
      () => this.schedule_preview(),
    );
  }
  open(subject: number | 'new'): Promise<void> {
    return subject === 'new' ? this.loadBlank() : this.loadTeam(subject);
  }
  /**
   * Stopping the reaction prevents new timers, and clearing the timer drops a preview that is
   * still waiting. Without both, a closed screen could still send a request.
   */
  override destroy(): void {
    super.destroy();
    this.stop_previewing?.();
    clearTimeout(this.preview_timer);
  }
  /**
   * The first change starts the timer and later ones join it without extending it: changes at 0,
   * 100 and 250 ms lead to one request at 300 ms, with the state of that moment. The field is
   * reset before the request starts, so a change during the request schedules another one.
   */
  private schedule_preview() {
    this.preview_timer ??= setTimeout(() => {
      this.preview_timer = undefined;
      in_background(this.runPreview());
    }, preview_delay);
  }

  /**
   * Null both without a draft and for a team that isn't stored yet; `isNewTeam` tells these apart.
   */
  get teamId(): number | null {
    return this.draft?.id ?? null;
  }
  @computed get busy(): boolean {
    return this.loading || this.saving || this.working;
  }
  /**
   * A missing draft counts as locked, which is why `edit` may assume that there is one.
   */
  @computed get locked(): boolean {
    return !this.draft || this.draft.readonly || this.busy;
  }
  @computed get isNewTeam(): boolean {
    return !!this.draft && !this.draft.id;
  }
  @computed get modelById(): Map<number, TeamModel> {
    return new Map(this.models.map(model => [model.id, model]));
  }
  @computed get agentById(): Map<number, TeamAgent> {
    return new Map(this.agents.map(agent => [agent.id, agent]));
  }
  @computed get modelRows(): ModelRow[] {
    const { draft } = this;
    return draft ? config.modelsUsed(draft).map(id => this.model_row(draft, id)) : [];
  }
  private model_row(draft: TeamConfig, id: number): ModelRow {
    const tiers = config.tiersOf(draft, id);
    const isDefault = Number(draft.default_model) === id;
    const lines = draft.lines.filter(({ model }) => Number(model) === id).length;
    // The destructuring depends on the order of `config.levels`.
    const [low, medium, high] = config.levels.map(level => config.mapCell(draft, id, level));
    return {
      id,
      model: this.modelById.get(id) ?? { id, name: `Model ${id}`, code: '', active: false },
      tiers,
      cells: { low, medium, high },
      isDefault,
      lines,
      inUse: isDefault || lines > 0 || tiers.length > 0,
    };
  }
  @computed get groups(): config.AgentGroups {
    if (!this.draft) return { withLine: [], waiting: [], framework: [], custom: [] };
    return config.agentGroups(this.draft, this.agents);
  }
  /**
   * Empty until a preview exists, so `canSave` isn't held back by a preview that hasn't arrived.
   */
  @computed get problems() {
    return this.preview?.problems ?? [];
  }
  @computed get errors() {
    return this.problems.filter(({ level }) => level === 'error');
  }
  /**
   * A new team can be saved without edits, an existing one needs a change.
   */
  @computed get canSave(): boolean {
    return !this.locked && (this.dirty || this.isNewTeam) && !this.errors.length;
  }
  @computed get level(): Level {
    return this.previewLevel ?? this.draft?.default_level ?? 'medium';
  }
  /**
   * Leaves out rows whose agent isn't in `agents`, and custom agents without a line unless
   * `previewCustom` is set. The set compares agents by reference, which works because `groups` and
   * `agentById` both take their objects from `agents`.
   */
  @computed get previewRows(): (TeamPreviewRow & { agentRecord: TeamAgent })[] {
    if (!this.draft) return [];
    const with_line = new Set(this.groups.withLine.map(({ agent }) => agent));
    return (this.preview?.rows ?? []).flatMap(row => {
      const agentRecord = this.agentById.get(row.agent);
      if (!agentRecord) return [];
      const is_shown = agentRecord.base || with_line.has(agentRecord) || this.previewCustom;
      return is_shown ? [{ ...row, agentRecord }] : [];
    });
  }
  /**
   * If the chosen agent's row is hidden, the first row stands in. The choice itself is kept and
   * applies again once the row is back.
   */
  @computed get selectedPreview() {
    const rows = this.previewRows;
    return rows.find(({ agent }) => agent === this.previewAgent) ?? rows[0] ?? null;
  }
  /**
   * Includes the root itself if it has no line.
   */
  @computed get graphCandidates(): TeamAgent[] {
    const { graph, draft } = this;
    if (!graph || !draft) return [];
    return config.graphAgents(this.agents, graph.root).filter(agent => !config.lineFor(draft, agent));
  }
  /**
   * The check of `teamId` keeps a new team, whose id is null, from matching a default that is null
   * as well.
   */
  @computed get isTenantDefault(): boolean {
    return !!this.teamId && this.tenant?.configured === this.teamId;
  }

  // Loading and saving
  loadTeam(id?: number): Promise<void> {
    return saving.load_team(this, id);
  }
  loadBlank(): Promise<void> {
    return saving.load_blank(this);
  }
  /**
   * Opens the subject again instead of restoring a copy, so it also helps after a failed load that
   * left no draft.
   */
  async discard(): Promise<void> {
    if (this.subject) await this.open(this.subject);
  }
  @action _apply(payload: saving.TeamEditorPayload): void {
    saving.apply(this, payload);
  }
  readonly is_payload = saving.is_payload;
  path_of(id: number): string {
    return `/ai/teams/${id}/editor`;
  }
  /**
   * Also drops what belongs to the former draft: its creation, the open graph and the preview.
   */
  clear_draft(): void {
    this.creation.forget();
    this.draft = null;
    this.graph = null;
    saving.forget_preview(this);
  }
  take_over_saved(now: saving.TeamEditorPayload): void {
    saving.take_over_saved(this, now);
  }
  save(): Promise<boolean> {
    return saving.save(this);
  }
  duplicate(): Promise<number | null> {
    return saving.duplicate(this);
  }
  setTenantDefault(clear = false): Promise<void> {
    return saving.set_tenant_default(this, clear);
  }

  // Edits
  @action edit(change: (draft: TeamConfig) => TeamConfig): void {
    if (this.locked) return;
    this.draft = change(this.draft!);
    this.changes++;
  }
  setField(name: string, value: unknown): void {
    this.edit(draft => config.setField(draft, name, value));
  }
  /**
   * Select boxes give text, so `'3'` is stored as 3, and an empty choice as null.
   */
  setTier(tier: Tier, model: config.ModelId): void {
    this.edit(draft => config.setTier(draft, tier, model ? Number(model) : null));
  }
  setMapCell(model: config.ModelId, level: Level, effort: string): void {
    this.edit(draft => config.setMapCell(draft, model, level, effort));
  }
  dropMapRow(model: config.ModelId): void {
    this.edit(draft => config.dropMapRow(draft, model));
  }
  /**
   * The map has numeric keys, so an id given as text must be converted first. An unknown id is
   * ignored.
   */
  addLine(agent_id: number | string): void {
    const agent = this.agentById.get(Number(agent_id));
    if (agent) this.edit(draft => config.addLines(draft, [agent]));
  }
  removeLine(key: string): void {
    this.edit(draft => config.removeLine(draft, key));
  }
  setLine(key: string, name: string, value: unknown): void {
    this.edit(draft => config.setLine(draft, key, name, value));
  }
  setLineEffort(key: string, level: Level, effort: string): void {
    this.edit(draft => config.setLineEffort(draft, key, level, effort));
  }

  // The preview
  runPreview(): Promise<void> {
    return saving.run_preview(this);
  }
  /**
   * Changes the one setting named by `kind`. An unknown level becomes null, which means the team's
   * default level, and an empty agent returns the choice to the first row. None of this touches
   * the draft, so it also works while the team is locked.
   */
  @action setPreview(kind: string, value: string | number | boolean | null): void {
    if (kind === 'level') this.previewLevel = config.levels.find(level => level === value) ?? null;
    if (kind === 'tier') this.previewTier = String(value || '');
    if (kind === 'agent') this.previewAgent = value ? Number(value) : null;
    if (kind === 'custom') this.previewCustom = !!value;
  }
  @action toggleCustom(): void {
    this.showCustom = !this.showCustom;
  }
  /**
   * The inner call goes to the imported function, not to this method.
   */
  explain(row?: TeamPreviewRow | null): string[] {
    return row && this.draft ? explain(row, this.draft, this.level, this.previewTier) : [];
  }
  /**
   * Undefined while there are no ranges at all, null if there are some but none for this tier.
   */
  tierRange(tier: string): unknown {
    const ranges = this.preview?.ranges;
    return ranges && (ranges[tier] ?? null);
  }
  modelName(id: number | string): string | null {
    return this.modelById.get(Number(id))?.name ?? null;
  }
  inheritedLineEffort(line: TeamLine, level: Level): string {
    return this.draft ? config.inheritedLineEffort(this.draft, line, level) : level;
  }

  // Adding lines for all agents that one agent can delegate work to
  @action openGraph(): void {
    const leaders = this.agents.filter(({ members }) => members?.length);
    const root = leaders.find(({ key }) => key === 'app_building_orchestrator') ?? leaders[0];
    if (root) this.graph = { root: root.id, skipped: [] };
  }
  @action closeGraph(): void {
    this.graph = null;
  }
  /**
   * Empties the skipped list, since the candidates depend on the root.
   */
  @action setGraphRoot(id: number | string): void {
    this.graph = { root: Number(id), skipped: [] };
  }
  /**
   * The graph stores the skipped agents, not the picked ones, so candidates count as picked until
   * toggled. If filtering shortens the list, the id was skipped and is picked again: with `[12]`,
   * toggling 12 gives `[]`, while toggling 13 gives `[12, 13]`.
   */
  @action toggleGraphPick(id: number): void {
    const { graph } = this;
    if (!graph) return;
    const others = graph.skipped.filter(skipped => skipped !== id);
    const is_skipped = others.length < graph.skipped.length;
    this.graph = { ...graph, skipped: is_skipped ? others : [...others, id] };
  }
  /**
   * The agents must be collected before the graph is closed, because `graphCandidates` is empty
   * without one. The candidates have no line yet and are listed once each, so their number equals
   * the number of lines added.
   */
  @action addGraphLines(): void {
    const { graph, locked } = this;
    const agents = this.graphCandidates.filter(({ id }) => !graph?.skipped.includes(id));
    this.closeGraph();
    if (locked || !agents.length) return;
    this.edit(draft => config.addLines(draft, agents));
    const lines = agents.length === 1 ? '1 line' : `${agents.length} lines`;
    this._snack(`Added ${lines}: they run on the team defaults until you change them.`, 'success');
  }
}
