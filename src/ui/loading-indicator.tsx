/*
 * Lays a tinted layer over its parent and announces it to screen readers as a busy progress bar.
 * The spinner and the text under it appear only when `spinner` is set; otherwise the layer stays
 * bare and the message serves only as its label.
 */
import {
  ActivityIndicator,
  type StyleProp,
  StyleSheet,
  Text,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { elevation, radii, spacing, typography, useTokens, veils } from './tokens';

interface LoadingIndicatorProps {
  spinner?: boolean;
  spinner_color?: string;
  /**
   * Applied last, so it can override the layer's height, position and colour.
   */
  style?: StyleProp<ViewStyle>;
  /**
   * Takes the window's height instead of the parent's, for a parent that is shorter or taller than
   * the window.
   */
  full_screen?: boolean;
  /** What is being done. Some callers pass `true` or another value without a text: then only the spinner shows. */
  message?: unknown;
}

/** Covers its parent while something loads, and blocks touches. */
export function LoadingIndicator({
  spinner,
  spinner_color,
  style,
  full_screen,
  message,
}: LoadingIndicatorProps) {
  const { colors } = useTokens();
  const { height } = useWindowDimensions();
  // Anything but a string becomes an empty text: with `true`, the label is "Loading" and no text
  // box is drawn.
  const text = typeof message === 'string' ? message : '';
  return (
    <View
      role="progressbar"
      aria-label={text || 'Loading'}
      aria-busy
      style={[styles.overlay, { height: full_screen ? height : '100%' }, style]}
    >
      {spinner ? (
        <View style={styles.spinner}>
          <ActivityIndicator size="large" color={spinner_color ?? colors.primary} />
          {text ? (
            <Text
              style={[
                typography.body,
                styles.text,
                { color: colors.text.primary, backgroundColor: colors.surface.raised },
              ]}
            >
              {text}
            </Text>
          ) : null}
        </View>
      ) : null}
    </View>
  );
}

/**
 * The absolute position keeps the layer out of the layout, so what it covers doesn't move. Android
 * stacks by `elevation` too, hence both large values.
 */
const styles = StyleSheet.create({
  overlay: {
    position: 'absolute',
    top: 0,
    left: 0,
    right: 0,
    bottom: 0,
    width: '100%',
    zIndex: 9999,
    elevation: 9999,
    backgroundColor: veils.busy,
  },
  spinner: {
    position: 'absolute',
    top: '40%',
    alignSelf: 'center',
    alignItems: 'center',
    gap: spacing.md,
    paddingHorizontal: spacing.lg,
  },
  text: {
    maxWidth: 480,
    padding: spacing.md,
    borderRadius: radii.md,
    textAlign: 'center',
    ...elevation.high,
  },
});
