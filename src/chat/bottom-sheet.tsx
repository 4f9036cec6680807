import type { ReactNode } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useTranslate } from '../shell/translate';
import { elevation, IconButton, Overlay, radii, spacing, typography, useTokens } from '../ui';

interface BottomSheetProps {
  open: boolean;
  /** Read by screen readers, and shown where there is no header. */
  title: string;
  header?: ReactNode;
  /** The share of the window's height that it may take, or takes with `full`. */
  height?: number;
  full?: boolean;
  onClose: () => void;
  children: ReactNode;
}

/** A card that slides up from the foot of the window. */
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
      <View
        style={[
          styles.sheet,
          { backgroundColor: colors.surface.raised, maxHeight: limit },
          full && { height: limit },
        ]}
      >
        <View style={[styles.header, { borderColor: colors.border.subtle }]}>
          {header ?? (
            <Text role="heading" numberOfLines={1} style={[styles.title, { color: colors.text.primary }]}>
              {title}
            </Text>
          )}
          <IconButton name="close" color="muted" label={translate('Close')} onPress={onClose} />
        </View>
        {children}
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  sheet: {
    width: '100%',
    maxWidth: 640,
    flexShrink: 1,
    borderTopLeftRadius: radii.xl,
    borderTopRightRadius: radii.xl,
    overflow: 'hidden',
    ...elevation.high,
  },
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
