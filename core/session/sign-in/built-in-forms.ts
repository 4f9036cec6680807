/*
 * Supplies ready-made definitions for the sign-in, reset request, new password and signup forms,
 * for use when a server's answer is not a form definition. Each export is a function built once
 * from a static template. Calling it with a connection yields a new definition, with the texts
 * translated for that connection's locale. Within a template, the button field refers to the
 * action by id, while the classes that show the form attach their handlers by the action's name,
 * so both have to stay in step.
 */
import type { FieldDefinition } from '../../fields/types';
import type { Connection } from '../connection/connection';
import { translated } from '../language/translated';
import type { FormDefinition } from '../open-screens/stand-alone-form';

/** A form for servers that describe none of their own. */
type BuiltInForm = (connection?: Connection | null) => FormDefinition;

/**
 * Each field is a tuple, and its optional last entry overrides the defaults that `built_in_form`
 * sets.
 */
interface Template {
  view: { id: string; key: string; name: string; title: string };
  fields: [
    id: string,
    name: string,
    description: string,
    sequence: number,
    more?: Partial<FieldDefinition>,
  ][];
  action: { id: string; name: string; description: string };
}

const required = { required: true };
/**
 * `Login.setScreen` collects the fields with `hide_value` and keeps their values out of the stored
 * sign-in details.
 */
const secret = { required: true, hide_value: true };

/**
 * Returns a function instead of a definition, so the locale is looked up at each call and a later
 * change of language takes effect.
 */
function built_in_form({ view, fields, action }: Template): BuiltInForm {
  return connection => {
    const translate = (text: string) => translated(connection?.locale, text);
    return {
      view: {
        ...view,
        title: translate(view.title),
        type: 'form',
        data_origin: 'none',
        is_default: true,
      },
      fields: fields.map(([id, name, description, sequence, more]) => ({
        id,
        name,
        type: 'char',
        description: translate(description),
        visible: true,
        sequence,
        ...more,
      })),
      actions: [
        {
          ...action,
          description: translate(action.description),
          type: 'custom_method',
          custom_method_op: 'POST',
        },
      ],
    };
  };
}

/**
 * Spread last over a field, this turns `type: 'char'` into `'button'`. `action` takes the id of
 * the template's action, not its name.
 */
const button = (action: string) => ({ type: 'button', action });

/**
 * `Login.go_on` and the action map of `Login.setScreen` both find the action by the name `login`.
 */
export const getDefaultLoginDefinition = built_in_form({
  view: { id: 'default_login_view', key: 'default_login_view', name: 'Login', title: 'Login' },
  fields: [
    ['default_login_email', 'email', 'Email', 2, required],
    ['default_login_password', 'password', 'Password', 3, secret],
    ['default_login_button', 'login', 'Login', 4, button('default_login_action')],
  ],
  action: { id: 'default_login_action', name: 'login', description: 'Login' },
});

export const getDefaultForgotPasswordDefinition = built_in_form({
  view: {
    id: 'default_reset_password_request_view',
    key: 'reset_password_request_default_view',
    name: 'Reset Password Request',
    title: 'Reset Password',
  },
  fields: [
    ['default_rpr_email', 'email', 'Email', 1, required],
    ['default_rpr_button', 'request_password_reset', 'Confirm', 2, button('default_rpr_action')],
  ],
  action: { id: 'default_rpr_action', name: 'request_password_reset', description: 'Confirm' },
});

/**
 * `ResetPassword` reads the two password fields by these names. Its handler belongs to the action
 * `reset_password`, not to the button's own name.
 */
export const getDefaultResetPasswordDefinition = built_in_form({
  view: {
    id: 'default_reset_password_view',
    key: 'default_reset_password_view',
    name: 'Reset Password',
    title: 'Reset Password',
  },
  fields: [
    ['default_rp_new_password', 'new_password', 'New Password', 1, secret],
    ['default_rp_repeat_password', 'repeat_password', 'Repeat Password', 2, secret],
    ['default_rp_button', 'reset_pwd_button', 'Confirm', 3, button('default_rp_action')],
  ],
  action: { id: 'default_rp_action', name: 'reset_password', description: 'Confirm' },
});

/**
 * `comments` has no fifth entry, so it is the one input here that may stay empty.
 */
export const getDefaultSignupDefinition = built_in_form({
  view: {
    id: 'default_signup_request_view',
    key: 'registration_request_default_view',
    name: 'Signup Request',
    title: 'Signup Request',
  },
  fields: [
    ['default_signup_email', 'email', 'Email', 1, required],
    ['default_signup_name', 'name', 'Name', 3, required],
    ['default_signup_company_name', 'company_name', 'Company Name', 4, required],
    ['default_signup_comments', 'comments', 'Comments', 5],
    ['default_signup_button', 'request_signup', 'Request', 6, button('default_signup_action')],
  ],
  action: { id: 'default_signup_action', name: 'request_signup', description: 'Request' },
});
