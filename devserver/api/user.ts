/*
 * Gives clients the signed-in user's context, menu and settings form, stores changed settings, and
 * serves the texts of each language. The settings form is put together here in the shape of a
 * view. Of its fields, update_context reads back the language, the company and the workspace and
 * ignores the rest. These are kept in the user's setting, and the answer is the context as read
 * after the change.
 */
import { terms } from '../data/terms.ts';
import { companies, locales, roles } from '../data/users.ts';
import { type Call, not_found, Refusal, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { menu_of } from '../views/menu.ts';

const option = (value: unknown, label: string) => ({ value, label });

/** The form of the user's settings. Clients send the values of its fields along with every request. */
function context_view({ session }: Call) {
  // Labels exist in Spanish and English only, so a user with pt_BR sees the English ones.
  const spanish = session.lang === 'es';
  // The further attributes come last, so they can override visible, as the two hidden fields do.
  const field = (name: string, description: string, type: string, more: Values = {}) => ({
    id: `context_${name}`,
    name,
    type,
    description,
    visible: true,
    ...more,
  });
  // Only the user's own companies are offered. update_context checks the same list again, since a
  // request may name any id.
  const own = companies.filter(each => session.user.companies.includes(each.id));
  return {
    view: {
      view: {
        id: 'user_context',
        key: 'user_context',
        name: 'User',
        title: 'User',
        type: 'form',
        data_origin: 'none',
      },
      fields: [
        field('name', spanish ? 'Nombre' : 'Name', 'char', { readonly: true }),
        field('portal_company', spanish ? 'Empresa' : 'Company', 'selection', {
          selection_options: own.map(each => option(each.id, each.name)),
        }),
        field('role', spanish ? 'Función' : 'Role', 'selection', {
          readonly: true,
          selection_options: roles.map(each => option(each.id, each.name)),
        }),
        field('lang', spanish ? 'Idioma' : 'Language', 'selection', {
          selection_options: [option('en', 'English'), option('es', 'Español'), option('pt_BR', 'Português')],
        }),
        field('current_app', 'App', 'char', { visible: false }),
        field('active_workspace', 'Workspace', 'integer', { visible: false }),
      ],
      actions: [
        {
          id: 'context_logout',
          name: 'logout',
          description: spanish ? 'Salir' : 'Sign out',
          type: 'custom_method',
        },
      ],
    },
    appbar_info: '{name}',
  };
}

function update_context({ args, world, session }: Call) {
  const values = structured<Values>(args.values, {});
  const setting = world.setting(session.user);
  // Undefined means that the setting wasn't sent, and it then stays as it is.
  if (values.lang !== undefined) {
    if (!locales[values.lang]) throw new Refusal(400, 'Unknown language');
    setting.lang = values.lang;
  }
  if (values.portal_company !== undefined) {
    // A selection may send its value as text, and includes compares strictly: "3" has to become 3
    // to be found.
    const company = Number(values.portal_company);
    if (!session.user.companies.includes(company)) throw new Refusal(400, 'You do not work for this company');
    setting.company = company;
  }
  if (values.active_workspace !== undefined) setting.workspace = values.active_workspace;
  return world.context(session.user);
}

/**
 * The flag of routes covers a whole table, hence two tables. The language routes share the flag
 * with the public view definitions, while the user's own data goes without it.
 */
export const user_routes = [
  ...routes({
    'GET /user/context': ({ world, session }) => world.context(session.user),
    'GET /user/context_view': context_view,
    'POST /user/context/update': update_context,
    'GET /user/menu': ({ session, args }) => menu_of(session, args.environment),
  }),
  ...routes(
    {
      'GET /public/lang/:lang': ({ params }) => {
        const locale = locales[params.lang ?? ''];
        // An unknown language is refused here, whereas the terms route answers it with an empty
        // table.
        if (!locale) throw not_found('Unknown language');
        return locale;
      },
      // On buttons "Open" is a verb. The states called "Open" are translated within their views.
      'GET /public/lang/:lang/terms': ({ params }) =>
        params.lang === 'es' ? { ...terms, Open: 'Abrir' } : {},
    },
    true,
  ),
];
