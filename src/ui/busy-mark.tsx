import { ActivityIndicator, StyleSheet, View } from 'react-native';

/** A spinner over a control whose work is running. The control's text stays in its place below, so nothing moves. */
export const BusyMark = ({ color }: { color: string }) => (
  <View style={[StyleSheet.absoluteFill, styles.over]}>
    <ActivityIndicator size="small" color={color} />
  </View>
);

/** For the control's content while a `BusyMark` lies over it. */
export const behind_mark = { opacity: 0.3 };

const styles = StyleSheet.create({
  over: {
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
});
