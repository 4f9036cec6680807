/*
 * Draws the centred placeholders that stand in for content: nothing there, failed, or still
 * loading. All three share one centring wrapper and one set of styles, and take their colours from
 * the current tokens. They keep no state of their own, so the caller decides which one to show and
 * what its button does.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { Button } from './button';
import { Icon, type IconProps } from './icon';
import { spacing, typography, useTokens } from './tokens';

interface StateProps {
  icon?: IconProps['name'];
  title: string;
  message?: string;
  /** A button below the message, such as "Try again". */
  action?: { title: string; onPress(): void };
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
}

/**
 * The caller's `style` comes last, so it can override the padding, the gap or the growth.
 */
function Centred({ children, style }: { children: ReactNode; style?: StyleProp<ViewStyle> }) {
  return <View style={[styles.centred, style]}>{children}</View>;
}

/** Shown in place of a list or a screen without content. */
export function EmptyState({ icon = 'inbox', title, message, action, children, style }: StateProps) {
  const { colors } = useTokens();
  // An empty `message` counts as none, so it leaves no blank line or extra gap. `children` come
  // last, below the button.
  return (
    <Centred style={style}>
      <View style={[styles.disc, { backgroundColor: colors.surface.readonly }]}>
        <Icon name={icon} size={32} color={colors.text.muted} />
      </View>
      <Text style={[typography.title, styles.text, { color: colors.text.primary }]}>{title}</Text>
      {message ? (
        <Text style={[typography.body, styles.text, { color: colors.text.muted }]}>{message}</Text>
      ) : null}
      {action ? (
        <Button
          title={action.title}
          onPress={action.onPress}
          variant="transparent_border"
          style={styles.action}
        />
      ) : null}
      {children}
    </Centred>
  );
}

/** Shown in place of something that failed to load: what went wrong, and a button to go on. */
export function ErrorState({ icon = 'error-outline', title, message, action, children, style }: StateProps) {
  const { colors } = useTokens();
  // The alert role encloses only the title and the message, so the icon and the button are not
  // part of what is announced. The message is selectable, so that users can copy it.
  return (
    <Centred style={style}>
      <View style={[styles.disc, { backgroundColor: colors.state.error.bg }]}>
        <Icon name={icon} size={32} color={colors.state.error.fg} />
      </View>
      <View role="alert" style={styles.words}>
        <Text style={[typography.title, styles.text, { color: colors.text.primary }]}>{title}</Text>
        {message ? (
          <Text selectable style={[typography.body, styles.text, { color: colors.text.secondary }]}>
            {message}
          </Text>
        ) : null}
      </View>
      {action ? <Button title={action.title} onPress={action.onPress} style={styles.action} /> : null}
      {children}
    </Centred>
  );
}

/**
 * The spinner is hidden from screen readers, and the label speaks for it. The cast of the role
 * only satisfies the type checker: at run time the role is `status`.
 */
export function LoadingState({
  label = 'Loading...',
  style,
}: {
  label?: string;
  style?: StyleProp<ViewStyle>;
}) {
  const { colors } = useTokens();
  return (
    <Centred style={style}>
      <ActivityIndicator size="large" color={colors.primary} aria-hidden />
      <Text role={'status' as 'alert'} style={[typography.body, styles.text, { color: colors.text.muted }]}>
        {label}
      </Text>
    </Centred>
  );
}

/**
 * `flexGrow` lets the wrapper take the free height of its parent, without which there would be no
 * room to centre in vertically. The disc's radius is half its side, which makes it a circle.
 */
const styles = StyleSheet.create({
  centred: {
    flexGrow: 1,
    alignItems: 'center',
    justifyContent: 'center',
    padding: spacing.xl,
    gap: spacing.md,
  },
  disc: { width: 64, height: 64, borderRadius: 32, alignItems: 'center', justifyContent: 'center' },
  words: { gap: spacing.xs },
  text: { textAlign: 'center', maxWidth: 420 },
  action: { marginTop: spacing.sm, minWidth: 160 },
});
