import { useContext } from 'react';
import { NavigationContext } from '../../core';
import { openExternal } from '../host/links';
import { is_own_path } from '../shell/router/link-opener';

/** Opens what a message links to: the app's own addresses here, all others outside. */
export function useOpenLink(): (url?: string | null) => void {
  const navigation = useContext(NavigationContext);
  return url => {
    if (url && is_own_path(url)) navigation.push(url);
    else if (url) void openExternal(url);
  };
}
