/*
 * Shows what a background task has done, in a sheet over the conversation. The controller holds
 * the uuid of the open task; the panel finds the task in the controller's list, reads the
 * transcript of its child session through `useSessionTranscript`, and draws it read-only. Closing
 * goes back through the controller, which owns the open state.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import { isActiveTask } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { LoadingState, ScrollView, spacing, typography, useTokens } from '../../ui';
import { useSessionTranscript } from '../activity/use-delegation';
import { BottomSheet } from '../bottom-sheet';
import { EntryList } from '../entries/entry';
import { NotUpToDate } from '../not-up-to-date';
import type { SurfaceController } from '../types';
import { CancelTask, TaskFacts, TaskName } from './bar';

/** The transcript of one background task. */
export const BackgroundTaskPanel = observer(({ controller }: { controller: SurfaceController }) => {
  const translate = useTranslate();
  const { colors } = useTokens();
  const uuid = controller.background_task_panel;
  // Can be undefined while the panel is open, if the list doesn't hold that uuid. The sheet then
  // falls back to a general title, and the header parts accept a missing task.
  const task = controller.background_tasks?.find(each => each.uuid === uuid);
  const fetchSession = controller._get_session_detail?.bind(controller);
  // Called even when the panel is closed, because hooks must run on each render. It then gets null
  // in place of a session uuid.
  const { entries, failed, read_again } = useSessionTranscript(
    uuid ? task?.child_session_uuid : null,
    fetchSession,
    isActiveTask(task),
  );
  if (!uuid) return null;
  const muted = [typography.bodySmall, { color: colors.text.muted }];
  // `entries` and `failed` are independent. A failure with entries shows the notice above the
  // transcript already read; a failure without them shows the notice alone, marked as missing. No
  // entries and no failure means loading, while an empty array means the task has written nothing
  // yet. The task's own error sits outside the scroll view, so it stays in sight while the
  // transcript scrolls.
  return (
    <BottomSheet
      open
      full
      height={0.85}
      title={task?.name || translate('Background task')}
      header={
        <>
          <View style={styles.header}>
            <TaskName task={task} />
            <TaskFacts task={task} unable="Cannot change data" />
          </View>
          <CancelTask controller={controller} task={task} />
        </>
      }
      onClose={() => controller.close_background_task_panel?.()}
    >
      {task?.error_message ? (
        <Text selectable style={[styles.error, { color: colors.state.error.fg }]}>
          {task.error_message}
        </Text>
      ) : null}
      <ScrollView style={styles.fill} contentContainerStyle={styles.content}>
        {failed ? <NotUpToDate missing={!entries} onPress={read_again} /> : null}
        {!entries && !failed ? <LoadingState label={translate('Loading…')} /> : null}
        {entries && !entries.length ? <Text style={muted}>{translate('Nothing yet.')}</Text> : null}
        {entries?.length ? <EntryList entries={entries} fetchSession={fetchSession} /> : null}
      </ScrollView>
      <Text style={[styles.foot, { color: colors.text.muted, borderColor: colors.border.subtle }]}>
        {translate(
          "You can't message a background task. It reports to the agent; ask the agent if you want to change something.",
        )}
      </Text>
    </BottomSheet>
  );
});

const styles = StyleSheet.create({
  header: { flex: 1, gap: spacing.xs },
  error: { ...typography.bodySmall, padding: spacing.lg, paddingBottom: 0 },
  fill: { flex: 1 },
  content: { padding: spacing.lg, gap: spacing.md, flexGrow: 1 },
  foot: { ...typography.labelSmall, padding: spacing.lg, borderTopWidth: 1 },
});
