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
  /** It ends before the window's right edge. */
  beside?: boolean;
}

/**
 * Keeps its content clear of the device's bars, once: what lies in it has nothing left to keep clear of. The library's
 * own view can't know that, as it asks the window.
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

/** A window of its own has bars of its own, wherever it was opened from. */
export const WindowBars = ({ children }: { children: ReactNode }) => (
  <SafeAreaProvider initialMetrics={initialWindowMetrics}>{children}</SafeAreaProvider>
);

const styles = StyleSheet.create({ fill: { flex: 1 } });
