import type { NotificationManager, SnackNotification } from '../../session/notices/snacks';

/** Offers to restore unsaved text that the server's text has replaced. */
export class PutAside {
  /** The offers that are shown, by the name of the file. */
  private readonly offers = new Map<string, { snack: SnackNotification; bring_back: () => void }>();

  constructor(private readonly notifications: NotificationManager) {}

  add(name: string, bring_back: () => void) {
    const message = `${name} was changed on the server. What you had typed there and not saved was put aside.`;
    // If the same message still shows, its button stays. It must restore the latest text, so look that up on a press.
    const callback = () => this.offers.get(name)?.bring_back();
    const action = { label: 'Bring it back', callback };
    const snack = this.notifications.addSnack({ message, level: 'warning', persistant: true, action });
    this.offers.set(name, { snack, bring_back });
  }
  clear() {
    for (const { snack } of this.offers.values()) snack.remove();
    this.offers.clear();
  }
}
