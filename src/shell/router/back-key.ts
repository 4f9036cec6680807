import type { NavigationRef } from './navigation-provider';

/** Does nothing here: on the phone the navigator itself listens to the back key. */
export function useBackKey(_navigationRef: NavigationRef) {}
