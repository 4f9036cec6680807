/*
 * Tells the user that the open session belongs to a background task, shows that task's status, and
 * offers a way back to the session that started it. Everything comes from the controller's
 * `background_task_info`, read on each render.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { Button, Icon, spacing, typography, useTokens } from '../../ui';
import type { SurfaceController } from '../types';
import { TaskStatusPill } from './parts';
import { statusMeta, taskSessionNotice } from './status';

/** Replaces the composer in the session of a background task, to which the user can't write. */
export const BackgroundTaskSessionBanner = observer(({ controller }: { controller: SurfaceController }) => {
  const translate = useTranslate();
  const { bg, fg } = useTokens().colors.state.info;
  // May be missing; the notice and the status pill are then built from undefined, and the button
  // is left out.
  const info = controller.background_task_info;
  // All three are needed: a session to return to, a host that can open sessions, and the
  // controller's method for it. The value itself isn't used, only whether it is truthy.
  const can_open =
    info?.origin_session_uuid && controller.on_open_session && controller.open_background_coordinator;
  return (
    <View style={[styles.banner, { backgroundColor: bg }]}>
      <View style={styles.row}>
        <Icon name="schedule" size={18} color={fg} />
        <Text style={[styles.text, { color: fg }]}>{taskSessionNotice(info, translate)}</Text>
        <TaskStatusPill meta={statusMeta(info?.status)} />
      </View>
      {can_open ? (
        <Button
          size="sm"
          variant="transparent"
          title={translate('Open coordinator')}
          icon={<Icon name="chevron-right" size={18} color={fg} />}
          style={styles.action}
          onPress={() => controller.open_background_coordinator?.()}
        />
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  banner: { padding: spacing.md, gap: spacing.xs },
  row: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  text: { ...typography.bodySmall, flex: 1 },
  action: { alignSelf: 'flex-end' },
});
