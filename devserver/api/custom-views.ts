/*
 * Builds, previews and publishes the code of custom views. `preview` builds the package and
 * remembers the result in `code.extra`, together with the sources it came from. Publishing builds
 * once more and then commits, so the published bundle comes from the sources at that moment. `GET
 * /bundle` hands out the stored result of either channel, code included, while the building routes
 * leave the code out.
 */
import { json, type Values } from '../http.ts';
import { build } from '../packages/bundle.ts';
import { first_custom_view } from '../packages/made-views.ts';
import type { Package } from '../packages/package.ts';
import { package_routes } from './packages.ts';

/**
 * One text for all sources, so that two states can be compared with `!==`.
 */
const sources = (code: Package) => JSON.stringify(code.texts());
/** The result of a build as editors show it: without the built code. */
const result_of = ({ js: _js, css: _css, ...result }: Values) => result;

async function preview(code: Package): Promise<Values> {
  // Taken before the build. If the sources change while it runs, the preview counts as stale.
  const built_from = sources(code);
  const result = await build(code);
  // A failed build leaves the last good preview and its sources in place.
  if (result.status === 'ok') Object.assign(code.extra, { preview: result, built_from });
  return result;
}

export const custom_view_routes = package_routes('custom-view', {
  'GET /bundle/meta': code => {
    // Before the first build `built_from` is undefined, which differs from any text, so
    // `preview_stale` is true.
    const { published, preview: built, built_from } = code.extra;
    return {
      published_hash: published?.hash ?? null,
      preview_hash: built?.hash ?? null,
      preview_stale: built_from !== sources(code),
    };
  },
  'GET /bundle': ({ extra }, { args }) => {
    // Any channel other than `preview` means the published one.
    const channel = args.channel === 'preview' ? 'preview' : 'published';
    const error = channel === 'preview' ? 'not_built' : 'not_published';
    return extra[channel] ?? json({ error, status: 'missing' }, 404);
  },
  'POST /preview': async code => result_of(await preview(code)),
  'POST /publish': async (code, { args }) => {
    const result = await preview(code);
    // Returns before anything is published or committed, so the earlier bundle stays in use.
    if (result.status !== 'ok') return { error: 'The view could not be built', preview: result_of(result) };
    code.extra.published = result;
    code.commit(args.message || 'Published');
    return { status: 'ok', preview: result_of(result) };
  },
  'POST /preview_view': (_code, { world, params }) => {
    const row = world.db.get('portal.custom.view', params.package)!;
    const id = first_custom_view + row.id * 10 + row.views.length;
    // Assigns a new array instead of pushing, so whoever holds the old one sees no change.
    row.views = [...row.views, id];
    return { id };
  },
});
