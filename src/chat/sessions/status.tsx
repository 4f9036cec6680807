/*
 * Boils a session record down to one status word and draws it as a coloured dot with an optional
 * label. The component picks the word, `look` turns it into a label and two colours, and a word
 * that `look` doesn't list leaves nothing on screen.
 */
import { StyleSheet, Text, View } from 'react-native';
import { type AgentSessionRecord, isSessionRunStale } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { type Colors, spacing, typography, useTokens } from '../../ui';

function look(colors: Colors, status: string): [label: string, dot: string, ink: string] | undefined {
  const { success, warning, error } = colors.state;
  switch (status) {
    case 'running':
    case 'waiting_for_subtask':
      return ['Running', success.border, success.fg];
    case 'waiting_for_human':
      return ['Waiting', warning.border, warning.fg];
    case 'error':
      return ['Error', error.border, error.fg];
    case 'stale':
      return ['Stale', colors.text.muted, colors.text.muted];
  }
}

/** Shows the state of a session. An idle session gets no badge. */
export function SessionStatusBadge({
  session,
  showLabel = true,
}: {
  session?: AgentSessionRecord | null;
  showLabel?: boolean;
}) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // Staleness is tested first, so a stale run shows 'Stale' even while its record still says
  // 'running'. A missing session or status becomes '', which has no case in `look`.
  const status = isSessionRunStale(session) ? 'stale' : (session?.runtime_status ?? '');
  const [label, dot, ink] = look(colors, status) ?? [];
  // For an unlisted status, the `[]` above leaves all three values undefined, so testing the label
  // is enough.
  if (!label) return null;
  return (
    <View role="img" aria-label={translate(label)} style={styles.badge}>
      <View style={[styles.dot, { backgroundColor: dot }]} />
      {showLabel ? <Text style={[styles.label, { color: ink }]}>{translate(label)}</Text> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  badge: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
  dot: { width: 8, height: 8, borderRadius: 4 },
  label: { ...typography.caption, fontWeight: '600', textTransform: 'uppercase' },
});
