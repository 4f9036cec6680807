import { useFocusEffect } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { type ReactNode, useCallback, useContext, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import { SessionContext, SyncStatus } from '../../../core';
import { LoadingIndicator, palette, spacing, typography, useTokens } from '../../ui';

/** How far this device and the server are in step, and a button that brings them there now. */
export const SyncStatusView = observer(() => {
  const connection = useContext(SessionContext);
  const { colors } = useTokens();
  const [status] = useState(() => new SyncStatus(connection));
  useFocusEffect(
    useCallback(() => {
      if (connection.db_handler) void status.initialize();
    }, [connection, status]),
  );
  // The screen outlives the session for a moment.
  if (!connection.db_handler || !status.initialized)
    return (
      <View style={styles.fill}>
        <LoadingIndicator spinner spinner_color="#195fc7" />
      </View>
    );

  const { offline_mode } = status;
  const line = (content: ReactNode, color: string, strong = false) => (
    <View style={[styles.line, { borderColor: colors.border.subtle }]}>
      <Text style={[typography.body, { color }, strong && styles.strong]}>{content}</Text>
    </View>
  );
  return (
    <ScrollView style={styles.fill}>
      {line(offline_mode ? 'OFFLINE' : 'ONLINE', offline_mode ? palette.red700 : palette.green700, true)}
      {line(status.sync_status, colors.text.primary)}
      {line(`Última Sincronización: ${status.last_sync ?? '-'}`, colors.text.muted)}
      {line(`Transacciones Pendientes: ${status.pending_transactions_qty}`, colors.text.muted)}
      <Pressable
        role="button"
        disabled={offline_mode}
        aria-disabled={offline_mode}
        onPress={() => {
          status.resync().catch(error => console.warn('The synchronisation failed', error?.message));
        }}
        style={({ pressed }) => [
          styles.button,
          { borderColor: colors.border.subtle },
          pressed && { backgroundColor: colors.surface.muted },
        ]}
      >
        <Text style={[styles.strong, { color: offline_mode ? colors.text.muted : colors.primary }]}>
          {'  SINCRONIZAR'}
        </Text>
      </Pressable>
    </ScrollView>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  line: {
    minHeight: 52,
    justifyContent: 'center',
    padding: spacing.md,
    paddingHorizontal: spacing.lg,
    borderBottomWidth: 1,
  },
  button: { minHeight: 56, alignItems: 'center', justifyContent: 'center', borderBottomWidth: 1 },
  strong: { ...typography.body, fontWeight: '700' },
});
