import { createContext } from 'react';

/** Lets any component return to the choice of server. */
export const MobileServerContext = createContext<{ changeServer(): unknown }>({
  changeServer: () => undefined,
});
