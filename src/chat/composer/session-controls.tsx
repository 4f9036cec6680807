/*
 * Shows the settings of an agent session in one row, and the dialogs behind two of them.
 * `SessionControls` reads the capabilities and the current selections from the controller and
 * renders only the controls that these allow. Team and workspace open the shared `Picker`, while
 * level and plan mode change directly on a press. Each choice goes to a setter of the controller
 * that isn't awaited, and the selection shown is read back from the controller, so the only local
 * state is which picker is open.
 */
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ChatController } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import {
  elevation,
  Icon,
  type IconProps,
  Overlay,
  radii,
  ScrollView,
  spacing,
  typography,
  useTokens,
} from '../../ui';
import { Pressable } from '../../ui/pressable';

/**
 * Used by `LevelControl` when the agent lists no levels of its own, or an empty list.
 */
const levels = ['low', 'medium', 'high'];
/**
 * Keys are the values sent to the controller, labels are what gets translated. A level that is
 * missing here is passed to `translate` as it is.
 */
const level_labels = new Map([
  ['low', 'Low'],
  ['medium', 'Medium'],
  ['high', 'High'],
]);

/** Whether the user has yet to choose the workspace in which the agent builds views. */
export const target_required = (controller: ChatController) =>
  !!controller.capabilities.buildTarget &&
  !controller.selected_target_role &&
  !!controller.available_target_roles?.length;

/**
 * What `Picker` needs of a team or a workspace. The `id` serves as React key and marks the chosen
 * row, so it has to be unique within a list.
 */
interface Choice {
  id: number;
  name: string;
}

/** The choices, with the chosen one added if the server no longer offers it. */
function with_chosen<T extends Choice>(choices: readonly T[], chosen?: T | null): readonly T[] {
  // With choices 1 and 2, a chosen 3 gives 3, 1, 2, so the picker can still mark it. A chosen 2,
  // or none, gives back the same array.
  return chosen && !choices.some(({ id }) => id === chosen.id) ? [chosen, ...choices] : choices;
}

/**
 * Without `onPress` this is a plain label: it has no role and can't be pressed, but it isn't
 * dimmed, because the opacity follows `disabled` alone. `color` tints the icon, the text and the
 * arrow together.
 */
export function Control({
  icon,
  label,
  color,
  menu,
  disabled,
  role = 'button',
  checked,
  onPress,
}: {
  icon: IconProps['name'];
  label: string;
  color?: string;
  menu?: boolean;
  disabled?: boolean;
  role?: 'button' | 'checkbox';
  checked?: boolean;
  onPress?: () => void;
}) {
  const { colors } = useTokens();
  const ink = color ?? colors.text.secondary;
  return (
    <Pressable
      role={onPress ? role : undefined}
      aria-checked={checked}
      aria-disabled={disabled}
      disabled={disabled || !onPress}
      hitSlop={6}
      onPress={onPress}
      style={[styles.control, { opacity: disabled ? 0.5 : 1 }]}
    >
      <Icon name={icon} size={16} color={ink} />
      <Text numberOfLines={1} style={[styles.label, { color: ink }]}>
        {label}
      </Text>
      {menu ? <Icon name="arrow-drop-down" size={18} color={ink} /> : null}
    </Pressable>
  );
}

interface SessionControlsProps {
  controller: ChatController;
  disabled: boolean;
}

interface PickerProps {
  title: string;
  note?: string;
  choices: readonly Choice[];
  /**
   * If undefined, no row gets the check mark.
   */
  chosen?: number;
  onChoose: (id: number) => void;
  onClose: () => void;
}

function Picker({ title, note, choices, chosen, onChoose, onClose }: PickerProps) {
  const { colors } = useTokens();
  return (
    <Overlay open label={title} onClose={onClose}>
      <View style={[styles.picker, { backgroundColor: colors.surface.raised }]}>
        <Text role="heading" style={[typography.title, { color: colors.text.primary }]}>
          {title}
        </Text>
        {note ? <Text style={[typography.bodySmall, { color: colors.text.muted }]}>{note}</Text> : null}
        <ScrollView style={styles.choices}>
          {choices.map(({ id, name }) => (
            <Pressable
              key={id}
              role="button"
              aria-selected={id === chosen}
              onPress={() => {
                // The picker closes right after the choice is handed over, without waiting for the
                // controller to finish with it.
                onChoose(id);
                onClose();
              }}
              style={[styles.choice, { borderColor: colors.border.subtle }]}
            >
              <Text style={[typography.body, styles.wide, { color: colors.text.primary }]}>{name}</Text>
              {id === chosen ? <Icon name="check" size={20} color={colors.primary} /> : null}
            </Pressable>
          ))}
        </ScrollView>
      </View>
    </Overlay>
  );
}

const LevelControl = observer(({ controller, disabled }: SessionControlsProps) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const offered = controller.agent?.levels?.length ? controller.agent.levels : levels;
  // Until the user picks a level, the default of the team is marked. An empty string counts as no
  // pick because of `||`. If the result isn't among the offered levels, none is marked.
  const selected = controller.selected_level || controller.selected_team?.default_level;
  return (
    <View role="radiogroup" style={[styles.levels, { borderColor: colors.border.default }]}>
      {offered.map(level => {
        const chosen = level === selected;
        return (
          <Pressable
            key={level}
            role="radio"
            aria-checked={chosen}
            aria-disabled={disabled}
            disabled={disabled}
            onPress={() => void controller.set_session_level?.(level)}
            style={[styles.level, chosen && { backgroundColor: colors.primary }]}
          >
            <Text style={[styles.label, { color: chosen ? colors.text.inverse : colors.text.secondary }]}>
              {translate(level_labels.get(level) ?? level)}
            </Text>
          </Pressable>
        );
      })}
    </View>
  );
});

/** The settings of an agent session: team, effort, plan mode, and the workspace for new views. */
export const SessionControls = observer(({ controller, disabled }: SessionControlsProps) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  // One state for both pickers, so they can't be open together. Undefined means that both are
  // closed.
  const [picker, set_picker] = useState<'team' | 'target'>();
  const { capabilities, loading, selected_team, selected_plan_mode, selected_target_role } = controller;
  const builds = !!capabilities.buildTarget;
  // Asks for the workspaces on mount, and again if the capability is switched on or another
  // controller is passed in. Without the capability nothing is requested.
  useEffect(() => {
    if (builds) void controller.load_target_roles?.();
  }, [builds, controller]);

  const teams = controller.agent?.teams ?? [];
  // With a single team on offer and a team selected, only its name is shown, as there is nothing
  // to switch to. With a single team and none selected, the menu stays so that it can be chosen.
  const show_team = !!capabilities.teamPicker && teams.length > 0;
  const show_level = !!capabilities.levelPicker && !!selected_team;
  // With two workspaces on offer and none selected, this is true and the control says "Pick a
  // target…" in the error colour. With an empty list it is false, and the control says "Build
  // into" in its usual colour.
  const required = target_required(controller);
  const targets = with_chosen(controller.available_target_roles ?? [], selected_target_role);
  // Has to stay below the hooks: React needs the same hooks on every render, and the capabilities
  // may change between renders.
  if (!show_team && !show_level && !capabilities.planMode && !builds) return null;
  // Tells a list that couldn't be loaded from one that is empty. It is shown only if `targets` is
  // empty, so a selected workspace alone suppresses it.
  const no_targets = controller.target_roles_unread
    ? "The list couldn't be read."
    : 'No workspaces available.';
  const close = () => set_picker(undefined);

  return (
    <View style={styles.wide}>
      <View style={styles.group}>
        {show_team && teams.length === 1 && selected_team ? (
          <Control icon="groups" label={selected_team.name} />
        ) : show_team ? (
          <Control
            menu
            icon="groups"
            label={selected_team?.name ?? translate('No team')}
            disabled={disabled}
            onPress={() => set_picker('team')}
          />
        ) : null}
        {show_level ? <LevelControl controller={controller} disabled={disabled} /> : null}
        {capabilities.planMode ? (
          <Control
            role="checkbox"
            checked={!!selected_plan_mode}
            icon={selected_plan_mode ? 'check-box' : 'check-box-outline-blank'}
            label={translate('Plan Mode')}
            color={selected_plan_mode ? colors.primary : undefined}
            onPress={() => {
              // Unlike team and level, plan mode can't be changed while `loading`. The check sits
              // in the handler, so the checkbox isn't dimmed meanwhile and a press has no effect.
              if (!disabled && !loading) void controller.set_session_plan_mode?.(!selected_plan_mode);
            }}
          />
        ) : null}
        {builds ? (
          <Control
            icon="home-work"
            label={selected_target_role?.name ?? translate(required ? 'Pick a target…' : 'Build into')}
            color={required ? colors.state.error.fg : undefined}
            onPress={() => set_picker('target')}
          />
        ) : null}
      </View>
      {(show_team || show_level) && loading ? (
        <Text style={[typography.caption, { color: colors.text.muted }]}>
          {translate('Team and level apply to the next turn')}
        </Text>
      ) : null}
      {picker === 'team' ? (
        <Picker
          title={translate('Agent team for this session')}
          note={translate(
            'Decides the models, reasoning effort and budgets of this session. Applies to the next turn.',
          )}
          choices={with_chosen(teams, selected_team)}
          chosen={selected_team?.id}
          onChoose={id => void controller.set_session_team?.(id)}
          onClose={close}
        />
      ) : null}
      {picker === 'target' ? (
        <Picker
          title={translate('Build into (workspace)')}
          note={targets.length ? undefined : translate(no_targets)}
          choices={targets}
          chosen={selected_target_role?.id}
          onChoose={id => void controller.set_session_target_role?.(id)}
          onClose={close}
        />
      ) : null}
    </View>
  );
});

/**
 * A `control` is at least 28 high, and its `hitSlop` of 6 on each side makes that 40 for touches.
 * `flexShrink` on `label` lets a long name be cut off within the `maxWidth` of 200.
 */
const styles = StyleSheet.create({
  group: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    columnGap: spacing.md,
    rowGap: spacing.xs,
  },
  control: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, minHeight: 28, maxWidth: 200 },
  label: { ...typography.labelSmall, fontWeight: '500', flexShrink: 1 },
  levels: { flexDirection: 'row', borderWidth: 1, borderRadius: radii.pill, overflow: 'hidden' },
  level: { paddingHorizontal: spacing.sm, minHeight: 34, justifyContent: 'center' },
  picker: {
    width: '88%',
    maxWidth: 420,
    borderRadius: radii.xl,
    padding: spacing.lg,
    gap: spacing.sm,
    ...elevation.high,
  },
  choices: { maxHeight: 360 },
  choice: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 48, borderTopWidth: 1 },
  wide: { flex: 1 },
});
