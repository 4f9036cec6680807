import { observer } from 'mobx-react-lite';
import { ScrollView, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import type { DialogProps } from '../../../core';
import { HtmlFrame } from '../../host/html-frame';
import {
  Button,
  elevation,
  Overlay,
  palette,
  radii,
  spacing,
  type ThemeValues,
  ThemeValuesContext,
  typography,
} from '../../ui';

const widest = 560;

/** One queued dialog. It closes only through its buttons. */
export const ConfirmationDialogNative = observer(
  ({ dialog, theme }: DialogProps & { theme?: { values: ThemeValues } }) => {
    const { height, width } = useWindowDimensions();
    return (
      <ThemeValuesContext.Provider value={theme?.values}>
        <Overlay open align="top" label={dialog.html ? undefined : dialog.message}>
          <View
            style={[
              styles.panel,
              { marginTop: height * 0.3, maxHeight: height * 0.65 },
              width > widest && styles.card,
            ]}
          >
            {/* However long the message is, the buttons stay in reach: nothing else closes the dialog. */}
            <ScrollView style={styles.scroll}>
              {dialog.html ? (
                <HtmlFrame html={dialog.message} />
              ) : (
                <Text style={styles.message}>{dialog.message}</Text>
              )}
            </ScrollView>
            <View style={styles.buttons}>
              {dialog.actions.map(({ name, color, callback }, place) => (
                <Button
                  key={place}
                  title={name}
                  // One without a colour stands back beside others.
                  variant={
                    color === 'disabled'
                      ? 'transparent'
                      : color || (dialog.actions.length > 1 ? 'transparent_border' : undefined)
                  }
                  style={styles.button}
                  onPress={() =>
                    void dialog
                      .callbackWrapper(callback)
                      .catch(error => console.error('A dialog action failed', error))
                  }
                />
              ))}
            </View>
          </View>
        </Overlay>
      </ThemeValuesContext.Provider>
    );
  },
);

const styles = StyleSheet.create({
  card: { borderRadius: radii.lg },
  panel: {
    width: '100%',
    maxWidth: widest,
    minHeight: 100,
    padding: 20,
    gap: spacing.xl,
    backgroundColor: palette.white,
    ...elevation.high,
  },
  scroll: { flexGrow: 0, flexShrink: 1 },
  message: { ...typography.body, color: palette.gray900 },
  buttons: { flexDirection: 'row', gap: spacing.sm },
  button: { flex: 1 },
});
