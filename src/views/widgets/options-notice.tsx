/*
 * Shows a line of text in place of options that aren't there yet. The status picks between loading
 * and failure, and after a failure the connection picks the reason.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import { useTranslate } from '../../hooks/translate';
import { Button, spacing, typography, useTokens } from '../../ui';
import type { OptionsStatus } from './use-options';

interface Props {
  field: Field;
  status: OptionsStatus;
  load_again(): void;
}

/** Shown while options are loading, or with a button to try again when that failed. */
export const OptionsNotice = observer(({ field, status, load_again }: Props) => {
  const translate = useTranslate();
  const { colors } = useTokens();
  // Without a layout screen this is false, so a failure gets the general text.
  const is_offline = !!field.layout_screen?.connection.offline_mode;
  const failure = is_offline
    ? 'You are offline, and this list is not on this device.'
    : "The list couldn't be read.";
  // Every other status reads as loading, so callers leave the notice out once the options are
  // ready, as `LinkRadioSelection` does.
  const failed = status === 'failed';
  return (
    <View role={failed ? 'alert' : undefined} style={styles.notice}>
      <Text style={[typography.body, styles.words, { color: colors.text.muted }]}>
        {translate(failed ? failure : 'Loading...')}
      </Text>
      {failed ? (
        <Button size="sm" variant="transparent" title={translate('Try again')} onPress={load_again} />
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  notice: { alignItems: 'center', gap: spacing.sm, padding: spacing.md },
  words: { textAlign: 'center' },
});
