import { useContext } from 'react';
import { NavigationContext, SessionContext } from '../../core';
import { tell_dead_link } from '../../core/agents/view-links';
import { open_external } from '../host/links';
import { is_own_path } from '../shell/router/link-opener';

/** Returns a function that opens a link of a message: inside the app if it leads there, else outside. */
export function useOpenLink(): (url?: string | null) => void {
  const navigation = useContext(NavigationContext);
  const connection = useContext(SessionContext);
  return url => {
    if (url && is_own_path(url)) {
      if (navigation.push(url) === false) tell_dead_link(connection);
    } else if (url) void open_external(url);
  };
}
