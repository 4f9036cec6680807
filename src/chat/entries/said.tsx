import { StyleSheet, Text, View } from 'react-native';
import { spacing, typography, useTokens } from '../../ui';
import { PressableText } from '../../ui/pressable';
import { LongText } from '../long-text';
import { CopyButton } from '../parts';
import { TimeOf } from '../time-marks';
import { useOpenLink } from '../use-open-link';

/** A web address, without the punctuation of the sentence around it. */
const address = /(https?:\/\/[^\s<>"]*[^\s<>".,;:!?)\]'])/;

function WithLinks({ text }: { text: string }) {
  const { colors } = useTokens();
  const open = useOpenLink();
  // Every second part is an address.
  return text.split(address).map((part, place) =>
    place % 2 ? (
      <PressableText
        key={place}
        role="link"
        onPress={() => open(part)}
        style={{ color: colors.text.link, textDecorationLine: 'underline' }}
      >
        {part}
      </PressableText>
    ) : (
      part
    ),
  );
}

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
  const words = (
    <LongText text={text ?? ''}>
      {part => (
        <Text selectable style={[typography.body, { color: colors.text.primary }]}>
          <WithLinks text={part} />
        </Text>
      )}
    </LongText>
  );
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
  // Not `flex: 1`: on phones, the bubble of a short message would then have no room for the name.
  name: { ...typography.labelSmall, fontWeight: '600', flexGrow: 1, flexShrink: 1 },
});
