import { type ReactNode, useRef } from 'react';
import { Image, StatusBar, StyleSheet, View } from 'react-native';
import mark from '../../assets/mark.png';
import { AboveKeyboard } from '../../host/above-keyboard';
import { Paper, radii, SafeArea, ScrollView, spacing, useTokens, useVisibleInput } from '../../ui';

/** The layout of all screens before the sign-in: the app's logo above one card. */
export function ServerPage({ children }: { children: ReactNode }) {
  const { colors } = useTokens();
  const scroller = useRef<ScrollView>(null);
  const keep_input_visible = useVisibleInput(scroller);
  return (
    <SafeArea style={{ backgroundColor: colors.surface.muted }}>
      {/* By default the status bar's icons are white on Android, and can't be seen on this page. */}
      <StatusBar barStyle="dark-content" />
      <AboveKeyboard style={styles.fill}>
        <ScrollView ref={scroller} onLayout={keep_input_visible} contentContainerStyle={styles.page}>
          <View style={styles.column}>
            <Image source={mark} style={styles.mark} aria-hidden />
            <Paper elevation="medium" bordered style={styles.card}>
              {children}
            </Paper>
          </View>
        </ScrollView>
      </AboveKeyboard>
    </SafeArea>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  page: { flexGrow: 1, alignItems: 'center', padding: spacing.lg, paddingVertical: spacing.xl },
  column: { width: '100%', maxWidth: 460, marginVertical: 'auto' },
  mark: { width: 64, height: 64, borderRadius: radii.xl, alignSelf: 'center', marginBottom: spacing.xl },
  card: { padding: spacing.xl, gap: spacing.lg, borderRadius: radii.xl },
});
