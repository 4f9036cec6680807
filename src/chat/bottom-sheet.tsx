import type { ReactNode } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useTranslate } from '../hooks/translate';
import { EdgeSheet, IconButton, Overlay, spacing, typography, useTokens } from '../ui';

interface BottomSheetProps {
  open: boolean;
  /** Announced by screen readers, and shown if there is no `header`. */
  title: string;
  header?: ReactNode;
  /** The maximum height, as a share of the window's height. With `full`, the sheet always has this height. */
  height?: number;
  full?: boolean;
  onClose: () => void;
  children: ReactNode;
}

/** A card that slides up from the bottom of the window. */
export function BottomSheet({
  open,
  title,
  header,
  height = 0.7,
  full,
  onClose,
  children,
}: BottomSheetProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const window = useWindowDimensions();
  const limit = window.height * height;
  return (
    <Overlay open={open} onClose={onClose} animation="slide" align="bottom" label={title}>
      <EdgeSheet style={[{ maxHeight: limit }, full && { height: limit }]}>
        <View style={[styles.header, { borderColor: colors.border.subtle }]}>
          {header ?? (
            <Text role="heading" numberOfLines={1} style={[styles.title, { color: colors.text.primary }]}>
              {title}
            </Text>
          )}
          <IconButton name="close" color="muted" label={translate('Close')} onPress={onClose} />
        </View>
        {children}
      </EdgeSheet>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    minHeight: 56,
    paddingLeft: spacing.lg,
    paddingRight: spacing.sm,
    paddingVertical: spacing.sm,
    borderBottomWidth: 1,
  },
  title: { ...typography.title, flex: 1 },
});
