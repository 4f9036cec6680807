import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { AppContext, SessionContext, type ViewDefinition } from '../../../core';
import type { Screen } from '../../../core/screens/screen/screen';
import { EmptyState, ErrorState, error_text, LoadingState } from '../../ui';
import { useTranslate } from '../translate';
import { View_ } from './view';

export interface CreateViewProps {
  view: ViewDefinition;
  navigation: any;
  route: { params?: Record<string, unknown> };
}

/** Turns a route of the menu into a working screen. */
export const CreateView = observer(({ view, navigation, route }: CreateViewProps) => {
  const connection = useContext(SessionContext);
  const group = useContext(AppContext);
  const translate = useTranslate();
  const [error, set_error] = useState<unknown>();
  const [tries, set_tries] = useState(0);
  const [screen, set_screen] = useState<Screen | false>();
  const { params } = route;

  useEffect(() => {
    let wanted = true;
    set_error(undefined);
    connection.ensureRouteDefinition(view.id).then(
      definition => {
        if (!wanted) return;
        if (!definition) return set_error(new Error(translate('The server has no such view.')));
        set_screen(group.addScreen(definition, navigation.navigate, params ?? { current_search: [] }));
      },
      failure => {
        if (!wanted) return;
        console.warn('Failed to load view definition', view.id, failure);
        set_error(failure);
      },
    );
    return () => {
      wanted = false;
    };
  }, [connection, group, view.id, params, tries]);

  if (error)
    return (
      <ErrorState
        title={translate("This view couldn't be loaded")}
        message={error_text(error)}
        action={{ title: translate('Try again'), onPress: () => set_tries(tries + 1) }}
      />
    );
  if (screen) return <View_ screen={screen} />;
  if (screen === false)
    return <EmptyState icon="cloud-off" title={translate('This View is not available in offline mode')} />;
  return <LoadingState label={translate('Loading...')} />;
});
