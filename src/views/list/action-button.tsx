import { observer } from 'mobx-react-lite';
import { StyleSheet, Text } from 'react-native';
import type { Action } from '../../../core/records/action/action';
import type { Screen } from '../../../core/screens/screen/screen';
import { BusyMark, behind_mark, Icon, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

/** Whether a bar shows the action at the moment. */
export function is_action_visible(action: Action, screen: Screen): boolean {
  if (action.visible_on_select) return !!screen.selected_records?.length;
  return action.show_button || !action.invisible;
}

interface ActionButtonProps {
  action: Action;
  color?: string;
  onPress(): void;
  /** Shows only the icon, where there is little room. */
  brief?: boolean;
  /** How many records the action would take, shown after its name. */
  count?: number;
}

/** The button of an action in a bar. */
export const ActionButton = observer(({ action, color, onPress, brief, count }: ActionButtonProps) => {
  const { colors } = useTokens();
  const tint = color || colors.primary;
  const busy = action.is_running();
  return (
    <Pressable
      role="button"
      aria-label={action.rec_name}
      aria-busy={busy}
      onPress={onPress}
      style={({ pressed }) => [styles.pill, pressed && { backgroundColor: colors.lightSelected }]}
    >
      {action.button_icon ? (
        <Icon name={action.button_icon} size={20} color={tint} style={busy && behind_mark} />
      ) : null}
      {brief && action.button_icon ? null : (
        <Text numberOfLines={1} style={[typography.label, { color: tint }, busy && behind_mark]}>
          {count ? `${action.rec_name} (${count})` : action.rec_name}
        </Text>
      )}
      {busy ? <BusyMark color={tint} /> : null}
    </Pressable>
  );
});

const styles = StyleSheet.create({
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.xs,
    minHeight: 44,
    paddingHorizontal: spacing.md,
    borderRadius: radii.pill,
  },
});
