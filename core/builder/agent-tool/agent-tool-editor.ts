import { reaction } from 'mobx';
import type { Record } from '../../records/record/record';
import { CodeEditorScreen } from '../code/code-editor';
import { is_new, type LinkId, link_id } from '../files/package';

/** Edits a tool for agents: its record, which is always marked as custom, and the code that it links to. */
export class AgentToolEditorScreen extends CodeEditorScreen {
  _disposeEnsureRecord?: () => void;

  override start(): void {
    super.start();
    this._disposeEnsureRecord = reaction(
      () => this.initialized && (this.active_record || null),
      record => record !== false && queueMicrotask(() => this._ensureCustomTool()),
      { fireImmediately: true },
    );
  }

  override get _urlPrefix(): string {
    return '/transformer';
  }
  override get _mainFilename(): string {
    return 'main.py';
  }
  get isNewTool(): boolean {
    return is_new(this.active_record);
  }
  override _resolvePackageRecordId(): LinkId {
    const record = this.active_record;
    return record && !this.isNewTool ? link_id(record.get_value('tool_code')) : null;
  }

  _ensureCustomTool(): void {
    if (!this.active_record) this._startBlankTool();
    else if (this.isNewTool) this._markCustomTool(this.active_record);
  }
  _startBlankTool(): void {
    this.new_record({ custom_tool: true });
    this._markCustomTool(this.active_record);
  }
  _markCustomTool(record: Record | false): void {
    if (!record || (record._changed.custom_tool && record.get_value('custom_tool') === true)) return;
    record.set_value('custom_tool', true);
  }
  /**
   * True for a new tool whose only change is the "custom" mark. The editor sets that mark itself, so there is nothing
   * to lose.
   */
  private get is_blank(): boolean {
    const record = this.active_record;
    return record && this.isNewTool ? Object.keys(record._changed).join() === 'custom_tool' : false;
  }
  override has_pending_changes(): boolean {
    return !this.is_blank && super.has_pending_changes();
  }
  override get is_dirty(): boolean {
    return !this.is_blank && super.is_dirty;
  }
  saveTool(): Promise<Record[] | false> {
    return this.saveRecord();
  }
}
