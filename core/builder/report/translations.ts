/*
 * Holds two layers of texts: what the server has stored, and what was typed since. draft lays the
 * typed texts over the stored ones, and save sends that merged draft language by language;
 * note_saved then moves what was sent into the stored layer. A load replaces only the stored
 * layer, so typed texts survive it. set has no effect before the first good load.
 */
import { action, computed, observable, observableRef, runInAction } from 'mobx';
import { frozen } from '../../expr/common/data';
import { latest_only } from '../../session/requests/latest';
import { description, is_text, list_of, object_with, optional } from '../../session/requests/reading';
import { expect_answer } from '../expect-answer';
import { is_accepted } from '../files/package';
import type { WorkingCopy } from '../files/working-copy';
import { message_of } from '../tasks';

interface Catalogue {
  readonly [source: string]: string;
}
export interface Translations {
  sources: readonly unknown[];
  locales: readonly string[];
  catalogs: { readonly [locale: string]: Catalogue };
  available_langs: readonly unknown[];
}

/**
 * Marks "not loaded yet" by identity: load puts a new object in place, so even an empty answer
 * allows edits.
 */
const nothing: Translations = frozen({ sources: [], locales: [], catalogs: {}, available_langs: [] });
const is_translations = description(
  object_with<Partial<Translations>>({ locales: optional(list_of(is_text)) }),
);

/** A report's texts in other languages. Typed translations stay until the server has saved them. */
export class ReportTranslations {
  @observableRef accessor stored: Translations = nothing;
  @observableRef private accessor typed: { readonly [locale: string]: Catalogue } = {};
  @observable accessor loading = false;
  @observable accessor saving = false;
  @observable accessor error: string | null = null;
  private readonly loads = latest_only();

  constructor(private readonly copy: WorkingCopy) {}

  @computed get draft(): { readonly [locale: string]: Catalogue } {
    const codes = new Set([...this.stored.locales, ...Object.keys(this.typed)]);
    // Stored 'Querida' and typed 'Estimada' for one source give 'Estimada'.
    const both = (code: string) => ({ ...this.stored.catalogs[code], ...this.typed[code] });
    return Object.fromEntries([...codes].map(code => [code, both(code)]));
  }
  @computed get is_dirty(): boolean {
    // A language whose typed texts are all saved remains as an empty object and does not count.
    return Object.values(this.typed).some(texts => Object.keys(texts).length > 0);
  }
  /** A save replaces all texts of a language, so edits are ignored until the stored ones are loaded. */
  @action set(locale: string, source: string, text: string) {
    if (this.stored === nothing) return;
    this.typed = { ...this.typed, [locale]: { ...this.typed[locale], [source]: text } };
  }
  @action discard() {
    this.typed = {};
  }

  async load(): Promise<void> {
    // Once a later load has begun, the end of this one changes neither the texts, the error nor
    // the loading flag.
    const is_latest = this.loads();
    this.loading = true;
    this.error = null;
    try {
      const asked = await this.copy.pkg.ask('/i18n', {}, is_translations);
      const answer = expect_answer(asked, is_translations, 'Load failed');
      if (is_latest()) this.stored = { ...nothing, ...answer };
    } catch (error) {
      if (is_latest()) this.error = message_of(error);
    } finally {
      if (is_latest()) this.loading = false;
    }
  }

  async save(): Promise<boolean> {
    const { pkg } = this.copy;
    runInAction(() => {
      this.saving = true;
      this.error = null;
    });
    try {
      for (const locale of this.stored.locales) {
        // Read anew for each language, so it holds texts typed while an earlier one was saved. If
        // one is refused, those before it stay saved.
        const entries = this.draft[locale] ?? {};
        const keys = { locale, entries };
        const answer = await this.copy.as_a_whole(() => pkg.write('PUT', '/i18n', keys));
        expect_answer(answer, is_accepted, 'Save failed');
        this.note_saved(locale, entries);
      }
    } catch (error) {
      this.error = message_of(error);
      return false;
    } finally {
      this.saving = false;
    }
    await this.load();
    // True even if the reload failed, as the texts themselves are stored.
    return true;
  }
  @action private note_saved(locale: string, entries: Catalogue) {
    const { stored } = this;
    this.stored = { ...stored, catalogs: { ...stored.catalogs, [locale]: entries } };
    // Keeps what was typed during the request: 'Querida' sent and 'Estimada' typed since leaves
    // 'Estimada' unsaved, while an equal text is dropped.
    const since = Object.entries(this.typed[locale] ?? {}).filter(
      ([source, text]) => entries[source] !== text,
    );
    this.typed = { ...this.typed, [locale]: Object.fromEntries(since) };
  }

  async add_language(code: string): Promise<void> {
    if (!code) return;
    try {
      const answer = await this.copy.pkg.write('POST', '/i18n/language', { code });
      expect_answer(answer, is_accepted, 'Add language failed');
    } catch (error) {
      this.error = message_of(error);
      return;
    }
    // Brings the new language into stored.locales, which save goes through.
    await this.load();
  }
}
