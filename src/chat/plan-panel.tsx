/*
 * Shows one plan in a window over the whole app. PlanPanelView mounts the window while the
 * controller has a plan panel; the hook then creates a screen group, finds the view by its key and
 * adds a screen filtered to that plan. Closing the panel unmounts the window, which clears the
 * group.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { AppContext, type ChatController, type PlanPanel, type SearchState } from '../../core';
import type { Screen } from '../../core/screens/screen/screen';
import { add_screen } from '../../core/session/open-screens/add-screen';
import { useTranslate } from '../hooks/translate';
import { View_, ViewWrapper } from '../shell/view-host/view';
import { ErrorState, LoadingState } from '../ui';
import { FullScreen } from './full-screen';

/** Opens the record of a plan in its own screen. False if the server has no view for plans. */
function usePlanScreen({ plan_id, view_key }: PlanPanel): Screen | false | undefined {
  const app = useContext(AppContext);
  // Undefined while the view is being loaded, false once that has failed, otherwise the screen.
  // The window picks its content by these three cases.
  const [screen, set_screen] = useState<Screen | false>();
  useEffect(() => {
    const { connection } = app;
    const group = app.createGroup(connection, true);
    // Turned off by the cleanup. Without it, a late answer would add a screen to a group that has
    // already been cleared.
    let wanted = true;
    async function open() {
      const route = connection.getRouteDefinitionByKey(view_key);
      // A key without a route skips the request and leaves view falsy, which ends in false below.
      const view = route && (await connection.ensureRouteDefinition(route.id));
      if (!wanted) return;
      // The condition on the id limits the screen to this one record.
      const search: SearchState = { current_search: [['id', '=', plan_id]], action_params: [] };
      set_screen(view ? add_screen(group, view, { search, set_active: true }) : false);
    }
    // A failed request ends like a missing view, unless the effect has been cleaned up by then.
    open().catch(() => wanted && set_screen(false));
    // Runs on closing and also before another plan or view key is loaded, so each run clears the
    // group that it created.
    return () => {
      wanted = false;
      group.clear();
    };
  }, [app, plan_id, view_key]);
  return screen;
}

function ShownPlan({ panel, onClose }: { panel: PlanPanel; onClose: () => void }) {
  const screen = usePlanScreen(panel);
  const translate = useTranslate();
  return (
    <FullScreen title={translate('Plan')} onClose={onClose}>
      {screen ? (
        <ViewWrapper screen={screen} Component={View_} />
      ) : screen === undefined ? (
        <LoadingState label={translate('Loading…')} />
      ) : (
        <ErrorState title={translate("This view couldn't be loaded")} />
      )}
    </FullScreen>
  );
}

/** Shows a plan above a conversation that belongs to no screen. Otherwise the plan opens in that screen. */
export const PlanPanelView = observer(({ controller }: { controller: ChatController }) => {
  // Read during rendering, so that the observer reacts when the panel opens or closes.
  const panel = controller.plan_panel;
  return panel ? <ShownPlan panel={panel} onClose={() => controller.close_plan_panel()} /> : null;
});
