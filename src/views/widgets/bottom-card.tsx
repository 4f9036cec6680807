import type { ReactNode } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import {
  elevation,
  fills_row,
  IconButton,
  Overlay,
  radii,
  ScrollView,
  spacing,
  typography,
  useTokens,
} from '../../ui';

interface Props {
  open: boolean;
  title?: string;
  /** The card's name for screen readers, if it has no title. */
  label?: string;
  onClose(): void;
  children: ReactNode;
}

/** In points: minimum height of the card. In landscape, half of the window would show only the title of a menu. */
const least_height = 320;

/** A card at the lower edge of the screen, with the menu, the help or the files of a field. */
export function BottomCard({ open, title, label, onClose, children }: Props) {
  const { colors } = useTokens();
  const { height } = useWindowDimensions();
  const translate = useTranslate();
  return (
    <Overlay open={open} onClose={onClose} animation="slide" align="bottom" label={title ?? label}>
      <View
        style={[
          styles.card,
          {
            maxHeight: Math.max(height / 2, least_height),
            backgroundColor: colors.surface.raised,
            borderColor: colors.border.default,
          },
        ]}
      >
        <View style={styles.head}>
          <IconButton name="close" size={25} color="warning" label={translate('Close')} onPress={onClose} />
          <Text
            role={title ? 'heading' : undefined}
            numberOfLines={2}
            style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}
          >
            {title}
          </Text>
        </View>
        <ScrollView style={styles.scroll} contentContainerStyle={styles.content}>
          {children}
        </ScrollView>
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  card: {
    width: '80%',
    maxWidth: 560,
    marginBottom: spacing.md,
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: radii.lg,
    overflow: 'hidden',
    ...elevation.high,
    elevation: 20,
  },
  head: { flexDirection: 'row', alignItems: 'center', paddingRight: spacing.md, paddingVertical: spacing.xs },
  title: { ...fills_row, fontStyle: 'italic' },
  scroll: { flexGrow: 0, flexShrink: 1 },
  content: { paddingHorizontal: spacing.md, paddingBottom: spacing.md },
});
