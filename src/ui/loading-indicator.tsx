import {
  ActivityIndicator,
  type StyleProp,
  StyleSheet,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { useTokens, veils } from './tokens';

interface LoadingIndicatorProps {
  spinner?: boolean;
  spinner_color?: string;
  style?: StyleProp<ViewStyle>;
  full_screen?: boolean;
}

/** Lies over its parent, and holds back taps, while something loads. */
export function LoadingIndicator({ spinner, spinner_color, style, full_screen }: LoadingIndicatorProps) {
  const { colors } = useTokens();
  const { height } = useWindowDimensions();
  return (
    <View
      role="progressbar"
      aria-label="Loading"
      aria-busy
      style={[styles.overlay, { height: full_screen ? height : '100%' }, style]}
    >
      {spinner ? (
        <ActivityIndicator size="large" color={spinner_color ?? colors.primary} style={styles.spinner} />
      ) : null}
    </View>
  );
}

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
  spinner: { position: 'absolute', top: '40%', alignSelf: 'center' },
});
