import type { NavigationContainerRefWithCurrent } from '@react-navigation/native';
import { type ReactNode, useContext, useMemo } from 'react';
import { NavigationContext, SessionContext } from '../../../core';
import { screen_at } from '../../../core/session/screen-names';
import { parsePath } from './paths';

/** Every screen of the drawer takes the members of its address. */
export type Routes = { [name: string]: { [name: string]: unknown } | undefined };
export type NavigationRef = NavigationContainerRefWithCurrent<Routes>;

/** Lets the core and the chat screens move by in-app addresses. */
export function MobileNavigationProvider({
  navigationRef,
  children,
}: {
  navigationRef: NavigationRef;
  children?: ReactNode;
}) {
  const connection = useContext(SessionContext);
  const navigation = useMemo(
    () => ({
      push(path: string) {
        if (!navigationRef.isReady()) return false;
        const { route: place, params } = parsePath(path);
        const route = screen_at(connection.routes, place) ?? place;
        // A name that no screen has leaves the navigation where it is.
        if (!route || !navigationRef.getRootState()?.routeNames.includes(route)) return false;
        navigationRef.navigate(route, params);
        return true;
      },
    }),
    [connection, navigationRef],
  );
  return <NavigationContext.Provider value={navigation}>{children}</NavigationContext.Provider>;
}
