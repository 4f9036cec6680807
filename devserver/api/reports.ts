/*
 * Lets an editor run a report package and change its sections and translations. The rendering
 * routes read the rows of the requested records and return them as rendered text, as PDF lines
 * made from that text, or as a table built straight from the rows. They are wrapped in tried, so
 * an exception becomes an ordinary answer, while the other routes let theirs pass on. Sections and
 * catalogs belong to the package's code, which package_routes hands to each handler ahead of the
 * call.
 */
import type { Call } from '../http.ts';
import { structured, type Values } from '../http.ts';
import type { Package } from '../packages/package.ts';
import { catalogs_of, render, report_rows, sections_of, sources_of } from '../packages/report.ts';
import { xlsx, xlsx_type } from '../packages/xlsx.ts';
import { pdf } from '../pdf.ts';
import { package_routes } from './packages.ts';

const page = (code: Package, { world, args }: Call) =>
  render(world, code, report_rows(world, structured(args.ids, [])), args.locale);
const data_uri = (type: string, data: Buffer) => `data:${type};base64,${data.toString('base64')}`;

/** Answers an error in the report's code as a result, so that the report's editor can show it. */
const tried = (work: (code: Package, call: Call) => Values) => (code: Package, call: Call) => {
  try {
    // Works for synchronous handlers only: a returned promise would reject after this catch has
    // been left.
    return work(code, call);
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
};

const languages = ['es', 'fr', 'de', 'pt'];

export const report_routes = package_routes('report-package', {
  'POST /run': tried((code, call) => ({ success: true, result: page(code, call) })),
  'POST /preview_pdf': tried((code, call) => {
    // The style element goes first, with its content. The tag pattern on the next line would
    // remove only its tags and leave the CSS as text in the PDF.
    const text = page(code, call).replace(/<style>.*?<\/style>/s, '');
    const lines = text.replace(/<[^>]*>/g, '').split('\n');
    return { pdf: data_uri('application/pdf', pdf(lines)) };
  }),
  'POST /preview_xlsx': tried((_code, { world, args }) => {
    const rows = report_rows(world, structured(args.ids, []));
    const table = [['Code', 'Name'], ...rows.map(({ code, name }) => [code, name])];
    return { xlsx: data_uri(xlsx_type, xlsx(table)), filename: 'parties.xlsx' };
  }),
  'GET /sections': sections_of,
  'PUT /sections': (code, { args }) => {
    const { available } = sections_of(code);
    // Both lists are checked before either is stored, so an unavailable section leaves the old
    // choice in place.
    const missing = [...args.pre, ...args.post].find(({ file }: Values) => !available.includes(file));
    if (missing) return { error: `There is no section ${missing.file}` };
    code.extra.sections = { pre: args.pre, post: args.post };
  },
  'GET /i18n': code => {
    const catalogs = catalogs_of(code);
    const locales = Object.keys(catalogs);
    // With catalogs for es and fr, this leaves de and pt.
    const available_langs = languages.filter(language => !locales.includes(language));
    return { sources: sources_of(code), locales, catalogs, available_langs };
  },
  'PUT /i18n': (code, { args }) => {
    const catalogs = catalogs_of(code);
    if (!Object.hasOwn(catalogs, args.locale)) return { error: `No language ${args.locale}` };
    // The sent entries replace the whole catalog. They are not merged into it.
    catalogs[args.locale] = args.entries;
  },
  'POST /i18n/language': (code, { args }) => {
    if (!languages.includes(args.code)) return { error: `Unknown language ${args.code}` };
    // Adding a language a second time keeps the catalog that it has.
    catalogs_of(code)[args.code] ??= {};
  },
  'POST /publish_to_tryton': (code, { world, path }) => {
    world.outbox.push({ action: path, data: code.texts() });
  },
});
