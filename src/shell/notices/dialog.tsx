/*
 * Turns a dialog from the core's queue into a panel with a message and a row of buttons. A plain
 * message, or HTML of only paragraphs and bold words, is drawn as text; other HTML goes to a
 * frame. A press runs the action through the dialog's `callbackWrapper`, and the button is busy
 * for as long as `running` says so for that callback. The theme's values are provided around the
 * panel, so they reach everything drawn in it.
 */
import { observer } from 'mobx-react-lite';
import { useMemo } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import type { DialogProps } from '../../../core';
import { HtmlFrame } from '../../host/html-frame';
import {
  Button,
  elevation,
  Overlay,
  palette,
  radii,
  ScrollView,
  spacing,
  type ThemeValues,
  ThemeValuesContext,
  typography,
} from '../../ui';
import { read_plain_html } from './plain-html';

/**
 * Both the greatest width of the panel and the window width above which it gets round corners. In
 * a narrower window it takes the full width and keeps square ones.
 */
const widest = 560;

/** Shows a queued confirmation dialog. Only its buttons close it. */
export const ConfirmationDialogNative = observer(
  ({ dialog, theme }: DialogProps & { theme?: { values: ThemeValues } }) => {
    // Follows the window when it is turned or resized. The panel takes at most 65% of the height,
    // so 520 in a window of 800.
    const { height, width } = useWindowDimensions();
    const { html, message } = dialog;
    // A plain message becomes one paragraph with one part, so both kinds are drawn the same way.
    // Undefined means that the HTML needs the frame.
    const paragraphs = useMemo(
      () => (html ? read_plain_html(message) : [[{ text: message, bold: false }]]),
      [html, message],
    );
    // The label of the overlay. Parts already carry their own spaces, so only paragraphs are
    // joined with one: "Mark as ", "urgent", "?" and "Now" give "Mark as urgent? Now". A message
    // in a frame gives no label.
    const words = paragraphs?.map(parts => parts.map(({ text }) => text).join('')).join(' ');
    // On a phone, four buttons side by side would break their titles.
    const is_crowded = dialog.actions.length > 3 && width < 480;
    return (
      <ThemeValuesContext.Provider value={theme?.values}>
        <Overlay open interrupts={dialog.interrupts} align="high" label={words}>
          <View style={[styles.panel, { maxHeight: height * 0.65 }, width > widest && styles.card]}>
            {/* A long message scrolls, so that the buttons stay visible: nothing else closes the dialog. */}
            <ScrollView style={styles.scroll} contentContainerStyle={styles.paragraphs}>
              {paragraphs ? (
                paragraphs.map((parts, place) => (
                  <Text key={place} style={styles.message}>
                    {parts.map(({ text, bold }, part) => (
                      <Text key={part} style={bold && styles.bold}>
                        {text}
                      </Text>
                    ))}
                  </Text>
                ))
              ) : (
                <HtmlFrame html={message} />
              )}
            </ScrollView>
            <View style={styles.buttons}>
              {dialog.actions.map(({ name, color, callback }, place) => (
                <Button
                  key={place}
                  title={name}
                  // Beside other buttons, one without a colour gets only a border.
                  variant={
                    color === 'disabled'
                      ? 'transparent'
                      : color || (dialog.actions.length > 1 ? 'transparent_border' : undefined)
                  }
                  busy={callback && dialog.running.get(callback)}
                  style={[styles.button, is_crowded && styles.half]}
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

/**
 * With a basis of 40%, two buttons fit in a row and a third would need 120%, so four wrap into two
 * rows of two and grow to fill them. The message may shrink but not grow, so a short one leaves no
 * gap above the buttons.
 */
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
  paragraphs: { gap: spacing.lg },
  bold: { fontWeight: '700' },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
  button: { flex: 1 },
  half: { flexBasis: '40%' },
});
