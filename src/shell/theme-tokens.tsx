/*
 * Links two React contexts, so that the UI kit needs no access to the core's theme object.
 */
import { observer } from 'mobx-react-lite';
import { type ReactNode, useContext } from 'react';
import { ThemeContext } from '../../core';
import { default_theme } from '../../core/session/theme/theme';
import { ThemeValuesContext } from '../ui';

/** Passes the server's theme to the UI kit. */
export const ThemeTokens = observer(({ children }: { children?: ReactNode }) => {
  // Without a theme or its values, `default_theme` takes their place.
  const theme = useContext(ThemeContext);
  return (
    <ThemeValuesContext.Provider value={theme?.values ?? default_theme}>
      {children}
    </ThemeValuesContext.Provider>
  );
});
