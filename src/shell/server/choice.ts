import { computed, observable, runInAction } from 'mobx';
import { probeErrorMessage, probeServer } from '../../../core';
import {
  clearStoredMobileApiBase,
  getStoredMobileApiBase,
  mobileServerFavorites,
  seedStoredLoginEmail,
  setStoredMobileApiBase,
  works_offline,
} from './stored';

export interface ConnectOptions {
  label?: string;
  email?: string;
  /** Keeps the server in the list of saved ones; absent counts as true. */
  remember?: boolean;
}

/** Which server the app talks to, and how far it has come with it. */
export class ServerChoice {
  @observable accessor booting = true;
  @observable accessor origin = '';
  @observable accessor connected = false;
  @observable accessor probing = false;
  @observable accessor probe_error = '';
  /** The server that was left: shown again where a new one is typed. */
  @observable accessor previous_origin = '';

  @computed get stage(): 'booting' | 'set-up' | 'connecting' | 'connected' {
    if (this.booting) return 'booting';
    if (!this.origin) return 'set-up';
    return this.connected ? 'connected' : 'connecting';
  }

  async start() {
    const origin = await getStoredMobileApiBase();
    runInAction(() => {
      this.origin = origin ?? '';
      this.booting = false;
    });
    if (origin) await this.probe();
  }

  /** Asks the chosen server whether it is there. After a failure only a person asks again. */
  probe = async () => {
    const { origin } = this;
    if (!origin || this.probing) return;
    runInAction(() => {
      this.probing = true;
      this.probe_error = '';
    });
    // Who can work without the server doesn't wait for it: the session finds out whether it is there.
    const result = (await works_offline(origin)) ? { ok: true as const } : await probeServer(origin);
    runInAction(() => {
      this.probing = false;
      if (this.origin !== origin) return; // Another server was chosen meanwhile.
      if (result.ok) this.connected = true;
      else this.probe_error = probeErrorMessage(result);
    });
  };

  /** Takes a server that has just answered a probe. */
  connect = async (origin: string, { label, email, remember = true }: ConnectOptions) => {
    await setStoredMobileApiBase(origin);
    if (remember) {
      await mobileServerFavorites.add({ url: origin, ...(label && { label }), ...(email && { email }) });
    }
    await seedStoredLoginEmail(origin, email);
    runInAction(() => {
      this.probe_error = '';
      this.connected = true;
      this.origin = origin;
    });
  };

  change_server = async () => {
    await clearStoredMobileApiBase();
    runInAction(() => {
      this.previous_origin = this.origin;
      this.origin = '';
      this.connected = false;
      this.probe_error = '';
    });
  };
}
