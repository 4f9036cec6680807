/*
 * Extends the code editor with previews, publishing, attached sections and translations for a
 * report. The section lists and translations live in two helper objects tied to the shown working
 * copy; the screen forwards to them and puts new ones in place on a reset. Each preview hands its
 * work to the inherited task with the names of its loading and error fields, and changes the
 * screen only inside show. Publishing saves unsaved changes first. An agent's turn goes through
 * previewAfterAgentChange and then onAgentTurnEnd, which share xlsxExportPending.
 */
import { action, observable, observableRef, runInAction } from 'mobx';
import { downloadFile } from '../../expr/common/files';
import type { Record } from '../../records/record/record';
import { is_object, refusal_of } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { is_lost } from '../../session/requests/failures';
import { is_text, object_with, optional } from '../../session/requests/reading';
import { CodeEditorScreen } from '../code/code-editor';
import { expect_answer } from '../expect-answer';
import { is_accepted, is_new } from '../files/package';
import type { GivenFile } from '../files/paths';
import { message_of } from '../tasks';
import { ReportSections, type SectionList, type Sections } from './sections';
import { ReportTranslations } from './translations';

/** Reads the record ids in a typed text, such as "[1, 2]" or "7 x 12abc". */
export function parse_ids(text: string): number[] {
  // Brackets become spaces, then whitespace and commas split the text. parseInt reads leading
  // digits and drops the rest, so "7 x 12abc" gives 7, NaN and 12, of which the numbers stay.
  // Empty pieces are NaN too.
  const pieces = text.replace(/[[\]]/g, ' ').split(/[\s,]+/);
  return pieces.map(piece => Number.parseInt(piece, 10)).filter(id => !Number.isNaN(id));
}

const is_pdf = object_with<{ pdf?: string }>({ pdf: optional(is_text) });
const is_workbook = object_with<{ xlsx?: string; filename?: string }>({
  xlsx: optional(is_text),
  filename: optional(is_text),
});

export class ReportEditorScreen extends CodeEditorScreen {
  @observable accessor centerView = 'code';
  @observable accessor previewFormat = 'html';
  @observable accessor previewLocale = '';
  @observable accessor previewIds = '';
  /**
   * Set once the ids are typed by hand, even if emptied, so that coming back to the preview does
   * not replace them with the record's test_ids. A reset clears it.
   */
  _previewIdsTouched = false;
  @observable accessor previewHtml = '';
  @observable accessor previewLoading = false;
  @observable accessor previewError: string | null = null;
  @observable accessor pdfPreviewUri = '';
  @observable accessor pdfPreviewLoading = false;
  @observable accessor pdfPreviewError: string | null = null;
  @observable accessor xlsxPreviewLoading = false;
  @observable accessor xlsxPreviewError: string | null = null;
  /** True while a spreadsheet waits for the end of the agent's turn. It is downloaded once, at that time. */
  @observable accessor xlsxExportPending = false;
  @observable accessor publishing = false;
  /** The sections and translations of the package that is shown. */
  @observableRef private accessor section_lists = new ReportSections(this.shown.copy);
  @observableRef private accessor texts = new ReportTranslations(this.shown.copy);

  override get _urlPrefix(): string {
    return '/report-package';
  }
  override get _mainFilename(): string {
    return 'report.html';
  }
  override get protectedFiles(): string[] {
    return ['report.html', 'styles.css', 'context.py'];
  }
  get isNewReport(): boolean {
    return is_new(this.active_record);
  }
  get outputType(): string {
    return String((this.active_record && this.active_record.get_value('output_type')) || 'html');
  }
  get isXlsx(): boolean {
    return this.outputType === 'xlsx';
  }

  @action override _resetEditorState(): void {
    super._resetEditorState();
    // New objects drop the lists and typed texts of the report shown before. An answer still on
    // its way then lands in the old object, which the screen no longer reads.
    this.section_lists = new ReportSections(this.shown.copy);
    this.texts = new ReportTranslations(this.shown.copy);
    this.centerView = 'code';
    this.previewFormat = 'html';
    this.previewLocale = '';
    this.previewIds = '';
    this._previewIdsTouched = false;
    this.previewHtml = '';
    this.previewLoading = false;
    this.previewError = null;
    this.pdfPreviewUri = '';
    this.pdfPreviewLoading = false;
    this.pdfPreviewError = null;
    this.xlsxPreviewLoading = false;
    this.xlsxPreviewError = null;
    this.xlsxExportPending = false;
  }

  override get has_drafts(): boolean {
    return this.texts.is_dirty || this.section_lists.is_unsaved || super.has_drafts;
  }
  /** Also saves sections and translations, because previews and published reports contain them. */
  override async save_first(): Promise<string | undefined> {
    // Held from here on, as a reset during a save puts other objects in their place. A returned
    // text says what could not be saved.
    const { texts, section_lists: lists } = this;
    if (texts.is_dirty && !(await texts.save())) return `Could not save the translations: ${texts.error}`;
    if (lists.is_unsaved && !lists.saving) await lists.save();
    // save() does not throw; a failed one leaves is_unsaved true and an error. If only the reload
    // after a good save fails, is_unsaved is false and the work goes on.
    if (lists.is_unsaved && lists.error) return `Could not save the sections: ${lists.error}`;
    return super.save_first();
  }
  override async discard_changes(): Promise<void> {
    this.texts.discard();
    // Unlike the translations, the lists keep no separate server state to fall back on, so a new
    // object is loaded.
    this.section_lists = new ReportSections(this.shown.copy);
    await Promise.all([super.discard_changes(), this.loadSections()]);
  }

  // Previews

  async setCenterView(name: string): Promise<void> {
    this.centerView = name;
    if (name === 'sections') await this.loadSections();
    if (name === 'translations') await this.loadTranslations();
    if (name !== 'preview') return;
    // The locales and the model name load in the background, so the preview does not wait for
    // them.
    if (!this.translations.locales.length) in_background(this.loadTranslations());
    if (!this._previewIdsTouched) {
      this.previewIds = String((this.active_record && this.active_record.get_value('test_ids')) || '');
    }
    if (!this.previewModelName) in_background(this.loadPreviewModel());
    // Only a pdf is rendered on entering; html waits for a call of generatePreview.
    if (this.previewFormat === 'pdf') await this.generatePdfPreview();
  }
  async setPreviewFormat(format: string): Promise<void> {
    this.previewFormat = format;
    if (this.centerView === 'preview') await this.refreshPreview();
  }
  async setPreviewLocale(locale: string): Promise<void> {
    this.previewLocale = locale;
    if (this.centerView === 'preview') await this.refreshPreview();
  }
  @action setPreviewIds(text: string): void {
    this.previewIds = text;
    this._previewIdsTouched = true;
  }
  refreshPreview(): Promise<void> {
    return this.previewFormat === 'pdf' ? this.generatePdfPreview() : this.generatePreview();
  }
  private get preview_keys(): { ids?: number[] } {
    // Without a readable id the key is left out, so no empty list is sent.
    const ids = parse_ids(this.previewIds);
    return ids.length ? { ids } : {};
  }
  private get locale_key(): { locale?: string } {
    return this.previewLocale ? { locale: this.previewLocale } : {};
  }

  async generatePreview(): Promise<void> {
    // A workbook is downloaded instead of shown, and this check comes before the one for the
    // format.
    if (this.isXlsx) return this.generateXlsxPreview();
    if (this.previewFormat === 'pdf') return this.generatePdfPreview();
    // Taken before the task starts, so ids or a language changed later belong to the next request.
    const keys = { ...this.preview_keys, ...this.locale_key };
    await this.task('html', 'previewLoading', 'previewError', async ({ make, show }) => {
      const answer = await make('/run', keys, is_object, 'Request failed');
      const { success, traceback, result } = answer;
      // A refusal text comes first, then the traceback. Throwing here skips show, so the last good
      // html stays visible.
      if (success !== true) throw new Error(refusal_of(answer) || String(traceback || 'Render failed'));
      show(() => {
        this.previewHtml = String(result || '');
      });
    });
  }
  async generatePdfPreview(): Promise<void> {
    const keys = { ...this.preview_keys, ...this.locale_key };
    await this.task('pdf', 'pdfPreviewLoading', 'pdfPreviewError', async ({ make, show }) => {
      const { pdf } = await make('/preview_pdf', keys, is_pdf, 'Render failed');
      show(() => {
        this.pdfPreviewUri = pdf || '';
      });
    });
  }
  async generateXlsxPreview(): Promise<void> {
    const keys = this.preview_keys;
    await this.task('xlsx', 'xlsxPreviewLoading', 'xlsxPreviewError', async ({ make, show }) => {
      const { xlsx, filename } = await make('/preview_xlsx', keys, is_workbook, 'Render failed');
      if (xlsx) show(() => downloadFile(xlsx, filename || 'report.xlsx'));
    });
  }
  get previewModelName(): string {
    return this.modelContextName ?? '';
  }
  loadPreviewModel(): Promise<void> {
    return this.loadModelContext();
  }

  async publishToTryton(): Promise<void> {
    if (this.isNewReport || this.publishing) return;
    // Set before the first await, so a second call during the save or the request returns at once.
    this.publishing = true;
    // Read before saving, so the request goes to the report the call began with, even if another
    // is shown by then.
    const { pkg } = this.shown.copy;
    const failed = 'Publish to Tryton failed.';
    try {
      // Save first, so that the published report is the one on the screen.
      if (this.is_dirty && !(await this.saveRecord())) return this.notify(failed, 'error');
      const answer = await pkg.write('POST', '/publish_to_tryton', {}, { if_lost: 'uncertain' });
      // Without an answer it is open whether the report was published, so neither success nor
      // failure is announced here.
      if (is_lost(answer)) return;
      expect_answer(answer, is_accepted, failed);
      this.notify('Published to the Tryton print menu.', 'success');
    } catch (error) {
      this.notify(message_of(error) || failed, 'error');
    } finally {
      this.publishing = false;
    }
  }
  saveReport(): Promise<Record[] | false> {
    return this.saveRecord();
  }

  // An agent that works on the report

  async previewAfterAgentChange(): Promise<void> {
    // Not awaited yet: the part before its first await has already set the view and the ids that
    // generatePreview reads. In pdf format setCenterView renders by itself, so only html is
    // rendered below.
    const shown = this.setCenterView('preview');
    if (this.isXlsx) this.xlsxExportPending = true;
    else if (this.previewFormat !== 'pdf') await this.generatePreview();
    await shown;
  }
  async onAgentTurnEnd({ cancelled }: { cancelled?: boolean } = {}): Promise<void> {
    if (!this.xlsxExportPending) return;
    // Cleared before the download and also for a cancelled turn, so a second turn end downloads
    // nothing. The type is checked again because the turn may have changed it.
    this.xlsxExportPending = false;
    if (!cancelled && this.isXlsx) await this.generateXlsxPreview();
  }

  // Sections

  get sections(): Sections {
    return this.section_lists.lists;
  }
  get sectionsLoading(): boolean {
    return this.section_lists.loading;
  }
  get sectionsSaving(): boolean {
    return this.section_lists.saving;
  }
  get sectionsError(): string | null {
    return this.section_lists.error;
  }
  loadSections(): Promise<void> {
    return this.section_lists.load();
  }
  saveSections(): Promise<void> {
    return this.section_lists.save();
  }
  addSection(list: SectionList, file: GivenFile): Promise<void> {
    return this.addSectionFiles(list, [file]);
  }
  addSectionFiles(list: SectionList, files: ArrayLike<GivenFile>): Promise<void> {
    // Takes a browser's FileList as well as an array; null becomes an empty list, which adds
    // nothing.
    return this.section_lists.add(list, Array.from(files ?? []));
  }
  removeSection(list: SectionList, position: number): Promise<void> {
    return this.section_lists.remove(list, position);
  }
  reorderSection(from: SectionList, position: number, to: SectionList, slot?: number): Promise<void> {
    return this.section_lists.move(from, position, to, slot);
  }

  // Translations

  get translations() {
    return this.texts.stored;
  }
  get translationDraft() {
    return this.texts.draft;
  }
  get translationsDirty(): boolean {
    return this.texts.is_dirty;
  }
  get translationsLoading(): boolean {
    return this.texts.loading;
  }
  get translationsSaving(): boolean {
    return this.texts.saving;
  }
  get translationsError(): string | null {
    return this.texts.error;
  }
  loadTranslations(): Promise<void> {
    return this.texts.load();
  }
  setTranslation(locale: string, source: string, text: string): void {
    this.texts.set(locale, source, text);
  }
  async saveTranslations(): Promise<void> {
    await this.texts.save();
  }
  addLanguage(code: string): Promise<void> {
    return this.texts.add_language(code);
  }
  async extractStrings(): Promise<void> {
    // The texts are read from the server, so what is typed has to be saved there first.
    const unsaved = await this.save_first();
    if (unsaved) {
      runInAction(() => {
        this.texts.error = unsaved;
      });
      // Stops before the load, which would clear the error just set.
      return;
    }
    await this.loadTranslations();
  }
}
