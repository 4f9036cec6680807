/*
 * Frames the sign-in pages: it centers a column, keeps it above the keyboard and adds the button
 * that leads to another server. The column fills a small screen and becomes a bordered card on a
 * large one. The button passes through `ask_before_other_server`, which gets `changeServer`
 * instead of it being called directly.
 */
import { type ReactNode, useContext } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { SessionContext } from '../../../core';
import { ask_before_other_server } from '../../../core/session/unsaved-work';
import { useTranslate } from '../../hooks/translate';
import { AboveKeyboard, useKeyboardOpen } from '../../host/above-keyboard';
import { Button, elevation, palette, radii, SafeArea, spacing, useIsPhoneLandscape } from '../../ui';
import { MobileServerContext } from '../server/context';

/** The layout of the sign-in pages: one narrow column, and below it the button to change the server. */
export function SignInPage({ children }: { children: ReactNode }) {
  const connection = useContext(SessionContext);
  const { changeServer } = useContext(MobileServerContext);
  const translate = useTranslate();
  const { width, height } = useWindowDimensions();
  // Both sides must exceed 600. A tablet of 820 by 1180 gets the card, while a phone of 844 by 390
  // doesn't, because its height fails the test.
  const roomy = width > 600 && height > 600;
  const is_landscape = useIsPhoneLandscape();
  const keyboard_open = useKeyboardOpen();
  return (
    <SafeArea style={styles.page}>
      <AboveKeyboard style={styles.fill}>
        <View style={[styles.column, roomy && styles.card]}>
          {children}
          {/* In landscape, the keyboard leaves room for little more than one field. */}
          {is_landscape && keyboard_open ? null : (
            <Button
              title={translate('Use a different server')}
              variant="transparent"
              style={styles.other}
              onPress={() => ask_before_other_server(connection, changeServer)}
            />
          )}
        </View>
      </AboveKeyboard>
    </SafeArea>
  );
}

/**
 * `column` grows to the full height until `card` limits it to 600. Only then does `justifyContent`
 * in `fill` have room left to center it vertically.
 */
const styles = StyleSheet.create({
  page: { backgroundColor: palette.white },
  fill: { flex: 1, justifyContent: 'center' },
  column: { flex: 1, width: '100%', maxWidth: 460, alignSelf: 'center' },
  card: {
    maxHeight: 600,
    borderWidth: 1,
    borderColor: palette.gray200,
    borderRadius: radii.xl,
    ...elevation.medium,
  },
  other: { marginHorizontal: spacing.lg, marginBottom: spacing.lg },
});
