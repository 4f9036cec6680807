/*
 * Turns the HTML of a report package into a page about parties. `sources_of` collects the texts
 * marked for translation, `catalogs_of` holds their translations by locale, and `render` puts both
 * translations and field values into the source.
 */
import type { Row } from '../db/model.ts';
import { escaped, Refusal, type Values } from '../http.ts';
import type { World } from '../world.ts';
import type { Package } from './package.ts';

/**
 * The second group is the text, and the first is the quote, which must also close it. In `{{
 * _('Dear') }}` the text is `Dear`.
 */
const marked_texts = /\{\{\s*_\((['"])(.*?)\1\)\s*\}\}/g;

export function report_rows(world: World, ids: unknown): Row[] {
  // Without any ids, the report is about party 1.
  const wanted = Array.isArray(ids) && ids.length ? ids : [1];
  return wanted.map(id => {
    const row = world.db.get('party', id);
    if (!row) throw new Refusal(400, `There is no party ${id}`);
    return row;
  });
}

export const sources_of = (code: Package): string[] => [
  ...new Set([...code.text('report.html').matchAll(marked_texts)].map(match => match[2]!)),
];
/**
 * The first call stores the object in `extra`, so a translation that a caller adds to it is kept.
 */
export const catalogs_of = (code: Package): { [name: string]: Values } =>
  (code.extra.catalogs ??= { es: {} });
export const sections_of = (code: Package): Values => {
  const prefix = 'sections/';
  const files = [...code.files.keys()].filter(path => path.startsWith(prefix));
  return {
    pre: [],
    post: [],
    ...code.extra.sections,
    available: files.map(path => path.slice(prefix.length)),
  };
};

/** The report as a page: its text once for each record, with field values and translations filled in. */
export function render(world: World, code: Package, rows: Row[], locale = ''): string {
  const source = code.text('report.html');
  if (source.split('{{').length !== source.split('}}').length)
    throw new Error('report.html: a field never ends');
  // A locale without a catalog, or a text without a translation, falls back to the source text.
  const catalog = catalogs_of(code)[locale] ?? {};
  const pages = rows.map(row =>
    source
      .replace(marked_texts, (_, _quote, text) => escaped(catalog[text] || text))
      .replace(/\{\{\s*(\w+)\s*\}\}/g, (_, name) => escaped(world.db.value('party', row, name))),
  );
  return `<style>${code.text('styles.css')}</style>${pages.join('')}`;
}
