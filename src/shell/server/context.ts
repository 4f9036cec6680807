import { createContext } from 'react';

/** The one way back to the choice of server. Outside the app's tree it does nothing. */
export const MobileServerContext = createContext<{ changeServer(): unknown }>({
  changeServer: () => undefined,
});
