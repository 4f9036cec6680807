/*
 * Shows a bar above its list of selected records, built from the controller's current scope.
 * Without a scope it draws nothing. Only a selection of two or more records can be expanded.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, Text } from 'react-native';
import type { ChatController } from '../../core';
import { useTranslate } from '../hooks/translate';
import { ScrollView, spacing, typography, useTokens } from '../ui';
import { Bar } from './tasks/parts';

/** Tells which record or view the conversation is about. */
export const ChatScopeBar = observer(({ controller }: { controller: ChatController }) => {
  const { fg } = useTokens().colors.state.info;
  const translate = useTranslate();
  const [expanded, set_expanded] = useState(false);
  const scope = controller.chat_scope;
  if (!scope) return null;
  const { kind, record_name, selected_count, selected_ids } = scope;
  const several = selected_count > 1;
  // Names come from the open screen and may be missing. A record 7 without one is listed as "#7".
  const names = controller.screen?.metadata_record_names ?? {};
  // Three selected records give "About this view · 3 records selected". A single one gets the
  // plain text, because `several` starts at two.
  const text =
    kind === 'record'
      ? `${translate('About')}: ${record_name ?? ''}`
      : several
        ? `${translate('About this view')} · ${selected_count} ${translate('records selected')}`
        : translate('About this view');
  // Leaving out both `expanded` and `onPress` is what makes the bar fixed.
  return (
    <Bar
      icon="description"
      text={text}
      expanded={several ? expanded : undefined}
      onPress={several ? () => set_expanded(!expanded) : undefined}
    >
      <ScrollView style={styles.list}>
        {selected_ids.map(id => (
          <Text key={id} numberOfLines={1} style={[styles.name, { color: fg }]}>
            {String(names[id] || `#${id}`)}
          </Text>
        ))}
      </ScrollView>
    </Bar>
  );
});

const styles = StyleSheet.create({
  list: { maxHeight: 96, paddingHorizontal: spacing.lg },
  name: { ...typography.bodySmall, paddingVertical: 2 },
});
