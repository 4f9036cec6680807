import { type Call, not_found } from '../http.ts';
import { routes } from '../router.ts';
import { shared_view, translated } from '../views/index.ts';

/** The whole description of a shared view. Anybody who has its address may read it, without signing in. */
function definition({ params, args }: Call) {
  const view = shared_view(params.uuid);
  if (!view) throw not_found('No such view');
  const { definition, fields, actions } = view;
  return translated({ view: { ...definition, public: true }, fields, actions }, String(args.lang));
}

export const public_routes = routes({ 'GET /public/:uuid/definition': definition }, true);
