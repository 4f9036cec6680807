import { action, observable } from 'mobx';
import { read_json } from '../../expr/common/json';
import { is_object } from '../../session/requests/answers';
import { ask_or_reject, is_number, is_text } from '../../session/requests/reading';
import { getHostModules } from '../../session/storage';
import type { BoardScreen } from './board';
import { BoardWidget, type BoardWidgetDefinition } from './widgets';

/** A token is replaced when it expires within this time, so that it doesn't expire in use. */
const margin = 30_000;

/** When a token expires, in epoch milliseconds; 0 if that can't be read. */
function expiry_of(token: string): number {
  const [, payload = ''] = token.split('.');
  try {
    const claims = read_json(atob(payload.replaceAll('-', '+').replaceAll('_', '/')));
    return is_object(claims) && is_number(claims.exp) ? claims.exp * 1000 : 0;
  } catch {
    return 0;
  }
}

/** A dashboard of the analytics server, which the browser host embeds. */
export class SupersetDashboardWidget extends BoardWidget {
  readonly uuid: string;
  @observable accessor guest_token = '';

  constructor(definition: BoardWidgetDefinition, board: BoardScreen) {
    super(definition, board);
    this.uuid = definition.superset_dashboard_uuid ?? '';
  }

  isEnabled(): boolean {
    return !!this.parent.connection.superset.enabled;
  }
  @action set_guest_token(token: string): void {
    this.guest_token = token;
  }
  async getGuestToken(): Promise<unknown> {
    if (expiry_of(this.guest_token) > Date.now() + margin) return this.guest_token;
    const token = await ask_or_reject(this.parent.connection, '/superset/guest_token', {}, is_text);
    this.set_guest_token(token || '');
    return token;
  }
  /** The browser host registers `embedDashboard` among its modules. */
  async embedSupersetDashboard(mountPoint: unknown): Promise<void> {
    const host = getHostModules();
    if (!host.embedDashboard) throw new Error('This host can not embed dashboards');
    await host.embedDashboard({
      id: this.uuid,
      supersetDomain: this.parent.connection.superset.url,
      mountPoint,
      fetchGuestToken: () => this.getGuestToken(),
      dashboardUiConfig: { hideChartControls: true },
    });
  }
}
