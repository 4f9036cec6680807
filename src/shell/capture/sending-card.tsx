import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { Button, elevation, Icon, Overlay, radii, spacing, typography, useTokens } from '../../ui';

/** "lost" means that no answer came, so the server may have the file. */
export type SendingFailure = 'refused' | 'lost' | 'offline';

interface Props {
  /** Undefined while the file is being read. */
  name?: string;
  failed: false | SendingFailure;
  retry(): void;
  /** Keeps the file, and sends it when the network is back. */
  later(): void;
  discard(): void;
}

const titles = {
  refused: "The file wasn't sent",
  lost: 'The file may not have arrived',
  offline: 'You are offline',
};
const advice = {
  refused: 'It is kept here. Check your connection and try again.',
  lost: "The server didn't answer, so it may be there already. It is kept here until you discard it.",
  offline: 'The file can be sent by itself as soon as the network is back.',
};

/** Shows a file that is being sent. After a failure the card stays until the file is sent or discarded. */
export function SendingCard({ name, failed, retry, later, discard }: Props) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const title = translate(failed ? titles[failed] : 'Sending the file…');
  return (
    // No `onClose`: a tap beside the card or the back key must not lose the photo.
    <Overlay open label={title}>
      <View style={[styles.card, { backgroundColor: colors.surface.raised }]}>
        <View style={styles.row}>
          {failed ? (
            <Icon name="cloud-off" size={24} color={colors.state.error.fg} />
          ) : (
            <ActivityIndicator color={colors.primary} />
          )}
          <View style={styles.texts}>
            <Text role="heading" style={[typography.title, { color: colors.text.primary }]}>
              {title}
            </Text>
            <Text numberOfLines={2} style={[typography.body, { color: colors.text.secondary }]}>
              {name}
            </Text>
          </View>
        </View>
        {failed ? (
          <>
            <Text role="alert" style={[typography.body, { color: colors.text.secondary }]}>
              {translate(advice[failed])}
            </Text>
            <View style={styles.buttons}>
              <Button title={translate('Discard')} variant="transparent_border" onPress={discard} />
              <Button
                title={translate('Try again')}
                variant={failed !== 'refused' ? 'transparent_border' : undefined}
                onPress={retry}
              />
              {failed !== 'refused' ? <Button title={translate('Send later')} onPress={later} /> : null}
            </View>
          </>
        ) : null}
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  card: {
    width: '85%',
    maxWidth: 400,
    padding: spacing.xl,
    gap: spacing.lg,
    borderRadius: radii.xl,
    ...elevation.high,
  },
  row: { flexDirection: 'row', alignItems: 'center', gap: spacing.lg },
  texts: { flex: 1, gap: spacing.xs },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-end', gap: spacing.sm },
});
