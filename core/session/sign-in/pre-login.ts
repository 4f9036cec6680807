import { action, observable, observableRef } from 'mobx';
import type { Connection } from '../connection/connection';
import { tell_failure } from '../requests/failures';
import { read_login_info, write_login_info } from './login-info';

/** A server on which the user can sign in, as the authentication proxy names it. */
export interface HostEntry {
  /** Its origin, without "/app/v1". */
  address: string;
  name: string;
}

/** Finds a user's servers by e-mail address. Begins with the address of the last sign-in. */
export class PreLogin {
  @observable accessor email = '';
  @observableRef accessor hosts: HostEntry[] = [];
  /** True while the list of hosts is to be shown. */
  @observable accessor select_host = false;
  @observableRef accessor active_host: HostEntry | false = false;

  constructor(readonly connection: Connection) {
    void this.setEmailFromStorage();
  }

  async getEmailFromStorage(): Promise<string> {
    const info = await read_login_info(this.connection);
    return String((info && info.email) || '');
  }

  async setEmailFromStorage(): Promise<void> {
    const email = await this.getEmailFromStorage();
    // What the user has begun to type stays.
    if (email && !this.email) this.setEmail(email);
  }

  setEmailToStorage(): Promise<void> {
    return write_login_info(this.connection, { email: this.email });
  }

  @action setEmail(email: string) {
    this.email = email;
  }

  @action setHosts(hosts: HostEntry[]) {
    this.hosts = hosts;
  }

  @action setSelectHost(select: boolean) {
    this.select_host = select;
  }

  /** Gives the host if there is only one. False when the user must choose, or when something failed. */
  async submit(): Promise<HostEntry | false | undefined> {
    // Phone keyboards add a blank after a suggested address.
    this.setEmail(this.email.trim());
    if (!this.email) {
      this.show_error('Debe ingresar un correo electrónico');
      return undefined;
    }
    const hosts = await this.getAvailableHosts();
    if (!hosts) return false;
    // Stored before a host is chosen, because the entry belongs to the current address.
    await this.setEmailToStorage();
    if (hosts.length === 1) return this.setActiveHost(hosts[0]);
    this.setHosts(hosts);
    this.setSelectHost(true);
    return false;
  }

  @action setActiveHost(host: HostEntry): HostEntry {
    this.active_host = host;
    this.connection.setApiPath(host.address);
    return host;
  }

  async getAvailableHosts(): Promise<HostEntry[] | false> {
    let hosts: unknown;
    try {
      hosts = await this.connection.getAvailableHosts({ email: this.email });
    } catch {
      tell_failure(this, 'unreachable');
      return false;
    }
    if (Array.isArray(hosts) && hosts.length) return hosts;
    this.show_error('Usuario no registrado');
    return false;
  }

  private show_error(message: string) {
    this.connection.notifications.addSnack({ message, level: 'error' });
  }
}
