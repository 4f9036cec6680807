/*
 * Draws a strip that folds open to list the records an agent has touched, with a count in its
 * head. The list lives in the manager's sessions store: opening the strip asks the store to
 * refresh, and the observer draws whatever the store then holds. Loading, an unread list and an
 * empty list each get their own text.
 */
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { StandaloneAgentManager, TouchedRecord } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { type Colors, Icon, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { Pill } from '../parts';

/**
 * Any action besides 'create' and 'delete' gets the info colours. That includes 'write', the
 * default for a record without an action.
 */
function pillFor(colors: Colors, action: TouchedRecord['action']) {
  if (action === 'create') return colors.state.success;
  return action === 'delete' ? colors.state.error : colors.state.info;
}

/** The records that an agent has changed in its session. */
export const TouchedRecordsList = observer(({ agent_manager }: { agent_manager: StandaloneAgentManager }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [expanded, set_expanded] = useState(false);
  const { sessions_store: store, session_uuid } = agent_manager;
  // Reads the list while the strip is open, not before. Folding and opening it again reads it
  // anew, and so does a change of session while it is open.
  useEffect(() => {
    if (expanded && session_uuid) void store.refresh_touched(session_uuid);
  }, [expanded, session_uuid, store]);
  // Must stay below the hooks, because React needs the same hooks to run on each render.
  if (!store || !session_uuid) return null;
  const { touched_records: records, touched_loading, touched_unread } = store;
  // Tells a list that couldn't be read from one that is really empty. The text appears when there
  // are no records and no loading is under way, so records already held stay visible during a
  // refresh.
  const nothing = touched_unread ? "The list couldn't be read." : 'No records touched yet.';
  const muted = [typography.labelSmall, { color: colors.text.muted }];
  return (
    <View style={[styles.strip, { borderColor: colors.border.subtle }]}>
      <Pressable
        role="button"
        aria-expanded={expanded}
        onPress={() => set_expanded(!expanded)}
        style={styles.head}
      >
        <Icon name={expanded ? 'expand-more' : 'chevron-right'} size={18} color={colors.text.muted} />
        <Text style={[typography.label, { color: colors.text.secondary }]}>
          {translate('Records changed')}
        </Text>
        {records.length ? <Pill {...colors.state.info}>{records.length}</Pill> : null}
        {touched_loading ? <Text style={[muted, styles.end]}>{translate('Loading…')}</Text> : null}
      </Pressable>
      {expanded ? (
        <ScrollView style={styles.list}>
          {records.length || touched_loading ? null : (
            <Text style={[muted, styles.row]}>{translate(nothing)}</Text>
          )}
          {records.map(({ model, id, action = 'write', tool }, place) => (
            <View key={place} style={styles.row}>
              <Pill {...pillFor(colors, action)}>{action.toUpperCase()}</Pill>
              <Text numberOfLines={1} style={[styles.model, { color: colors.text.primary }]}>
                {model}
              </Text>
              <Text style={muted}>#{id}</Text>
              {tool ? (
                <Text numberOfLines={1} style={[muted, styles.end]}>
                  {tool}
                </Text>
              ) : null}
            </View>
          ))}
        </ScrollView>
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  strip: { borderBottomWidth: 1 },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 40,
    paddingHorizontal: spacing.md,
  },
  end: { marginLeft: 'auto', flexShrink: 1 },
  list: { maxHeight: 140 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.xs,
  },
  model: { ...typography.bodySmall, flexShrink: 1 },
});
