import { NavigationContainer } from '@react-navigation/native';
import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { reaction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useMemo } from 'react';
import { StatusBar, StyleSheet, View } from 'react-native';
import { SafeAreaInsetsContext, useSafeAreaInsets } from 'react-native-safe-area-context';
import { NavigationContext, NotificationContext, SessionContext, ThemeContext } from '../../../core';
import { default_theme } from '../../../core/session/theme/theme';
import { sign_out } from '../../../core/session/unsaved-work';
import { nativeChatFileHandler } from '../../chat/file-handler';
import { useReconnect } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import {
  Button,
  clear_toasts,
  EmptyState,
  ErrorState,
  LoadingIndicator,
  leave_toasts_behind,
  palette,
} from '../../ui';
import { ConfirmationDialogNative } from '../notices/dialog';
import { SnackBarNative } from '../notices/snack';
import { EmailAuth } from '../sign-in/email-auth';
import { LoginView } from '../sign-in/login-view';
import { useBackKey } from './back-key';
import { DrawerRoutes } from './drawer-routes';
import { link_opener } from './link-opener';
import type { NavigationRef } from './navigation-provider';

const Stack = createNativeStackNavigator();

/** In ms: how long the app waits for the server's theme before it uses its own colours. */
const theme_patience = 6000;

function useHostCallbacks() {
  const connection = useContext(SessionContext);
  const notifications = useContext(NotificationContext);
  const theme = useContext(ThemeContext);
  const navigation = useContext(NavigationContext);

  useEffect(() => {
    notifications.setSnackComponent(SnackBarNative);
    connection.fileHandler = nativeChatFileHandler(text => connection.locale?.translate(text) ?? text);
    connection.linkOpener = link_opener(navigation);
    const stops = [
      reaction(
        () => theme.values,
        values => notifications.setDialogComponent(ConfirmationDialogNative, { theme: { values } }),
        { fireImmediately: true },
      ),
      reaction(
        () => connection.routes,
        routes => connection.setRouter({ routes: routes ?? [] }),
        { fireImmediately: true },
      ),
      reaction(
        () => connection.status,
        status => {
          clear_toasts();
          if (status === true && theme.default) void theme.getTheme();
        },
        { fireImmediately: true },
      ),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [connection, notifications, theme, navigation]);
}

const Loading = () => (
  <View style={styles.fill}>
    <LoadingIndicator spinner spinner_color={default_theme.primary} style={styles.clear} />
  </View>
);

const SignIn = observer(() => {
  const connection = useContext(SessionContext);
  return (
    <Stack.Navigator screenOptions={{ headerShown: false, contentStyle: { backgroundColor: palette.white } }}>
      {connection.auth_proxy ? <Stack.Screen name="EmailAuth" component={EmailAuth} /> : null}
      <Stack.Screen name="Login" component={LoginView} />
    </Stack.Navigator>
  );
});

/** Shown when the session's menu is empty or could not be loaded, with buttons to try again and to sign out. */
const NoMenu = observer(() => {
  const connection = useContext(SessionContext);
  const translate = useTranslate();
  const retry = {
    title: translate('Try again'),
    onPress: () => void connection.retry_opening(),
  };
  useReconnect(() => connection.opening_failed && connection.retry_opening());
  const way_out = (
    <Button title={translate('Sign out')} variant="transparent" onPress={() => sign_out(connection)} />
  );
  if (connection.opening_failed)
    return (
      <ErrorState
        icon="cloud-off"
        title={translate("The menu couldn't be loaded")}
        message={translate('Check your connection and try again.')}
        action={retry}
      >
        {way_out}
      </ErrorState>
    );
  return (
    <EmptyState
      icon="menu-open"
      title={translate('Nothing here for you yet')}
      message={translate('Your user has no menu on this server. Ask your administrator for access.')}
      action={retry}
    >
      {way_out}
    </EmptyState>
  );
});

const Content = observer(() => {
  const connection = useContext(SessionContext);
  if (connection.status === false) return <SignIn />;
  if (connection.routes.length) return <DrawerRoutes />;
  return connection.opening_failed || connection.routes_loaded ? <NoMenu /> : <Loading />;
});

/** Shows what the session's state calls for: the sign-in forms, a loading indicator, or the drawer. */
export const Router = observer(({ navigationRef }: { navigationRef: NavigationRef }) => {
  const theme = useContext(ThemeContext);
  useHostCallbacks();
  useBackKey(navigationRef);
  useEffect(() => {
    const timer = setTimeout(() => theme.ready || theme.setReady(true), theme_patience);
    return () => clearTimeout(timer);
  }, [theme]);
  const insets = useSafeAreaInsets();
  const below_bar = useMemo(() => ({ ...insets, top: 0 }), [insets]);
  if (!theme.ready) return <Loading />;
  // Phones draw the status bar over the app, so the app must paint its background.
  return (
    <>
      <StatusBar barStyle="light-content" />
      <View style={{ height: insets.top, backgroundColor: theme.values.primary }} />
      <SafeAreaInsetsContext.Provider value={below_bar}>
        <NavigationContainer ref={navigationRef} onStateChange={leave_toasts_behind}>
          <Content />
        </NavigationContainer>
      </SafeAreaInsetsContext.Provider>
    </>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1, backgroundColor: palette.white },
  clear: { backgroundColor: 'transparent' },
});
