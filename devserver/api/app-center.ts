/*
 * Lists apps, reads one app and drives it through install, commit, push, pull and update. `app_of`
 * looks the app up by the uuid in the path. Changes that go through `step` are made on the object
 * in `world.apps` itself, so later requests see them. Requests that only read, and the deletion of
 * an extra record, go around `step` and shape their own reply.
 */
import type { App } from '../apps.ts';
import { type Call, not_found, Refusal, structured, type Values } from '../http.ts';
import { type Handler, routes } from '../router.ts';

/**
 * Throws instead of returning undefined, so callers can use the app without a check.
 */
function app_of({ world, params }: Call): App {
  const app = world.apps.find(({ uuid }) => uuid === params.uuid);
  if (!app) throw not_found('No such app');
  return app;
}

/** Handles a request that changes an app. The response is the changed app, with whatever `work` adds. */
const step =
  (work: (app: App, args: Values, call: Call) => unknown): Handler =>
  call => {
    const app = app_of(call);
    // The work runs before `detail` is read, so the reply shows the state after the change. It has
    // to be synchronous: spreading a promise adds nothing, and `detail` would be read too early.
    const more = work(app, call.args, call);
    // Keys from the work win over those of `detail`. Work that returns undefined adds none.
    return { ...app.detail, ...(more as Values | undefined) };
  };

function preview({ args, world }: Call): Values {
  if (!world.db.model(args.model_name)) throw new Refusal(400, `There is no model ${args.model_name}`);
  const rows = world.db.all(args.model_name);
  return {
    count: rows.length,
    records: rows.slice(0, 5).map(row => world.db.rec_name(args.model_name, row)),
  };
}

const completeness = (app: App): Values => ({
  findings: app.contents['Discount rule']
    ? [
        {
          kind: 'view',
          name: 'Discounts',
          evidence: [{ where: 'Discount rule' }],
          fix: { text: 'Pack the view "Discounts".' },
        },
      ]
    : [],
  hardcoded_ids: [],
  filter_bars: [],
});

export const app_center_routes = routes({
  'GET /app_center/apps': ({ world }) => ({
    apps: world.apps.map(({ summary }) => summary),
    origin_configured: true,
  }),
  'GET /app_center/apps/:uuid': call => app_of(call).detail,
  'GET /app_center/apps/:uuid/completeness': call => completeness(app_of(call)),
  'GET /app_center/apps/:uuid/conflicts': call => ({ conflicts: app_of(call).conflicts }),
  'GET /app_center/apps/:uuid/changelog/:version': call => ({
    detail: app_of(call).versions.find(({ uuid }) => uuid === call.params.version)?.changes ?? [],
  }),
  'POST /app_center/apps/:uuid/install': step(app => {
    app.installed = true;
  }),
  'POST /app_center/apps/:uuid/uninstall': step(app => {
    // Checked before the flag changes, so a refused app stays installed and its unchanged detail
    // goes along with the 409.
    if (app.is_base) throw new Refusal(409, { error: 'A base app stays', app: app.detail });
    app.installed = false;
  }),
  'POST /app_center/apps/:uuid/start_vcs': step(app => app.stage()),
  'POST /app_center/apps/:uuid/update_from_local': step(app => app.stage()),
  'POST /app_center/apps/:uuid/draft_message': step((app, args) => app.describe(args)),
  'POST /app_center/apps/:uuid/commit': step((app, args) => app.commit(args)),
  'POST /app_center/apps/:uuid/discard_draft': step(app => app.discard()),
  'POST /app_center/apps/:uuid/push': step(app => app.push()),
  'POST /app_center/apps/:uuid/pull': step(app => app.pull()),
  'POST /app_center/apps/:uuid/apply_update': step(app => {
    app.apply();
    // Read after `apply` has run, so the reply doesn't show the list from before it.
    return { conflicts: app.conflicts };
  }),
  'POST /app_center/apps/:uuid/resolve': step((app, args) => {
    app.apply(structured<Values>(args.resolutions, {}));
    return { conflicts: app.conflicts };
  }),
  'POST /app_center/apps/:uuid/extra_records/preview': preview,
  'POST /app_center/apps/:uuid/extra_records': step((app, { model_name, domain }) => {
    // One above the highest id: 1, 2 and 4 give 5. The 0 makes an empty list start at 1, since the
    // maximum of nothing is -Infinity.
    const id = Math.max(0, ...app.extra_records.map(extra => extra.id)) + 1;
    app.extra_records.push({ id, model_name, domain });
  }),
  'DELETE /app_center/apps/:uuid/extra_records/:extra': call => {
    const { extra_records } = app_of(call);
    // An id that is no number becomes NaN, which equals nothing, and so ends in the refusal below.
    const place = extra_records.findIndex(({ id }) => id === Number(call.params.extra));
    if (place < 0) throw not_found('No such entry');
    // Cuts the entry out of the app's own array. A filtered copy would leave the app unchanged.
    extra_records.splice(place, 1);
    return {};
  },
});
