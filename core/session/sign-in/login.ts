/*
 * Runs the sign-in screen: loads its form, signs in with the typed values, and opens modals for
 * requesting access or a password reset. A form comes from the server, or from the built-in
 * definitions if the server has none. `setScreen` connects the form's `login` action to
 * `getToken`, and `open_modal` connects the two request actions to their submit methods. Modals
 * are children of the sign-in screen, so that screen must be loaded before one can open. After a
 * successful sign-in the values are stored without secrets, and the next load fills them into the
 * form.
 */
import { action, observable, observableRef, runInAction } from 'mobx';
import { getDefaultLang } from '../../expr/common/language';
import { environment } from '../../expr/environment';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { Connection } from '../connection/connection';
import {
  add_form,
  create_form,
  type FormDefinition,
  form_values,
  is_form_definition,
  is_form_or_none,
  set_form_record,
} from '../open-screens/stand-alone-form';
import { Failure } from '../requests/failures';
import { latest_only } from '../requests/latest';
import { ask_or_reject } from '../requests/reading';
import { write } from '../requests/writing';
import { this_session } from '../session-owner';
import type { RequestArgs } from '../types';
import {
  getDefaultForgotPasswordDefinition,
  getDefaultLoginDefinition,
  getDefaultSignupDefinition,
} from './built-in-forms';
import { is_granted, read_login_info, write_login_info } from './login-info';

/** The sign-in form that the server describes, and what its buttons do. */
export class Login {
  /** Undefined until the form is loaded. */
  @observableRef accessor screen: Screen | undefined = undefined;
  /** The form could not be loaded. `loadLoginView` tries again. */
  @observable accessor load_failed = false;
  /**
   * Each call starts a load and returns a check that tells whether that load is still the newest.
   */
  private readonly loads = latest_only();
  /**
   * Names of the hidden fields of the current form, replaced with each `setScreen`.
   */
  private secret_fields: string[] = [];

  /**
   * Nothing is loaded here. The owner has to call `loadLoginView`, which does nothing until the
   * connection has an `api_path`.
   */
  constructor(readonly connection: Connection) {}

  loadLoginView() {
    if (!this.connection.api_path) return;
    // `getLoginView` has already set `load_failed` when it rejects, so logging is enough here.
    this.getLoginView().catch(error => console.warn('The sign-in form could not be loaded', error));
  }

  createScreen(definition: FormDefinition): Screen {
    return create_form(this.connection, definition);
  }

  /**
   * Assigns `screen` last, after its record and actions are in place. If building the new form
   * throws, the former one stays.
   */
  @action setScreen(definition: FormDefinition, values: RecordValues | false = false) {
    const screen = this.createScreen(definition);
    set_form_record(screen, values);
    screen.set_actions_map({
      login: (records: Record[]) => {
        // The result isn't returned, because the action would misunderstand it.
        void this.getToken(records);
      },
    });
    this.secret_fields = (definition.fields ?? []).filter(field => field.hide_value).map(field => field.name);
    this.screen = screen;
  }

  /**
   * Of two overlapping loads, only the later one may set the screen or `load_failed`. If the first
   * answers last, its form is dropped.
   */
  async getLoginView(): Promise<void> {
    const is_latest = this.loads();
    runInAction(() => (this.load_failed = false));
    try {
      const answer = await this.get_form('/auth/login_view', { lang: getDefaultLang() });
      const info = await read_login_info(this.connection);
      // Checked after both waits, because a newer load can begin during either of them.
      if (!is_latest()) return;
      this.setScreen(
        is_form_definition(answer) ? answer : getDefaultLoginDefinition(this.connection),
        info && this.without_secrets(info),
      );
    } catch (error) {
      // An outdated load still rejects, but it must not mark the newer one as failed.
      if (is_latest()) runInAction(() => (this.load_failed = true));
      throw error;
    }
  }

  /** For the return key of a field: goes to the next required field that is empty, or signs in when there is none. */
  go_on() {
    // Needs a loaded screen. With the e-mail typed and the password empty, the focus goes to the
    // password; with both filled, the `login` action runs.
    const { active_record: record, actions, visible_fields } = this.screen!;
    if (!record) return;
    const empty = visible_fields.find(field => field.required && !field.has_value(record));
    if (empty) empty.set_focus(true);
    else void actions.find(({ name }) => name === 'login')?.execute([record]);
  }

  /** Signs in with the typed values. After a refusal the form stays as it is. */
  async getToken(records: readonly Record[]): Promise<boolean> {
    const values = form_values(records);
    this.screen?.set_processing(true);
    try {
      // `login` gets a copy, so keys that are added or removed there don't change what is stored
      // below.
      if (!(await this.connection.login({ ...values }))) {
        // No message about the password appears here when the connection reports
        // `sign_in_unheard`.
        if (!this.connection.sign_in_unheard) {
          this.connection.notifications.addSnack({
            message: 'Check provided user and password',
            level: 'error',
          });
        }
        return false;
      }
      // Reached only after a successful sign-in, so refused details are not stored.
      await write_login_info(this.connection, this.without_secrets(values));
      return true;
    } finally {
      // Runs on success, refusal and error alike, so the form can't remain in its processing
      // state.
      this.screen?.set_processing(false);
    }
  }

  getSignupView(): Promise<unknown> {
    return this.get_form('/auth/signup_request_view');
  }

  /**
   * Rejects if the form can't be requested, and then no modal opens. An answer that is no form
   * definition leads to the built-in form.
   */
  async requestSignup(): Promise<void> {
    const answer = await this.getSignupView();
    const definition = is_form_definition(answer) ? answer : getDefaultSignupDefinition(this.connection);
    this.open_modal(definition);
  }

  async submitRequestSignup(records: readonly Record[], modal: Screen): Promise<void> {
    const values = { ...form_values(records), lang: getDefaultLang() };
    // Built-in forms carry `is_default: true` and are sent without a `view_id`. For other forms
    // the body also names the view.
    const body = modal.view.is_default === true ? values : { ...values, view_id: modal.id };
    await this.submit_request(
      modal,
      '/auth/new_signup_request',
      body,
      'Thank you ! Please check your email for further instructions.',
    );
  }

  getForgoPasswordView(): Promise<unknown> {
    return this.get_form('/auth/reset_password_request_view', { lang: getDefaultLang() });
  }

  async forgotPassword(): Promise<void> {
    const answer = await this.getForgoPasswordView();
    const definition = is_form_definition(answer)
      ? answer
      : getDefaultForgotPasswordDefinition(this.connection);
    this.open_modal(definition);
  }

  async submitPasswordResetRequest(records: readonly Record[]): Promise<void> {
    await this.submit_request(
      this.screen!,
      '/auth/reset_password',
      form_values(records),
      'Thank you, we will send you an email with further instructions.',
    );
  }

  /**
   * An answer that says there is no form resolves, and the callers then choose a built-in one. A
   * lost connection or a network's HTML page rejects, so it isn't mistaken for a server without a
   * form.
   */
  private get_form(path: string, args?: RequestArgs): Promise<unknown> {
    return ask_or_reject(this.connection, path, args, is_form_or_none, { cached: true });
  }

  /**
   * Drops `id`, `password` and the hidden fields of the current form. With a hidden `pin`, the
   * values email, password, pin and database leave just email and database.
   */
  private without_secrets(values: RecordValues) {
    const secrets = new Set(['id', 'password', ...this.secret_fields]);
    return Object.fromEntries(Object.entries(values).filter(([name]) => !secrets.has(name)));
  }

  /** Closes the modal only when the server has accepted the request. Otherwise the modal keeps the typed values. */
  private async submit_request(busy: Screen, path: string, body: RequestArgs, thanks: string) {
    busy.set_processing(true);
    // Each of these requests sends a mail.
    const options = { if_lost: 'uncertain' } as const;
    const answer = await write(this_session(this.connection), 'POST', path, body, is_granted, options);
    busy.set_processing(false);
    // `write` hands back a `Failure` as a value, so the processing state is already reset when
    // this returns.
    if (answer instanceof Failure) return;
    this.screen?.modal_childs.clear();
    this.connection.notifications.addSnack({ message: thanks, level: 'sucessfull' });
  }

  /**
   * The handlers get the modal through this closure. Without a sign-in screen there is no parent,
   * and nothing opens.
   */
  private open_modal(definition: FormDefinition) {
    const { screen } = this;
    if (!screen) return;
    const modal = add_form(screen.modal_childs, definition, { modal: true, parent: screen });
    set_form_record(modal);
    modal.set_actions_map({
      request_signup: (records: Record[]) => void this.submitRequestSignup(records, modal),
      request_password_reset: (records: Record[]) => void this.submitPasswordResetRequest(records),
    });
    if (environment() !== 'web') return;
    // Measured once, when the modal opens: a window of 767 pixels gives the full width, one of 768
    // gives half.
    const is_narrow = globalThis.innerWidth < 768;
    modal.add_style({
      modal: {
        height: 'calc(70vh - 100px)',
        width: is_narrow ? '100%' : '50%',
        background: 'none',
        boxShadow: 'none',
      },
    });
  }
}
