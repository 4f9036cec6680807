/*
 * Draws a row of chips that behaves like a group of radio buttons. It holds no state: a press
 * reports the id through `choose`, and the chip is marked once the parent passes that id back as
 * `chosen`.
 */
import { StyleSheet, Text } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { radii, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

export interface CommentLabel {
  id: number | string;
  name: string;
  color?: string;
}

interface Props {
  labels: readonly CommentLabel[];
  /**
   * Null means that the comment has no label, and marks the first chip.
   */
  chosen: CommentLabel['id'] | null;
  choose(id: CommentLabel['id'] | null): void;
}

/** The labels to choose from for a comment, in one row that scrolls sideways. */
export function LabelChips({ labels, chosen, choose }: Props) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // The extra chip with the id null lets the user take back a choice, since pressing a chosen
  // label again doesn't clear it.
  const chips: { id: CommentLabel['id'] | null; name: string; color?: string }[] = [
    { id: null, name: translate('No label') },
    ...labels,
  ];
  // Taps have to reach the chips while the keyboard is open; otherwise the first one would only
  // close it.
  return (
    <ScrollView
      horizontal
      role="radiogroup"
      keyboardShouldPersistTaps="always"
      showsHorizontalScrollIndicator={false}
      style={styles.row}
      contentContainerStyle={styles.chips}
    >
      {chips.map(({ id, name, color }) => {
        // A strict comparison, so the number 3 doesn't match the string "3". A label's own color
        // always tints its text, but its border only while it is picked.
        const picked = id === chosen;
        return (
          <Pressable
            key={id}
            role="radio"
            aria-label={name}
            aria-checked={picked}
            onPress={() => choose(id)}
            style={[
              styles.chip,
              {
                borderColor: picked ? color || colors.primary : colors.border.default,
                backgroundColor: picked ? colors.lightSelected : undefined,
              },
            ]}
          >
            <Text style={[typography.body, { color: color || colors.text.primary }]}>{name}</Text>
          </Pressable>
        );
      })}
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  row: { flexGrow: 0, flexShrink: 1 },
  chips: { gap: spacing.sm },
  chip: {
    minHeight: 40,
    justifyContent: 'center',
    paddingHorizontal: spacing.lg,
    borderWidth: 1,
    borderRadius: radii.pill,
  },
});
