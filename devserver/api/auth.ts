/*
 * Serves the forms that people see before they are signed in, and signs them in. `form` turns a
 * short description from `forms` into a view with fields, a button and the action behind that
 * button, translated if Spanish is asked for. The client then posts what was typed to one of the
 * routes below. `token` answers a sign-in with the session's token, the user's context and the
 * settings for offline work.
 */
import { users } from '../data/users.ts';
import { type Call, Refusal, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { database_of, sync_token } from '../sync/names.ts';

interface PublicForm {
  id: string;
  title: string;
  /** Name of the button's action. Clients know by this name what to do. */
  action: string;
  button: string;
  fields: [name: string, description: string, more?: Values][];
}

/**
 * Keyed by the English text itself, so a text that changes in `forms` has to change here too, or
 * it is shown in English.
 */
const spanish: { [name: string]: string } = {
  'Sign in': 'Iniciar sesión',
  'E-mail': 'Correo electrónico',
  Password: 'Contraseña',
  'Request access': 'Solicitar acceso',
  'Reset password': 'Restablecer contraseña',
};

function form({ id, title, action, button, fields }: PublicForm, lang: unknown) {
  // Falls back to the English text: `Password` becomes `Contraseña`, while `Company` has no entry
  // and stays as it is. Other languages get English.
  const say = (text: string) => (lang === 'es' ? (spanish[text] ?? text) : text);
  // Ties the button to its action: both use this id, for example `company_login_action`. Field ids
  // get the same prefix, as in `company_login_email`.
  const action_id = `${id}_action`;
  return {
    view: { id, key: id, name: say(title), title: say(title), type: 'form', data_origin: 'none' },
    fields: [
      ...fields.map(([name, description, more], index) => ({
        id: `${id}_${name}`,
        name,
        type: 'char',
        description: say(description),
        required: true,
        visible: true,
        sequence: index + 1,
        ...more,
      })),
      {
        id: `${id}_button`,
        name: action,
        type: 'button',
        description: say(button),
        visible: true,
        sequence: fields.length + 1,
        action: action_id,
      },
    ],
    actions: [
      {
        id: action_id,
        name: action,
        description: say(button),
        type: 'custom_method',
        custom_method_op: 'POST',
      },
    ],
  };
}

/**
 * The type keeps this a pair. Without it TypeScript would infer `string[]`, which doesn't fit the
 * tuples of `PublicForm`.
 */
const email: [string, string] = ['email', 'E-mail'];
const hidden = { hide_value: true };
/**
 * `satisfies` checks the shape but keeps the exact keys, so a misspelt `forms.logn` fails to
 * compile. The extra values in a field's third place are spread over the defaults, which is how
 * `comments` becomes optional.
 */
const forms = {
  login: {
    id: 'company_login',
    title: 'Sign in',
    action: 'login',
    button: 'Sign in',
    fields: [email, ['password', 'Password', hidden]],
  },
  signup: {
    id: 'company_signup',
    title: 'Request access',
    action: 'request_signup',
    button: 'Request access',
    fields: [
      email,
      ['name', 'Name'],
      ['company_name', 'Company'],
      ['comments', 'Comments', { required: false }],
    ],
  },
  reset_request: {
    id: 'company_reset_request',
    title: 'Reset password',
    action: 'request_password_reset',
    button: 'Send the link',
    fields: [email],
  },
  reset: {
    id: 'company_reset',
    title: 'Reset password',
    action: 'reset_password',
    button: 'Save the password',
    fields: [
      ['new_password', 'New password', hidden],
      ['repeat_password', 'Repeat the password', hidden],
    ],
  },
} satisfies { [name: string]: PublicForm };

function token({ args, world, origin }: Call) {
  // Only the typed address is lowercased, so addresses in `users` have to be in lower case to
  // match. The password is compared exactly.
  const typed = String(args.email ?? '').toLowerCase();
  const user = users.find(each => each.email === typed && each.password === args.password);
  // One message for both cases, so the reply doesn't tell whether the address exists.
  if (!user) throw new Refusal(400, 'Wrong e-mail or password');
  return {
    token: world.sign_in(user),
    context: world.context(user),
    couch_db: {
      enabled: !!user.offline,
      database_name: user.offline ? database_of(user) : '',
      token: user.offline ? sync_token(user) : '',
    },
    superset: { enabled: false, url: '' },
    url: origin,
  };
}

/** The secret in links that are sent by mail, such as the link to a new password. */
const link = 'demo-link';
/**
 * Refuses by throwing, so a reply with a status means that the link matched. Both the request that
 * sets a password and the one that validates an e-mail use it.
 */
function check_link({ args }: Call) {
  if (args.url !== link) throw new Refusal(400, 'This link has expired');
  return { status: true };
}

export const auth_routes = routes(
  {
    'GET /auth/login_view': ({ args }) => form(forms.login, args.lang),
    'GET /auth/signup_request_view': ({ args }) => form(forms.signup, args.lang),
    'GET /auth/reset_password_request_view': ({ args }) => form(forms.reset_request, args.lang),
    'GET /auth/reset_password_view': ({ args }) => form(forms.reset, args.lang),
    'POST /auth/token': token,
    'POST /auth/new_signup_request': ({ args }) => {
      if (users.some(user => user.email === args.email))
        throw new Refusal(400, 'This e-mail has access already');
      return { status: true };
    },
    'POST /auth/reset_password': () => ({ status: true }),
    'POST /auth/set_password_url': check_link,
    'GET /auth/validate_email': check_link,
  },
  true,
);
