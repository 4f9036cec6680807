/*
 * Small pieces that chat entries are built from: a monospace font name, a progress wheel, a copy
 * button, a header line and a coloured label. They hold no state. Colours come from the design
 * tokens or from the caller, and what a copy button does is up to the onPress it is given.
 * EntryHeader puts the copy button together with the time.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, Platform, StyleSheet, Text, View } from 'react-native';
import { useTranslate } from '../hooks/translate';
import { Icon, IconButton, type IconProps, spacing, to_edge, typography, useTokens } from '../ui';
import { TimeOf } from './time-marks';

/**
 * Only the web accepts a list with a fallback; a native font family is a single name.
 */
export const mono = Platform.select({ ios: 'Courier', default: 'monospace', web: 'Courier, monospace' });

/** A progress wheel of the size of an icon. */
export const Spinner = ({ color, size = 16 }: { color?: string; size?: number }) => {
  const { colors } = useTokens();
  // The wheel is scaled from a base of 20, so size 16 gives 0.8. A transform doesn't change the
  // space that an element takes up, so the outer box has to set the size.
  return (
    <View style={{ width: size, height: size, alignItems: 'center', justifyContent: 'center' }}>
      <ActivityIndicator
        size="small"
        color={color ?? colors.state.warning.border}
        style={{ transform: [{ scale: size / 20 }] }}
      />
    </View>
  );
};

/**
 * The margin is computed from the same 16 as the icon's size, so the two have to change together.
 */
export const CopyButton = ({ onPress }: { onPress: () => void }) => {
  const translate = useTranslate();
  return (
    <IconButton
      name="content-copy"
      size={16}
      color="muted"
      label={translate('Copy')}
      containerStyle={{ margin: to_edge(16) }}
      onPress={onPress}
    />
  );
};

/** The first line of an entry: its author, its time, and a button that copies its text. */
export const EntryHeader = ({
  icon,
  label,
  timestamp,
  onCopy,
}: {
  icon?: IconProps['name'];
  label?: string;
  timestamp?: string;
  onCopy?: () => void;
}) => {
  const { colors } = useTokens();
  // The label is drawn even if it is undefined: it takes the free width and so keeps the time and
  // the copy button at the far end.
  return (
    <View style={styles.header}>
      {icon ? <Icon name={icon} size={14} color={colors.text.muted} /> : null}
      <Text numberOfLines={1} style={[styles.label, { color: colors.text.muted }]}>
        {label}
      </Text>
      <TimeOf timestamp={timestamp} />
      {onCopy ? <CopyButton onPress={onCopy} /> : null}
    </View>
  );
};

/** A short label on a coloured background. */
export const Pill = ({ bg, fg, children }: { bg: string; fg: string; children: ReactNode }) => (
  <View style={[styles.pill, { backgroundColor: bg }]}>
    <Text numberOfLines={1} style={[styles.pill_text, { color: fg }]}>
      {children}
    </Text>
  </View>
);

/**
 * The pill doesn't shrink, so a long name beside it is what gets cut. Its radius exceeds half its
 * height, which makes the ends round.
 */
const styles = StyleSheet.create({
  header: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, minHeight: 18 },
  label: { ...typography.labelSmall, fontWeight: '600', flex: 1 },
  pill: { borderRadius: 999, paddingHorizontal: spacing.sm, paddingVertical: 2, flexShrink: 0 },
  pill_text: { ...typography.caption, fontWeight: '600' },
});
