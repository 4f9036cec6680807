/*
 * Shows the state of the session's offline database and lets the user start a synchronisation. One
 * `SyncStatus` per mount holds what is shown: each focus of the screen initializes it, and between
 * those a reaction to the database's counters refreshes the pending work. Until there is both a
 * handler and an initialized status, a spinner stands in for the page. `WaitingWork` joins two
 * sources at the end of the page, the records in `status.waiting` and the files from
 * `unsent_files`.
 */
import { useFocusEffect } from '@react-navigation/native';
import { reaction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type ReactNode, useCallback, useContext, useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { SessionContext, SyncStatus } from '../../../core';
import { shut_out } from '../../../core/offline/database';
import { unsent_files } from '../../../core/offline/unsent-files';
import { in_background } from '../../../core/session/requests/background';
import { default_theme } from '../../../core/session/theme/theme';
import { useTranslate } from '../../hooks/translate';
import { LoadingIndicator, palette, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

/** Lists records and files that the server doesn't have yet. A record opens on a tap. */
const WaitingWork = observer(({ status }: { status: SyncStatus }) => {
  // `waiting` can be undefined. The default lets the test for an empty list and the `map` below
  // work without a check.
  const { connection, waiting = [] } = status;
  const { colors } = useTokens();
  const translate = useTranslate();
  const { files } = unsent_files(connection);
  // With nothing waiting, the heading goes too. One waiting file is enough to show the section,
  // even without records.
  if (!waiting.length && !files.length) return null;
  const text = (words: string, color: string) => (
    <Text style={[typography.bodySmall, { color }]}>{words}</Text>
  );
  // Records come first and can be pressed, while files are plain rows. A record marked `elsewhere`
  // is disabled without an `error`, and with one it can be pressed.
  return (
    <View role="list" aria-label={translate('Not sent yet')}>
      <Text role="heading" style={[styles.heading, { color: colors.text.secondary }]}>
        {translate('Not sent yet')}
      </Text>
      {waiting.map(({ key, name, kind, saved_at, error, elsewhere, open }) => (
        <Pressable
          key={key}
          role="button"
          aria-label={name}
          // The user can discard what was refused there, but not open the record.
          disabled={elsewhere && !error}
          onPress={open}
          style={({ pressed }) => [
            styles.line,
            { borderColor: colors.border.subtle },
            pressed && { backgroundColor: colors.surface.muted },
          ]}
        >
          <Text style={[typography.body, { color: colors.text.primary }]}>{name}</Text>
          {text(`${kind} · ${connection.locale.format_date(saved_at, 'datetime')}`, colors.text.muted)}
          {error ? text(`${translate('Refused by the server')}: ${error}`, colors.state.error.fg) : null}
          {elsewhere
            ? text(translate('Saved on another device, or for another company.'), colors.text.muted)
            : null}
        </Pressable>
      ))}
      {files.map(({ key, name, place }) => (
        <View key={key} style={[styles.line, { borderColor: colors.border.subtle }]}>
          <Text style={[typography.body, { color: colors.text.primary }]}>{name}</Text>
          {place ? text(place, colors.text.muted) : null}
        </View>
      ))}
    </View>
  );
});

/** Shows whether this device is in sync with the server, with a button to synchronise now. */
export const SyncStatusView = observer(() => {
  const connection = useContext(SessionContext);
  const { colors } = useTokens();
  const translate = useTranslate();
  // Kept for as long as the screen is mounted, so the focus effect, the reaction and the button
  // all work on the same status.
  const [status] = useState(() => new SyncStatus(connection));
  useFocusEffect(
    useCallback(() => {
      // `useFocusEffect` runs again whenever its callback is a new function. Without
      // `useCallback`, every render while in focus would initialize the status again.
      if (connection.db_handler) void status.initialize();
    }, [connection, status]),
  );
  // Held in a constant because the effect below depends on it. With another handler, React
  // disposes the old reaction and starts one on the new counters.
  const { db_handler } = connection;
  // The first function reads both counters, so MobX tracks both. It returns a new array each time,
  // which never equals the last one: a change from 3 pending to 2 triggers the refresh, and so
  // does a new refusal. Nothing runs at the start, as the focus effect does the first load.
  // Without a handler the value stays undefined.
  useEffect(
    () =>
      reaction(
        () => db_handler && [db_handler.pending_transaction_qty, db_handler.refusals.count],
        () => db_handler && in_background(status.getPendingTransactions()),
      ),
    [db_handler, status],
  );
  // When a session ends, this screen stays mounted for a moment, without `db_handler`.
  if (!connection.db_handler || !status.initialized)
    return (
      <View style={styles.fill}>
        <LoadingIndicator spinner spinner_color={default_theme.primary} />
      </View>
    );

  // The early return above stands after the last hook, because React needs the same hooks in every
  // render. From here on, `connection.db_handler` is set.
  const { offline_mode } = status;
  // A plain function that returns elements. A component defined here would be a new type in each
  // render, and React would mount its rows anew every time.
  const line = (content: ReactNode, color: string, strong = false) => (
    <View style={[styles.line, { borderColor: colors.border.subtle }]}>
      <Text style={[typography.body, { color }, strong && styles.strong]}>{content}</Text>
    </View>
  );
  return (
    <ScrollView style={styles.fill}>
      {line(offline_mode ? 'OFFLINE' : 'ONLINE', offline_mode ? palette.red700 : palette.green700, true)}
      {line(translate(status.sync_status), colors.text.primary)}
      {line(`${translate('Última Sincronización')}: ${status.last_sync_text}`, colors.text.muted)}
      {line(
        `${translate('Transacciones Pendientes')}: ${status.pending_transactions_qty}`,
        colors.text.muted,
      )}
      <Pressable
        role="button"
        disabled={offline_mode}
        aria-disabled={offline_mode}
        onPress={() => {
          // A failure is only logged, and the catch keeps it from becoming an unhandled rejection.
          // The button is disabled in offline mode, so no attempt starts then.
          status.resync().catch(error => console.warn('The synchronisation failed', error?.message));
        }}
        style={({ pressed }) => [
          styles.button,
          { borderColor: colors.border.subtle },
          pressed && { backgroundColor: colors.surface.muted },
        ]}
      >
        <Text style={[styles.strong, { color: offline_mode ? colors.text.muted : colors.primary }]}>
          {`  ${translate('SINCRONIZAR')}`}
        </Text>
      </Pressable>
      {db_handler?.is_shut_out ? line(translate(shut_out), colors.state.error.fg) : null}
      {connection.db_handler.others_wait
        ? line(
            translate('Work of somebody else waits on this device. It is sent when they sign in here.'),
            colors.text.muted,
          )
        : null}
      <WaitingWork status={status} />
    </ScrollView>
  );
});

/**
 * The button's text uses `strong` alone, so that style needs `typography.body` itself. In a `line`
 * it lies over the same typography and adds just the weight.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  line: {
    minHeight: 52,
    justifyContent: 'center',
    padding: spacing.md,
    paddingHorizontal: spacing.lg,
    borderBottomWidth: 1,
  },
  heading: { ...typography.titleSmall, padding: spacing.lg, paddingBottom: spacing.sm },
  button: { minHeight: 56, alignItems: 'center', justifyContent: 'center', borderBottomWidth: 1 },
  strong: { ...typography.body, fontWeight: '700' },
});
