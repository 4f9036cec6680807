import type { NavigationRef } from './navigation-provider';

/** On the phone the navigator listens to the back key by itself. */
export function useBackKey(_navigationRef: NavigationRef) {}
