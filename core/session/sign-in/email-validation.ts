import { action, observable } from 'mobx';
import { succeeded } from '../answers';
import type { Connection } from '../connection/connection';

/** Confirms the link of a validation mail. `start` asks the server. */
export class EmailValidation {
  /** True once the server has confirmed. */
  @observable accessor status = false;

  constructor(
    readonly connection: Connection,
    /** The value that the link carries. */
    readonly url: string,
  ) {}

  start() {
    this.validateEmail().catch(error => console.warn('The e-mail could not be confirmed', error));
  }

  @action set_status(status: boolean) {
    this.status = status;
  }

  async validateEmail(): Promise<void> {
    if (!this.url) return;
    const args = { url: this.url };
    const answer = await this.connection.dispatch('GET', '/auth/validate_email', args, false, true);
    // A refusal that carries a message arrives as an empty list.
    this.set_status(succeeded(answer) && !Array.isArray(answer));
  }
}
