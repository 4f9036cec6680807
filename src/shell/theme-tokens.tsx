import { observer } from 'mobx-react-lite';
import { type ReactNode, useContext } from 'react';
import { ThemeContext } from '../../core';
import { type ThemeValues, ThemeValuesContext } from '../ui';

/** The colours until the server's theme is loaded. */
export const built_in_theme: ThemeValues = {
  primary: '#195fc7',
  secondary: '#dc004e',
  light_selected: 'rgba(127,197,255,.3)',
};

/** Passes the server's theme to the UI kit. */
export const ThemeTokens = observer(({ children }: { children?: ReactNode }) => {
  const theme = useContext(ThemeContext);
  return (
    <ThemeValuesContext.Provider value={theme?.values ?? built_in_theme}>
      {children}
    </ThemeValuesContext.Provider>
  );
});
