import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import { Button, elevation, Icon, Overlay, radii, spacing, typography, useTokens } from '../../ui';
import { useTranslate } from '../translate';

interface Props {
  /** Absent while the file is being read. */
  name?: string;
  failed: boolean;
  retry(): void;
  discard(): void;
}

/** A file on its way to the server. One that didn't arrive stays here until it is sent or given up. */
export function SendingCard({ name, failed, retry, discard }: Props) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const title = translate(failed ? "The file wasn't sent" : 'Sending the file…');
  return (
    // A tap beside the card or the back key must not lose the photo: only its buttons close it.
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
              {translate('It is kept here. Check your connection and try again.')}
            </Text>
            <View style={styles.buttons}>
              <Button title={translate('Discard')} variant="transparent_border" onPress={discard} />
              <Button title={translate('Try again')} onPress={retry} />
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
