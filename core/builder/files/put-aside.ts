import type { NotificationManager, SnackNotification } from '../../session/snacks';

/** Offers to bring back typed text whose place the server's own text has taken. */
export class PutAside {
  /** By the file's name as people read it. */
  private readonly offers = new Map<string, { snack: SnackNotification; bring_back: () => void }>();

  constructor(private readonly notifications: NotificationManager) {}

  add(name: string, bring_back: () => void) {
    const message = `${name} was changed on the server. What you had typed there and not saved was put aside.`;
    // An equal message that still shows keeps its button: that leads to the newest text.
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
