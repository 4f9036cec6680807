/*
 * Loads the sign-in form from the server and shows it below the logo. `LoginView` owns the `Login`
 * model and starts a load whenever the connection has a new address. `Form` only follows the
 * model's state: an error with a retry, a spinner, or the form itself, whose submit calls `go_on`.
 */
import { reaction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Login, SessionContext, ThemeContext } from '../../../core';
import { default_theme } from '../../../core/session/theme/theme';
import { useReconnect } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { ErrorState, LoadingIndicator } from '../../ui';
import { View_ } from '../view-host/view';
import { ImageHeader } from './image-header';
import { SignInPage } from './page';

const Form = observer(({ login }: { login: Login }) => {
  const theme = useContext(ThemeContext);
  const translate = useTranslate();
  // Loads again by itself when the connection returns, but only after a failure. A form that the
  // user is filling in isn't replaced.
  useReconnect(() => login.load_failed && login.loadLoginView());
  // Tested before `screen`: after a failed first load there may be no screen, and the spinner
  // below would then hide the error.
  if (login.load_failed)
    return (
      <ErrorState
        icon="cloud-off"
        title={translate("The sign-in form couldn't be loaded")}
        message={translate('Check your connection and try again.')}
        action={{ title: translate('Try again'), onPress: () => login.loadLoginView() }}
      />
    );
  if (!login.screen || !theme.ready)
    return <LoadingIndicator spinner spinner_color={default_theme.primary} style={styles.clear} />;
  return (
    <View_
      screen={login.screen}
      hide_action_bar
      view_props={{ disableAnimation: true, onSubmit: () => login.go_on() }}
    />
  );
});

/** The sign-in page, with the form that the server describes. */
export const LoginView = observer(() => {
  const connection = useContext(SessionContext);
  const theme = useContext(ThemeContext);
  const [login] = useState(() => new Login(connection));

  // `fireImmediately` covers an address that is already set at mounting. Without one nothing is
  // loaded until it arrives. The effect returns the reaction's disposer, so an unmounted page no
  // longer starts loads.
  useEffect(
    () =>
      reaction(
        () => connection.api_path,
        path => path && login.loadLoginView(),
        { fireImmediately: true },
      ),
    [connection, login],
  );

  return (
    <SignInPage>
      <ImageHeader logo={theme.logo} height={200} />
      <View style={styles.fill}>
        <Form login={login} />
      </View>
    </SignInPage>
  );
});

const styles = StyleSheet.create({
  // Height of a form with two fields and a button.
  fill: { flexGrow: 1, flexShrink: 1, flexBasis: 250 },
  clear: { backgroundColor: 'transparent' },
});
