import type { NavigationContainerRefWithCurrent } from '@react-navigation/native';
import { type ReactNode, useMemo } from 'react';
import { NavigationContext } from '../../../core';
import { parsePath } from './paths';

/** Every screen of the drawer takes the members of its address. */
export type Routes = Record<string, Record<string, unknown> | undefined>;
export type NavigationRef = NavigationContainerRefWithCurrent<Routes>;

/** Lets the core and the chat screens move by in-app addresses. */
export function MobileNavigationProvider({
  navigationRef,
  children,
}: {
  navigationRef: NavigationRef;
  children?: ReactNode;
}) {
  const navigation = useMemo(
    () => ({
      push(path: string) {
        if (!navigationRef.isReady()) return false;
        const { route, params } = parsePath(path);
        // A name that no screen has leaves the navigation where it is.
        if (!route || !navigationRef.getRootState()?.routeNames.includes(route)) return false;
        navigationRef.navigate(route, params);
        return true;
      },
    }),
    [navigationRef],
  );
  return <NavigationContext.Provider value={navigation}>{children}</NavigationContext.Provider>;
}
