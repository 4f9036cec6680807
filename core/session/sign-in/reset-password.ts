import { action, observableRef } from 'mobx';
import type { Record as DataRecord } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { isRecord } from '../answers';
import type { Connection } from '../connection/connection';
import { tellNetworkFailure } from '../network-failure';
import { create_form, type FormDefinition, isFormDefinition, set_form_record } from '../stand-alone-form';
import { getDefaultResetPasswordDefinition } from './built-in-forms';

/** The form behind the link of a password reset mail. `start` fetches it. */
export class ResetPassword {
  @observableRef accessor screen: Screen | undefined = undefined;
  /** The value that the link carries. */
  url = '';

  constructor(
    readonly connection: Connection,
    readonly navigate: (path: string) => unknown,
  ) {}

  start() {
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
    screen.set_actions_map({ reset_password: (records: DataRecord[]) => void this.setPassword(records) });
    this.screen = screen;
  }

  async getView(): Promise<void> {
    const answer = await this.connection.dispatch('GET', '/auth/reset_password_view', undefined, false, true);
    this.setScreen(isFormDefinition(answer) ? answer : getDefaultResetPasswordDefinition(this.connection));
  }

  validatePassword(record: DataRecord): boolean {
    const password = record.get_value('new_password');
    return !!password && password === record.get_value('repeat_password');
  }

  async setPassword([record]: readonly DataRecord[]): Promise<void> {
    if (!record) return;
    const { notifications } = this.connection;
    if (!this.validatePassword(record)) {
      notifications.addSnack({ message: 'Passwords do not match', level: 'error' });
      return;
    }
    this.screen?.set_processing(true);
    try {
      const body = { url: this.url, password: record.get_value('new_password') };
      const answer = await this.connection.dispatch('POST', '/auth/set_password_url', body);
      tellNetworkFailure(this.connection, answer);
      if (!isRecord(answer) || answer.status !== true) return;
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
