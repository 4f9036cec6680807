/*
 * Shows alerts in the browser one at a time, from a queue that the whole module shares. `alert`
 * adds a message at the end, and `AlertLayer` observes the queue and draws the first one. Closing
 * it removes it, which brings up the next. Messages added before the layer is mounted wait in the
 * queue.
 */
import { observable, runInAction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type AlertButton, StyleSheet, Text, View } from 'react-native';
import { Button, elevation, Overlay, palette, radii, spacing, typography } from '../ui';

interface Message {
  title: string;
  message?: string;
  buttons: AlertButton[];
}

/**
 * Oldest first. Messages are stored as plain objects, so only adding or removing one draws the
 * layer again.
 */
const messages = observable.array<Message>([], { deep: false });

/** Browsers have no system dialog with custom buttons, so `AlertLayer` at the app's root draws these. */
export function alert(title: string, message?: string, buttons: AlertButton[] = [{ text: 'OK' }]) {
  runInAction(() => messages.push({ title, message, buttons }));
}

export const AlertLayer = observer(() => {
  const shown = messages[0];
  if (!shown) return null;
  const close = (button?: AlertButton) => {
    // The message leaves the queue before the button's handler runs, so an alert that the handler
    // opens lines up behind those already waiting.
    runInAction(() => messages.shift());
    button?.onPress?.();
  };
  // Dismissing the overlay counts as pressing this button. Without one, as with the default 'OK',
  // the message closes and no handler runs.
  const cancel = shown.buttons.find(({ style }) => style === 'cancel');
  return (
    <Overlay open label={shown.title} onClose={() => close(cancel)}>
      <View style={styles.card}>
        <Text role="heading" style={styles.title}>
          {shown.title}
        </Text>
        {shown.message ? <Text style={styles.message}>{shown.message}</Text> : null}
        <View style={styles.buttons}>
          {shown.buttons.map((button, place) => (
            <Button
              key={place}
              title={button.text}
              variant={
                button.style === 'cancel' ? 'off' : button.style === 'destructive' ? 'warning' : 'transparent'
              }
              onPress={() => close(button)}
            />
          ))}
        </View>
      </View>
    </Overlay>
  );
});

const styles = StyleSheet.create({
  card: {
    width: '85%',
    maxWidth: 400,
    padding: spacing.xl,
    gap: spacing.md,
    borderRadius: radii.xl,
    backgroundColor: palette.white,
    ...elevation.high,
  },
  title: { ...typography.title, color: palette.gray900 },
  message: { ...typography.body, color: palette.gray700 },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-end', gap: spacing.sm },
});
