import { ActivityIndicator, StyleSheet, View } from 'react-native';

/** Lies over a control whose work is under way: its words keep their place. */
export const BusyMark = ({ color }: { color: string }) => (
  <View style={[StyleSheet.absoluteFill, styles.over]}>
    <ActivityIndicator size="small" color={color} />
  </View>
);

/** How far the control steps back behind the mark. */
export const behind_mark = { opacity: 0.3 };

const styles = StyleSheet.create({
  over: {
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
});
