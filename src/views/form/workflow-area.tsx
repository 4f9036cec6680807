import { observer } from 'mobx-react-lite';
import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import type { Button } from '../../../core/fields/button';
import type { Record } from '../../../core/records/record/record';
import type { Screen } from '../../../core/screens/screen/screen';
import { watch_keyboard } from '../../host/keyboard';
import { spacing, useTokens } from '../../ui';
import { Field } from '../widgets/field';
import { text_of } from '../widgets/text-of';

interface WorkflowAreaProps {
  screen: Screen;
  record: Record | false;
  renderButton(field: Button): ReactNode;
}

const is_risky = ({ button_variant }: Button) => /warning|danger/.test(button_variant || '');

/** In points: from this window width on, buttons no longer fill the row, as they would look like bars. */
const wide = 600;

/** Shows the workflow state of a record, and buttons for the next steps. */
export const WorkflowArea = observer(({ screen, record, renderButton }: WorkflowAreaProps) => {
  const { colors } = useTokens();
  const { width, fontScale } = useWindowDimensions();
  const is_wide = width >= wide;
  const [keyboard_open, set_keyboard_open] = useState(false);
  useEffect(() => watch_keyboard(set_keyboard_open), []);
  const { workflow } = screen;
  // Hidden while the user types, to leave room for the form.
  if (!workflow || !record || keyboard_open) return null;
  const { state_field, visible_buttons } = workflow;
  // The usual next step is always at the right, under the thumb. Risky steps are at the left.
  const steps = [...visible_buttons].sort((one, other) => Number(is_risky(other)) - Number(is_risky(one)));
  // The buttons of a new record come with its defaults. Leave them their room, so that the state keeps its width.
  const has_steps = steps.length > 0 || record.awaits_defaults;
  const shows_state = !screen.public && !!state_field;
  if (!shows_state && !visible_buttons.length) return null;
  // Estimate the width of the state's text, so that the buttons go to a second row only when necessary.
  const words = shows_state ? text_of(state_field, record) : '';
  const state_width = Math.min(180, Math.max(80, 32 + 8.5 * words.length)) * fontScale;
  return (
    <View
      style={[styles.area, { borderColor: colors.border.subtle, backgroundColor: colors.surface.default }]}
    >
      <View style={styles.row}>
        {shows_state ? (
          <View
            style={[
              { flexGrow: 1, flexBasis: state_width, maxWidth: '100%' },
              is_wide && has_steps && styles.own_state,
            ]}
          >
            <Field
              field={state_field}
              record={record}
              always_visible
              variant="outlined"
              edition_mode={false}
              no_menu
            />
          </View>
        ) : null}
        {steps.map(button => {
          const width = is_risky(button) ? styles.natural : is_wide ? styles.own_width : styles.stretched;
          return (
            <View key={button.name} style={[styles.button, width]}>
              {renderButton(button)}
            </View>
          );
        })}
        {has_steps && steps.every(is_risky) && !is_wide ? <View style={styles.stretched} /> : null}
      </View>
    </View>
  );
});

const styles = StyleSheet.create({
  area: { borderTopWidth: 1, paddingHorizontal: spacing.md, paddingVertical: spacing.sm },
  row: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: spacing.sm,
  },
  own_state: { maxWidth: 320, marginRight: 'auto' },
  // A button with a long title gets a row of its own.
  button: { maxWidth: '100%' },
  // Takes the room beside the state, which grows only in a row without such a button.
  stretched: { flexGrow: 1000, minWidth: 100 },
  own_width: { minWidth: 160 },
  natural: { flexShrink: 1 },
});
