/*
 * Shows a bar for the plans of a conversation, and nothing if there are none. The controller
 * supplies the plans and opens them; the component itself only remembers whether the list is
 * expanded. A single plan gets a button alone, while several also get a list, the latest first. As
 * an observer, it draws again when the controller's observable plans change.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, Text } from 'react-native';
import type { ChatController, PlanRef } from '../../core';
import { useTranslate } from '../hooks/translate';
import { ScrollView, spacing, typography, useTokens } from '../ui';
import { Pressable } from '../ui/pressable';
import { Bar, SmallButton, TaskStatusPill } from './tasks/parts';
import { PLAN_STATUS } from './tasks/status';

/**
 * Loosens PlanRef so that the controller's list and its single plan fit into one array: only the
 * id and the view key are required, and the id may be a string.
 */
type ShownPlan = Pick<PlanRef, 'plan_view_key'> &
  Partial<Omit<PlanRef, 'plan_id'>> & { plan_id: number | string };

/** The plans that a conversation has produced. */
export const PlanBar = observer(({ controller }: { controller: ChatController }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [expanded, set_expanded] = useState(false);
  const { plan_ref, plan_refs } = controller;
  // The list takes precedence, and the single plan stands in only while the list is empty.
  const plans: readonly ShownPlan[] = plan_refs.length ? plan_refs : plan_ref ? [plan_ref] : [];
  // Without a plan_ref, the last plan counts as the latest. The rows below follow the same order,
  // from a reversed copy that leaves the controller's array as it is.
  const current = plan_ref ?? plans.at(-1);
  // Has to stay below the hooks, which React needs in the same order on every render.
  if (!current) return null;
  const several = plans.length > 1;
  // The view key goes along with the id, so each plan opens in its own view. The result isn't
  // awaited.
  const open = ({ plan_id, plan_view_key }: ShownPlan) =>
    void controller.open_plan_record(plan_id, plan_view_key);

  return (
    <Bar
      icon="assignment"
      text={several ? `${translate('Session plans')} · ${plans.length}` : translate('Session plan')}
      expanded={several ? expanded : undefined}
      onPress={several ? () => set_expanded(!expanded) : undefined}
      action={
        <SmallButton label={translate(several ? 'View latest' : 'View plan')} onPress={() => open(current)} />
      }
    >
      <ScrollView style={styles.list}>
        {plans.toReversed().map(plan => {
          // Ids can be numbers or strings, so they are compared as text: 7 and '7' are the same
          // plan.
          const is_current = String(plan.plan_id) === String(current.plan_id);
          return (
            <Pressable key={plan.plan_id} role="button" onPress={() => open(plan)} style={styles.row}>
              <Text style={[typography.label, { color: colors.text.muted }]}>
                {translate('Plan')} {plan.number}
              </Text>
              <Text
                numberOfLines={1}
                style={[
                  styles.name,
                  is_current
                    ? { color: colors.text.primary, fontWeight: '700' }
                    : { color: colors.text.secondary },
                ]}
              >
                {plan.name || `#${plan.plan_id}`}
              </Text>
              <TaskStatusPill meta={PLAN_STATUS.get(plan.status ?? '')} />
            </Pressable>
          );
        })}
      </ScrollView>
    </Bar>
  );
});

const styles = StyleSheet.create({
  list: { maxHeight: 200 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 44,
    paddingHorizontal: spacing.lg,
  },
  name: { ...typography.bodySmall, flex: 1 },
});
