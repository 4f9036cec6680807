/*
 * Offers the agents in a bottom sheet, so that the user can choose one to start a session with.
 * The caller owns the list, the failure flag and whether the sheet is open; the picker only
 * reports presses. It doesn't close itself after a choice, so the caller has to do that in
 * `onPick`.
 */
import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import type { AgentDefinition } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, radii, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { BottomSheet } from '../bottom-sheet';
import { NotUpToDate } from '../not-up-to-date';

interface AgentPickerProps {
  open: boolean;
  /**
   * May still hold agents from an earlier load when `failed` is true. They stay selectable below
   * the notice.
   */
  agents: readonly AgentDefinition[];
  /** True if the agents failed to load. */
  failed: boolean;
  /**
   * Must start a new load, since the picker never fetches anything itself.
   */
  onRetry: () => void;
  onPick: (agent: AgentDefinition) => void;
  onClose: () => void;
}

export function AgentPicker({ open, agents, failed, onRetry, onPick, onClose }: AgentPickerProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // The failure is checked before the empty list, so a failed load shows the notice with its retry
  // button instead of a spinner that would never end.
  return (
    <BottomSheet open={open} title={translate('Start a session')} onClose={onClose}>
      <ScrollView style={styles.list}>
        {failed ? (
          <NotUpToDate missing={!agents.length} onPress={onRetry} />
        ) : agents.length ? null : (
          <ActivityIndicator color={colors.primary} style={styles.wait} />
        )}
        {agents.map(agent => (
          <Pressable
            key={agent.id}
            role="button"
            aria-label={agent.name}
            onPress={() => onPick(agent)}
            style={({ pressed }) => [
              styles.row,
              {
                borderColor: colors.border.subtle,
                backgroundColor: pressed ? colors.surface.muted : undefined,
              },
            ]}
          >
            <View style={[styles.tile, { backgroundColor: colors.state.info.bg }]}>
              <Icon name="smart-toy" size={22} color={colors.primary} />
            </View>
            <View style={styles.text}>
              <Text numberOfLines={1} style={[typography.titleSmall, { color: colors.text.primary }]}>
                {agent.name}
              </Text>
              {agent.description ? (
                <Text numberOfLines={2} style={[typography.bodySmall, { color: colors.text.muted }]}>
                  {agent.description}
                </Text>
              ) : null}
            </View>
          </Pressable>
        ))}
      </ScrollView>
    </BottomSheet>
  );
}

/**
 * The list is at most 380 high and a row at least 64, so no more than five whole rows fit before
 * it scrolls.
 */
const styles = StyleSheet.create({
  list: { maxHeight: 380 },
  wait: { padding: spacing.xl },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    minHeight: 64,
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.sm,
    borderBottomWidth: 1,
  },
  tile: { width: 40, height: 40, borderRadius: radii.pill, alignItems: 'center', justifyContent: 'center' },
  text: { flex: 1 },
});
