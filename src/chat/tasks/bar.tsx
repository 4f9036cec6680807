/*
 * Lists a conversation's background tasks in a bar that folds open, with buttons to open or cancel
 * each one. The name, facts and cancel button are separate components because the task panel shows
 * them too. They keep no copy of the task: a cancel goes to the controller, and the result shows
 * up when the controller's task list changes.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { BackgroundTaskRecord, ChatController } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { ScrollView, spacing, typography, useTokens } from '../../ui';
import { Bar, SmallButton, TaskStatusPill } from './parts';
import { can_cancel, shortTaskId, taskStatusMeta, tasksSummary } from './status';

/** The button that asks the server to stop a task. The next poll tells whether the task has stopped. */
export function CancelTask({
  controller,
  task,
}: {
  controller: ChatController;
  /**
   * Optional because the panel looks its task up by uuid and may not find it.
   */
  task?: BackgroundTaskRecord;
}) {
  const translate = useTranslate();
  const [asking, set_asking] = useState(false);
  // No button for a missing task, for one that `can_cancel` rejects, or for a controller that
  // can't cancel.
  if (!task || !can_cancel(task) || !controller.cancel_background_task) return null;
  // `task!` holds because the button that calls this is drawn only after the check above.
  async function cancel() {
    // Disables the button until the request settles, so a second press can't send the same request
    // again.
    set_asking(true);
    try {
      await controller.cancel_background_task?.(task!.uuid);
    } catch {
      // The task is still in the list, and the user can press again.
    } finally {
      // Runs after success as well as failure. After a success the button therefore works again
      // until the task's record changes so that `can_cancel` turns false.
      set_asking(false);
    }
  }
  return <SmallButton danger label={translate('Cancel')} disabled={asking} onPress={cancel} />;
}

/**
 * An empty name also falls back to the general text, because of `||`. The short id follows only
 * when there is a task, and helps to tell apart tasks with the same name.
 */
export function TaskName({ task }: { task?: BackgroundTaskRecord }) {
  const { colors } = useTokens();
  const translate = useTranslate();
  return (
    <Text style={[typography.label, { color: colors.text.primary }]}>
      {task?.name || translate('Background task')}
      {task ? <Text style={{ color: colors.text.muted }}> #{shortTaskId(task.uuid)}</Text> : null}
    </Text>
  );
}

/** A task's state, who works on it, and whether it may change data. */
export function TaskFacts({ task, unable }: { task?: BackgroundTaskRecord; unable: string }) {
  // `unable` is a text to translate, and the callers pass different capitals: 'cannot change data'
  // in the bar, 'Cannot change data' in the panel. It is shown unless `can_write` is exactly true,
  // so a task that doesn't say counts as unable. Without a task, the line is left out.
  const { colors } = useTokens();
  const translate = useTranslate();
  return (
    <View style={styles.facts}>
      <TaskStatusPill meta={taskStatusMeta(task)} />
      {task?.agent?.name ? (
        <Text style={[typography.labelSmall, { color: colors.text.muted }]}>{task.agent.name}</Text>
      ) : null}
      {task && task.can_write !== true ? (
        <Text style={[typography.labelSmall, { color: colors.state.warning.fg }]}>{translate(unable)}</Text>
      ) : null}
    </View>
  );
}

/** The background tasks that an agent has started in this conversation. */
export const BackgroundTasksBar = observer(({ controller }: { controller: ChatController }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [expanded, set_expanded] = useState(false);
  const tasks = controller.background_tasks;
  // Covers both a controller without a task list and an empty list. `expanded` survives while the
  // component stays mounted, so a bar that was open comes back open when tasks appear again.
  if (!tasks?.length) return null;
  return (
    <Bar
      icon="schedule"
      text={`${translate('Background tasks')} · ${tasksSummary(tasks, translate)}`}
      expanded={expanded}
      onPress={() => set_expanded(!expanded)}
    >
      <ScrollView style={styles.list}>
        {tasks.map(task => (
          <View key={task.uuid} style={[styles.row, { borderColor: colors.border.subtle }]}>
            <View style={styles.wide}>
              <TaskName task={task} />
              <TaskFacts task={task} unable="cannot change data" />
              {task.error_message ? (
                <Text numberOfLines={2} style={[typography.labelSmall, { color: colors.state.error.fg }]}>
                  {task.error_message}
                </Text>
              ) : null}
            </View>
            {task.child_session_uuid && controller.open_background_task ? (
              <SmallButton
                label={translate('Open')}
                onPress={() => controller.open_background_task?.(task)}
              />
            ) : null}
            <CancelTask controller={controller} task={task} />
          </View>
        ))}
      </ScrollView>
    </Bar>
  );
});

/**
 * The list grows to 240 and then scrolls, so that many tasks don't push the messages off the
 * screen.
 */
const styles = StyleSheet.create({
  list: { maxHeight: 240 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.lg,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  wide: { flex: 1, gap: spacing.xs },
  facts: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.sm },
});
