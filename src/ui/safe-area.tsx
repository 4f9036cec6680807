import type { ReactNode } from 'react';
import { StyleSheet, View, type ViewProps } from 'react-native';
import {
  initialWindowMetrics,
  SafeAreaInsetsContext,
  SafeAreaProvider,
  useSafeAreaInsets,
} from 'react-native-safe-area-context';

const none = { top: 0, right: 0, bottom: 0, left: 0 };

interface SafeAreaProps extends ViewProps {
  /** Set for a view that doesn't reach the window's right edge, such as the menu. */
  beside?: boolean;
}

/**
 * Pads its content so that the system's bars don't cover it. Nested safe areas add no further padding. The library's
 * own view would, because it measures the whole window.
 */
export function SafeArea({ beside, style, children, ...view }: SafeAreaProps) {
  const { top, right, bottom, left } = useSafeAreaInsets();
  return (
    <View
      {...view}
      style={[
        styles.fill,
        style,
        { paddingTop: top, paddingRight: beside ? 0 : right, paddingBottom: bottom, paddingLeft: left },
      ]}
    >
      <SafeAreaInsetsContext.Provider value={none}>{children}</SafeAreaInsetsContext.Provider>
    </View>
  );
}

/** Measures the system's bars again for a new window, wherever that was opened from. */
export const WindowBars = ({ children }: { children: ReactNode }) => (
  <SafeAreaProvider initialMetrics={initialWindowMetrics}>{children}</SafeAreaProvider>
);

const styles = StyleSheet.create({ fill: { flex: 1 } });
