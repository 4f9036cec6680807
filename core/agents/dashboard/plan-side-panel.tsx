/*
 * Opens a screen for one plan and renders it in a panel with a close button. The state holds
 * undefined while the screen is loading, a text if opening it failed, or the screen itself. The
 * effect that opens the screen also owns it and removes it when the plan changes or the panel
 * unmounts, even if the screen arrives only afterwards.
 */
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import type { Screen } from '../../screens/screen/screen';
import type { Connection } from '../../session/connection/connection';
import { add_screen } from '../../session/open-screens/add-screen';
import { remove_screen, type ScreenGroup } from '../../session/open-screens/screen-group';
import { plain_button } from '../../web-kit/buttons';
import { web_components } from '../../web-kit/web-components';
import { PLAN_VIEW_KEY } from '../sessions';
import { line, note } from './styles';

interface Props {
  connection: Connection;
  appGroup: ScreenGroup;
  planId: number | string;
  viewKey?: string | null;
  onClose(): unknown;
}

/** Opens a screen for the plan. Gives a text for the user if that fails. */
async function open_plan({ connection, appGroup, planId, viewKey }: Props): Promise<Screen | string> {
  const key = viewKey || PLAN_VIEW_KEY;
  const route = connection.getRouteDefinitionByKey(key);
  if (!route) return `Plan view "${key}" is not in the menu, so it can't be resolved by key.`;
  const view = await connection.ensureRouteDefinition(route.id);
  if (!view) return `Plan view "${key}" could not be loaded.`;
  // The search limits the view to the plan's own record: for plan 7 the condition is `id = 7`.
  const screen = add_screen(appGroup.createGroup(connection, true), view, {
    search: { current_search: [['id', '=', planId]], action_params: [] },
    set_active: true,
    modal: true,
  });
  return screen || 'Could not open the plan view.';
}

export const PlanSidePanel = observer((props: Props) => {
  const { connection, appGroup, planId, viewKey, onClose } = props;
  const [shown, set_shown] = useState<Screen | string>();
  // The effect depends on the single values, because `props` is a new object at each render of the
  // parent and would open the screen again each time.
  useEffect(() => {
    let is_wanted = true;
    let opened: Screen | undefined;
    set_shown(undefined);
    open_plan(props).then(
      result => {
        // Just one side removes the screen. If the result comes first, the cleanup finds it in
        // `opened`; if the cleanup ran first, `opened` was still empty then, so the screen is
        // removed here.
        if (typeof result !== 'string') opened = result;
        if (is_wanted) set_shown(result);
        else if (opened) remove_screen(opened);
      },
      error => {
        console.error('PlanSidePanel build failed', error);
        if (is_wanted) set_shown('Could not open the plan view.');
      },
    );
    return () => {
      is_wanted = false;
      if (opened) remove_screen(opened);
    };
  }, [connection, appGroup, planId, viewKey]);

  const { View_ } = web_components;
  return (
    <section
      aria-label="Plan"
      style={{ display: 'flex', flexDirection: 'column', height: '100%', background: 'white' }}
    >
      <div style={{ display: 'flex', padding: '8px 12px', borderBottom: line }}>
        <b style={{ flex: 1 }}>Plan</b>
        <button
          type="button"
          title="Close plan"
          aria-label="Close plan"
          onClick={onClose}
          style={{ ...plain_button, fontSize: 20 }}
        >
          ×
        </button>
      </div>
      <div style={{ flex: 1, minHeight: 0, overflow: 'auto' }}>
        {typeof shown === 'object' ? (
          <View_ screen={shown} container="base" />
        ) : (
          <div style={note}>{shown ?? 'Loading plan…'}</div>
        )}
      </div>
    </section>
  );
});
