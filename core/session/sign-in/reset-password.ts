/*
 * Shows the form for a new password and sends the password together with the value from the link.
 * Creating the class starts loading the form, either the server's or the built-in one. The form's
 * `reset_password` action leads to `setPassword`, which compares both entries, posts the first and
 * then offers a dialog that goes to the sign-in page. The link's value has to be set through
 * `setUrl` before the user submits, because it is read at that moment.
 */
import { action, observableRef } from 'mobx';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import type { Connection } from '../connection/connection';
import {
  create_form,
  type FormDefinition,
  is_form_definition,
  is_form_or_none,
  set_form_record,
} from '../open-screens/stand-alone-form';
import { Failure } from '../requests/failures';
import { ask_or_reject, object_with } from '../requests/reading';
import { write } from '../requests/writing';
import { this_session } from '../session-owner';
import { getDefaultResetPasswordDefinition } from './built-in-forms';

/**
 * `status` stays `unknown` here, so `setPassword` has to compare it with `true` itself.
 */
const is_verdict = object_with<{ status?: unknown }>({});

/** The form behind the link of a password reset mail. */
export class ResetPassword {
  @observableRef accessor screen: Screen | undefined = undefined;
  /** The value that the link carries. */
  url = '';

  constructor(
    readonly connection: Connection,
    readonly navigate: (path: string) => unknown,
  ) {
    // There is no second attempt: if loading fails, `screen` stays undefined until `getView` is
    // called again.
    this.getView().catch(error => console.warn('The password form could not be loaded', error));
  }

  createScreen(definition: FormDefinition): Screen {
    return create_form(this.connection, definition);
  }

  @action setUrl(url: string) {
    this.url = url;
  }

  @action setScreen(definition: FormDefinition) {
    const screen = this.createScreen(definition);
    set_form_record(screen);
    screen.set_actions_map({ reset_password: (records: Record[]) => void this.setPassword(records) });
    this.screen = screen;
  }

  async getView(): Promise<void> {
    const path = '/auth/reset_password_view';
    const answer = await ask_or_reject(this.connection, path, undefined, is_form_or_none, { cached: true });
    this.setScreen(is_form_definition(answer) ? answer : getDefaultResetPasswordDefinition(this.connection));
  }

  /**
   * Two empty entries are equal too, hence the first check. Case and blanks count: `secret` and
   * `secreT` don't match.
   */
  validatePassword(record: Record): boolean {
    const password = record.get_value('new_password');
    return !!password && password === record.get_value('repeat_password');
  }

  /**
   * Uses only the first record, and sends nothing while the entries differ.
   */
  async setPassword([record]: readonly Record[]): Promise<void> {
    if (!record) return;
    const { notifications } = this.connection;
    if (!this.validatePassword(record)) {
      notifications.addSnack({ message: 'Passwords do not match', level: 'error' });
      return;
    }
    this.screen?.set_processing(true);
    try {
      const body = { url: this.url, password: record.get_value('new_password') };
      const session = this_session(this.connection);
      const answer = await write(session, 'POST', '/auth/set_password_url', body, is_verdict);
      // An answer without `status: true` ends here like a failed request: the form stays and no
      // dialog appears. The `finally` block still runs.
      if (answer instanceof Failure || answer.status !== true) return;
    } finally {
      this.screen?.set_processing(false);
    }
    const open_login = () => {
      this.navigate('/login');
      return true;
    };
    notifications.addDialog({
      message: 'Thank you! Your workspace is ready.',
      actions: [{ name: 'Login', color: 'primary', callback: open_login }],
    });
  }
}
