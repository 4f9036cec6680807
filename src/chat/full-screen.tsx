import type { ReactNode } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useTranslate } from '../hooks/translate';
import { IconButton, Overlay, spacing, typography, useTokens } from '../ui';

interface FullScreenProps {
  title: string;
  /** A cross for a window above a conversation, an arrow for the conversation itself. */
  icon?: 'close' | 'arrow-back';
  /** Shown in the bar, after the title. */
  tools?: ReactNode;
  onClose: () => void;
  children: ReactNode;
}

/** A window that covers the whole app. */
export function FullScreen({ title, icon = 'close', tools, onClose, children }: FullScreenProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const { height } = useWindowDimensions();
  return (
    <Overlay open label={title} onBack={onClose} animation="slide">
      <View style={{ width: '100%', height, maxHeight: '100%' }}>
        <View style={[styles.ground, { backgroundColor: colors.surface.default }]} />
        <View style={[styles.header, { borderColor: colors.border.subtle }]}>
          <IconButton
            name={icon}
            color="primary"
            label={translate(icon === 'close' ? 'Close' : 'Back')}
            onPress={onClose}
          />
          <Text role="heading" style={[typography.title, { color: colors.text.primary }]}>
            {title}
          </Text>
          {tools}
        </View>
        {children}
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  // The window ends at the phone's system bars. Its background must go on below them.
  ground: { position: 'absolute', top: 0, right: -100, bottom: -100, left: -100 },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 56,
    paddingHorizontal: spacing.sm,
    borderBottomWidth: 1,
  },
});
