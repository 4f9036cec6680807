import { useContext } from 'react';
import { NavigationContext } from '../../core';
import { openExternal } from '../host/links';

/** Opens what a message links to: the app's own addresses here, all others outside. */
export function useOpenLink(): (url?: string | null) => void {
  const navigation = useContext(NavigationContext);
  return url => {
    if (!url) return;
    if (/^\/(?!\/)/.test(url)) navigation.push(url);
    else void openExternal(url);
  };
}
