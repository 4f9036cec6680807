import type { NavigationContainerRefWithCurrent } from '@react-navigation/native';
import { type ReactNode, useContext, useMemo } from 'react';
import { NavigationContext, SessionContext } from '../../../core';
import { screen_at } from '../../../core/session/navigation/screen-names';
import { parsePath } from './paths';

/** Each screen of the drawer receives the query parameters of its address. */
export type Routes = { [name: string]: { [name: string]: unknown } | undefined };
export type NavigationRef = NavigationContainerRefWithCurrent<Routes>;

/** Lets the core and the chat screens navigate by in-app addresses. */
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
        // The navigator would ignore an unknown name, so report it.
        if (!route || !navigationRef.getRootState()?.routeNames.includes(route)) return false;
        navigationRef.navigate(route, params);
        return true;
      },
    }),
    [connection, navigationRef],
  );
  return <NavigationContext.Provider value={navigation}>{children}</NavigationContext.Provider>;
}
