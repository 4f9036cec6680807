import { useEffect } from 'react';
import { on_back } from '../../host/back';
import type { NavigationRef } from './navigation-provider';

/** Escape goes back through the visited screens, as the back key does on a phone. */
export function useBackKey(navigationRef: NavigationRef) {
  useEffect(
    () =>
      on_back(() => {
        if (!navigationRef.isReady() || !navigationRef.canGoBack()) return false;
        navigationRef.goBack();
        return true;
      }),
    [navigationRef],
  );
}
