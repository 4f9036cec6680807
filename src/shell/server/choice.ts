import { computed, observable, runInAction } from 'mobx';
import { probeErrorMessage, probeServer } from '../../../core';
import { at_most } from '../../../core/expr/common/at-most';
import {
  clearStoredMobileApiBase,
  getStoredMobileApiBase,
  mobileServerFavorites,
  seedStoredLoginEmail,
  setStoredMobileApiBase,
  settled_origin,
  works_offline,
} from './stored';

export interface ConnectOptions {
  label?: string;
  email?: string;
  /** Whether to add the server to the saved ones. True by default. */
  remember?: boolean;
}

/** The server that the user has chosen, and the state of the connection to it. */
export class ServerChoice {
  @observable accessor booting = true;
  @observable accessor origin = '';
  @observable accessor connected = false;
  @observable accessor probing = false;
  @observable accessor probe_error = '';
  /** The server before "Use a different server". The address form starts with it. */
  @observable accessor previous_origin = '';

  @computed get stage(): 'booting' | 'set-up' | 'connecting' | 'connected' {
    if (this.booting) return 'booting';
    if (!this.origin) return 'set-up';
    return this.connected ? 'connected' : 'connecting';
  }

  /** Resolves after the first probe, or after a second if the server is slow. The splash screen stays until then. */
  async start() {
    const origin = await getStoredMobileApiBase();
    runInAction(() => {
      this.origin = origin ?? '';
      this.booting = false;
    });
    if (origin) await at_most(1000, this.probe());
  }

  /** Checks whether the chosen server answers. After a failure only the user can start another try. */
  probe = async () => {
    const { origin } = this;
    if (!origin || this.probing) return;
    runInAction(() => {
      this.probing = true;
      this.probe_error = '';
    });
    // If the user can work offline, don't wait for the server. The session will notice whether it answers.
    const result = (await works_offline(origin)) ? { ok: true as const } : await probeServer(origin);
    const settled = await settled_origin(origin, result);
    // If this fails, the next start repeats it.
    if (settled !== origin && this.origin === origin) await setStoredMobileApiBase(settled).catch(() => {});
    runInAction(() => {
      this.probing = false;
      if (this.origin !== origin) return; // Another server was chosen meanwhile.
      this.origin = settled;
      if (result.ok) this.connected = true;
      else this.probe_error = probeErrorMessage(result);
    });
  };

  /** Chooses a server that has just answered a probe. */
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
