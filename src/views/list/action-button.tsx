import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, useWindowDimensions } from 'react-native';
import type { Action } from '../../../core/records/action/action';
import { busy_of } from '../../../core/records/action/execute';
import type { Screen } from '../../../core/screens/screen/screen';
import {
  BusyMark,
  behind_mark,
  faded,
  Icon,
  radii,
  spacing,
  typography,
  useBusyLook,
  useTokens,
} from '../../ui';
import { Pressable } from '../../ui/pressable';

/** Whether a bar shows the action at the moment. */
export function is_action_visible(action: Action, screen: Screen): boolean {
  if (action.visible_on_select) return !!screen.selected_records?.length;
  return action.show_button || !action.invisible;
}

/** Breaks a long name at the blank nearest to its middle. */
function in_two_lines(name: string): string {
  const blanks = [...name.matchAll(/ /g)].map(({ index }) => index);
  const off = (at: number) => Math.abs(at - name.length / 2);
  const at = blanks.sort((one, other) => off(one) - off(other))[0];
  return at && name.length > 10 ? `${name.slice(0, at)}\n${name.slice(at + 1)}` : name;
}

/** In points: narrower windows have room for few buttons, so that long names need two lines. */
const narrow = 480;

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
  const busy = busy_of(action);
  const look = useBusyLook(busy);
  const is_narrow = useWindowDimensions().width < narrow;
  const name = count ? `${action.rec_name} (${count})` : action.rec_name;
  return (
    <Pressable
      role="button"
      aria-label={action.rec_name}
      aria-busy={!!busy}
      onPress={onPress}
      style={({ pressed }) => [
        styles.pill,
        look === 'faded' && faded,
        pressed && { backgroundColor: colors.lightSelected },
      ]}
    >
      {action.button_icon ? (
        <Icon name={action.button_icon} size={20} color={tint} style={look === 'mark' && behind_mark} />
      ) : null}
      {brief && action.button_icon ? null : (
        <Text
          numberOfLines={2}
          // Two lines of larger text would be higher than the bar.
          maxFontSizeMultiplier={1.3}
          style={[typography.label, styles.name, { color: tint }, look === 'mark' && behind_mark]}
        >
          {is_narrow ? in_two_lines(name) : name}
        </Text>
      )}
      {look === 'mark' ? <BusyMark color={tint} /> : null}
    </Pressable>
  );
});

const styles = StyleSheet.create({
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.xs,
    justifyContent: 'center',
    minHeight: 44,
    minWidth: 40,
    paddingHorizontal: spacing.sm,
    borderRadius: radii.pill,
  },
  name: { lineHeight: 16 },
});
