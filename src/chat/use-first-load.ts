import { useEffect, useRef, useState } from 'react';

/**
 * True until the list that `key` stands for has been loaded once. Later polls don't count, so that an empty
 * list doesn't flicker at each of them.
 */
export function useFirstLoad(loading: boolean, key: unknown): boolean {
  const was_loading = useRef(false);
  const [read, set_read] = useState<{ key: unknown }>();
  useEffect(() => {
    if (was_loading.current && !loading) set_read({ key });
    was_loading.current = loading;
  }, [loading, key]);
  return read?.key !== key;
}
