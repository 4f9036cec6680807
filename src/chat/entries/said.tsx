import { StyleSheet, Text, View } from 'react-native';
import { spacing, typography, useTokens } from '../../ui';
import { PlainText } from '../long-text';
import { CopyButton } from '../parts';
import { TimeOf } from '../time-marks';

/** The text of a person's message, below the author's name and the time if `name` is given. */
export function Said({
  name,
  ink,
  text,
  timestamp,
  onCopy,
}: {
  name?: string;
  ink: string;
  text?: string | null;
  timestamp?: string;
  onCopy: () => void;
}) {
  const { colors } = useTokens();
  const words = <PlainText text={text} style={[typography.body, { color: colors.text.primary }]} />;
  if (!name)
    return (
      <View style={[styles.row, styles.top]}>
        <View style={styles.words}>{words}</View>
        <CopyButton onPress={onCopy} />
      </View>
    );
  return (
    <>
      <View style={styles.row}>
        <Text numberOfLines={1} style={[styles.name, { color: ink }]}>
          {name}
        </Text>
        <TimeOf timestamp={timestamp} />
        <CopyButton onPress={onCopy} />
      </View>
      {words}
    </>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
  top: { alignItems: 'flex-start' },
  words: { flexGrow: 1, flexShrink: 1 },
  name: { ...typography.labelSmall, fontWeight: '600', flex: 1 },
});
