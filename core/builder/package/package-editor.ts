/*
 * Extends the code editor with what a package needs: a main file, a snippet for using it
 * elsewhere, and a preview rendered by the server. The kind in the active record decides the main
 * file, the files offered for preview and whether there is a preview. Showing the preview or
 * choosing a format or file starts generatePreview in the background, which leaves its result in
 * observable fields. _resetEditorState puts these fields back to their initial values.
 */
import { action, observable } from 'mobx';
import type { Record } from '../../records/record/record';
import { in_background } from '../../session/requests/background';
import { is_text, object_with, optional } from '../../session/requests/reading';
import { CodeEditorScreen } from '../code/code-editor';
import type { RunOutput } from '../code/running';
import { is_new } from '../files/package';
import { path_of } from '../files/paths';
import { log } from '../tasks';
import { reference_for } from './references';

export const PACKAGE_MAIN_FILES = new Map([
  ['python', '__init__.py'],
  ['css', 'styles.css'],
  ['html', 'blocks.html'],
  ['assets', 'README.md'],
  ['react', '__init__.py'],
]);
export const RESOURCE_PACKAGE_KINDS: readonly string[] = ['css', 'html', 'assets'];
export const PREVIEW_PACKAGE_KINDS: readonly string[] = ['css', 'html'];
/**
 * The keys must match PREVIEW_PACKAGE_KINDS, or a kind would have a preview without candidates.
 * Case is ignored, so 'STYLES.CSS' counts, as do both '.htm' and '.html'.
 */
const previewed_files = new Map([
  ['css', /\.css$/i],
  ['html', /\.html?$/i],
]);

const is_preview = object_with<{ html?: string; pdf?: string }>({
  html: optional(is_text),
  pdf: optional(is_text),
});

/** Edits a package of code, styles, templates or files that reports and other code can use. */
export class PackageEditorScreen extends CodeEditorScreen {
  @observable accessor centerView = 'code';
  @observable accessor previewFormat = 'html';
  @observable accessor previewFile = '';
  @observable accessor previewHtml = '';
  @observable accessor previewPdfUri = '';
  @observable accessor previewLoading = false;
  @observable accessor previewError: string | null = null;
  @observable accessor copiedReference = '';

  /**
   * Gives an empty string without a record or for an empty value, so callers can add their own
   * default with ||.
   */
  private value_of(name: string): string {
    return String((this.active_record && this.active_record.get_value(name)) || '');
  }
  get packageKind(): string {
    return this.value_of('kind') || 'python';
  }
  get importName(): string {
    return this.value_of('import_name');
  }
  get isResourceKind(): boolean {
    return RESOURCE_PACKAGE_KINDS.includes(this.packageKind);
  }
  get hasPreview(): boolean {
    return PREVIEW_PACKAGE_KINDS.includes(this.packageKind);
  }
  get isNewPackage(): boolean {
    return is_new(this.active_record);
  }
  override get _devWorkspaceKind(): 'package' {
    return 'package';
  }
  override get _urlPrefix(): string {
    return '/package';
  }
  override get _mainFilename(): string {
    return PACKAGE_MAIN_FILES.get(this.packageKind) ?? '__init__.py';
  }
  /**
   * For a css package with 'styles.css' and 'a.html' this gives ['styles.css']; for a python
   * package, an empty list.
   */
  get previewCandidates(): string[] {
    const wanted = previewed_files.get(this.packageKind);
    return wanted ? this.files.map(path_of).filter(path => wanted.test(path)) : [];
  }

  @action override _resetEditorState(): void {
    super._resetEditorState();
    this.centerView = 'code';
    this.previewFormat = 'html';
    this.previewFile = '';
    this.previewHtml = '';
    this.previewPdfUri = '';
    this.previewLoading = false;
    this.previewError = null;
    this.copiedReference = '';
  }

  referenceFor(path?: string | null): string {
    return reference_for(this.importName, this.packageKind, path);
  }
  /**
   * Leaving out the path means the active tab, while an explicit null means the package itself,
   * because a default applies only to undefined. Without a clipboard the snippet is still
   * returned.
   */
  async copyReference(path: string | null = this.activeTab): Promise<string> {
    const snippet = this.referenceFor(path);
    await globalThis.navigator?.clipboard
      ?.writeText?.(snippet)
      .catch(log('PackageEditorScreen.copyReference'));
    this.copiedReference = snippet;
    return snippet;
  }
  savePackage(): Promise<Record[] | false> {
    return this.saveRecord();
  }
  async runPackageTests(): Promise<RunOutput | null> {
    await this.runTests();
    await this.reload_record('PackageEditorScreen.runPackageTests');
    return this.output;
  }

  setCenterView(name: string): void {
    this.centerView = name;
    if (name === 'preview') in_background(this.generatePreview());
  }
  setPreviewFormat(format: string): void {
    this.previewFormat = format;
    in_background(this.generatePreview());
  }
  setPreviewFile(path?: string | null): void {
    this.previewFile = path || '';
    in_background(this.generatePreview());
  }
  /**
   * Does nothing while another view is shown, since setCenterView renders afresh when the user
   * turns to the preview.
   */
  previewAfterAgentChange(): void {
    if (this.centerView === 'preview') in_background(this.generatePreview());
  }
  async generatePreview(): Promise<void> {
    if (!this.hasPreview || this.isNewPackage) return;
    // Both are read before the request, so that an answer lands in the field of the format it was
    // asked for, even if the user picks another format meanwhile.
    const { previewFormat: format, previewFile: file } = this;
    await this.task('preview', 'previewLoading', 'previewError', async ({ make, show }) => {
      // Spreading an empty string adds nothing: without a chosen file the request holds just {
      // format: 'html' }, with no file key.
      const keys = { format, ...(file && { file }) };
      const answer = await make('/preview', keys, is_preview, 'Render failed');
      show(() => {
        if (format === 'pdf') this.previewPdfUri = answer.pdf || '';
        else this.previewHtml = answer.html || '';
      });
    });
  }
}
