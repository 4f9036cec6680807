import { action, observable } from 'mobx';
import type { Connection } from '../connection/connection';
import { ask_or_reject } from '../requests/reading';
import { is_granted } from './login-info';

/** Confirms the link of a validation mail. */
export class EmailValidation {
  /** True once the server has confirmed. */
  @observable accessor status = false;

  constructor(
    readonly connection: Connection,
    /** The value that the link carries. */
    readonly url: string,
  ) {
    this.validateEmail().catch(error => console.warn('The e-mail could not be confirmed', error));
  }

  @action set_status(status: boolean) {
    this.status = status;
  }

  async validateEmail(): Promise<void> {
    if (!this.url) return;
    const args = { url: this.url };
    const path = '/auth/validate_email';
    this.set_status(
      (await ask_or_reject(this.connection, path, args, is_granted, { cached: true })) !== false,
    );
  }
}
