import { action, computed, observable, observableRef, runInAction } from 'mobx';
import type { Json } from '../../expr/types';
import { latestOnly } from '../../session/latest';
import { is_done } from '../files/package';
import type { WorkingCopy } from '../files/working-copy';
import { message_of } from '../tasks';

export interface Catalogue {
  readonly [source: string]: string;
}
export interface Translations {
  sources: Json[];
  locales: string[];
  catalogs: { readonly [locale: string]: Catalogue };
  available_langs: Json[];
}

/** A report's texts in other languages. What was typed stays until the server has it. */
export class ReportTranslations {
  @observableRef accessor stored: Translations = {
    sources: [],
    locales: [],
    catalogs: {},
    available_langs: [],
  };
  @observableRef private accessor typed: { readonly [locale: string]: Catalogue } = {};
  @observable accessor loading = false;
  @observable accessor saving = false;
  @observable accessor error: string | null = null;
  private readonly loads = latestOnly();

  constructor(private readonly copy: WorkingCopy) {}

  @computed get draft(): { readonly [locale: string]: Catalogue } {
    const codes = new Set([...this.stored.locales, ...Object.keys(this.typed)]);
    const both = (code: string) => ({ ...this.stored.catalogs[code], ...this.typed[code] });
    return Object.fromEntries([...codes].map(code => [code, both(code)]));
  }
  @computed get is_dirty(): boolean {
    return Object.values(this.typed).some(texts => Object.keys(texts).length > 0);
  }
  @action set(locale: string, source: string, text: string) {
    this.typed = { ...this.typed, [locale]: { ...this.typed[locale], [source]: text } };
  }
  @action discard() {
    this.typed = {};
  }

  private async ask(method: string, path: string, keys: Json, fallback: string): Promise<Json> {
    const answer = await this.copy.pkg.request(method, path, keys);
    if (!is_done(answer)) throw new Error(answer?.error || fallback);
    return answer;
  }

  async load(): Promise<void> {
    const is_latest = this.loads();
    this.loading = true;
    this.error = null;
    try {
      const answer = await this.ask('GET', '/i18n', {}, 'Load failed');
      const { sources = [], locales = [], catalogs = {}, available_langs = [] } = answer;
      if (is_latest()) this.stored = { sources, locales, catalogs, available_langs };
    } catch (error) {
      if (is_latest()) this.error = message_of(error);
    } finally {
      if (is_latest()) this.loading = false;
    }
  }

  async save(): Promise<boolean> {
    runInAction(() => {
      this.saving = true;
      this.error = null;
    });
    try {
      for (const locale of this.stored.locales) {
        const entries = this.draft[locale] ?? {};
        await this.copy.as_a_whole(() => this.ask('PUT', '/i18n', { locale, entries }, 'Save failed'));
        this.note_saved(locale, entries);
      }
    } catch (error) {
      this.error = message_of(error);
      return false;
    } finally {
      this.saving = false;
    }
    await this.load();
    return true;
  }
  @action private note_saved(locale: string, entries: Catalogue) {
    const { stored } = this;
    this.stored = { ...stored, catalogs: { ...stored.catalogs, [locale]: entries } };
    const since = Object.entries(this.typed[locale] ?? {}).filter(
      ([source, text]) => entries[source] !== text,
    );
    this.typed = { ...this.typed, [locale]: Object.fromEntries(since) };
  }

  async add_language(code: string): Promise<void> {
    if (!code) return;
    try {
      await this.ask('POST', '/i18n/language', { code }, 'Add language failed');
    } catch (error) {
      this.error = message_of(error);
      return;
    }
    await this.load();
  }
}
