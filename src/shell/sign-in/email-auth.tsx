/*
 * Turns an e-mail into a server and then moves on to the sign-in form. The `PreLogin` model holds
 * the typed e-mail, the hosts to choose from and whether their list is open. The button and a
 * choice from the list both run through `find_server`, which goes to `Login` only if the step
 * returns something truthy. Otherwise the user stays here, with the list of hosts open if the
 * model asks for it.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useState } from 'react';
import { StyleSheet, TextInput, View } from 'react-native';
import { PreLogin, SessionContext, ThemeContext } from '../../../core';
import { default_theme } from '../../../core/session/theme/theme';
import { useTranslate } from '../../hooks/translate';
import { Button, fills_row, LoadingIndicator, no_outline, palette, spacing } from '../../ui';
import { FieldWrapper } from '../../views/widgets/field-wrapper';
import { SelectionList } from '../../views/widgets/selection-list';
import { ImageHeader } from './image-header';
import { SignInPage } from './page';

/**
 * Describes the input in the form that `FieldWrapper` takes. The input belongs to no record, so
 * the wrapper gets an empty one.
 */
const email_field = { name: 'email', description: 'E-Mail', type: 'char' };

/** Finds the user's server by their e-mail. Shown when an authentication proxy is configured. */
export const EmailAuth = observer(({ navigation }: { navigation: { navigate(name: string): void } }) => {
  const connection = useContext(SessionContext);
  const theme = useContext(ThemeContext);
  const translate = useTranslate();
  // The initializer runs once per mount. A model made directly in the render would lose the typed
  // e-mail with the next render.
  const [model] = useState(() => new PreLogin(connection));
  const [busy, set_busy] = useState(false);

  async function find_server(work: () => Promise<unknown> | unknown) {
    set_busy(true);
    try {
      // The theme is loaded before the navigation, because the sign-in form isn't shown until
      // `theme.ready`. If either step throws, there is no navigation, and `finally` still removes
      // the spinner.
      if (!(await work())) return;
      await theme.getTheme();
      navigation.navigate('Login');
    } finally {
      set_busy(false);
    }
  }

  return (
    <SignInPage>
      <ImageHeader logo_path height={200} />
      <View style={styles.form}>
        <FieldWrapper field={email_field} record={{}} state_attrs={{ required: true }}>
          <TextInput
            aria-label="E-Mail"
            value={model.email}
            onChangeText={email => model.setEmail(email)}
            keyboardType="email-address"
            autoCapitalize="none"
            autoComplete="off"
            returnKeyType="done"
            style={[styles.input, no_outline]}
          />
        </FieldWrapper>
        <Button
          size="lg"
          title={translate('Ingresar')}
          onPress={() => void find_server(() => model.submit())}
        />
      </View>
      <SelectionList
        open={model.select_host}
        title={translate('Seleccione....')}
        options={model.hosts}
        rec_name="name"
        onClose={() => model.setSelectHost(false)}
        itemCallback={host =>
          void find_server(() => {
            // Closes the list before the host is tried, so it is also gone if that step returns
            // nothing.
            model.setSelectHost(false);
            return model.setActiveHost(host);
          })
        }
      />
      {busy ? <LoadingIndicator spinner spinner_color={default_theme.primary} /> : null}
    </SignInPage>
  );
});

const styles = StyleSheet.create({
  form: { flex: 1, padding: spacing.lg, gap: spacing.lg },
  input: { ...fills_row, fontSize: 16, padding: 0, color: palette.gray900 },
});
