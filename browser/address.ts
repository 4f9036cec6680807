import { useEffect, useMemo, useState } from 'react';
import type { Navigation } from '../core/session/contexts';

const here = () => window.location.pathname + window.location.search;

/** The page's address. `visit` grows with every step, also to the same address. */
export function useAddress() {
  const [{ address, visit }, set_place] = useState({ address: here(), visit: 0 });
  const go = () => set_place(({ visit }) => ({ address: here(), visit: visit + 1 }));
  useEffect(() => {
    window.addEventListener('popstate', go);
    return () => window.removeEventListener('popstate', go);
  }, []);
  const navigation: Navigation = useMemo(
    () => ({
      push(path) {
        window.history.pushState(null, '', path);
        go();
      },
    }),
    [],
  );
  return { address, visit, navigation };
}

/** Links from outside may hold a "%" that stands for itself. */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** "/Sales?id==;7" names a route, or a view by its id, and may search for one record. */
export function read_address(address: string): { name: string; record_id?: number } {
  const [path = '', query = ''] = address.split('?');
  const [, id] = /(?:^|&)id==;(\d+)/.exec(decode(query)) ?? [];
  return { name: decode(path.slice(1)), ...(id && { record_id: Number(id) }) };
}
