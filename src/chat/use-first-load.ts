import { useEffect, useRef, useState } from 'react';

/**
 * Whether nothing has been read yet of what `key` names. Lists are read again and again: an empty one must not
 * flicker each time.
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
