import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { radii, spacing, useTokens } from '../../ui';

export type CardTone = 'info' | 'success' | 'warning' | 'error';

/** The coloured frame of an entry that the user has to answer, or has answered. */
export function Card({ tone, children }: { tone: CardTone; children: ReactNode }) {
  const { bg, border } = useTokens().colors.state[tone];
  return <View style={[styles.card, { backgroundColor: bg, borderColor: border }]}>{children}</View>;
}

export const card_styles = StyleSheet.create({
  actions: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-end', gap: spacing.sm },
  row: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  input: {
    flex: 1,
    minWidth: 120,
    minHeight: 40,
    // Phone browsers zoom into text fields with letters smaller than 16 points.
    fontSize: 16,
    borderWidth: 1,
    borderRadius: radii.md,
    paddingHorizontal: spacing.md,
    paddingVertical: spacing.sm,
  },
});

const styles = StyleSheet.create({
  card: { borderLeftWidth: 4, borderRadius: radii.md, padding: spacing.md, gap: spacing.md },
});
