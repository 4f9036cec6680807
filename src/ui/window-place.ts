import { createContext } from 'react';

/** True below what the app's root draws over other windows: all that opens from there is drawn over them too. */
export const OverWindowsContext = createContext(false);
