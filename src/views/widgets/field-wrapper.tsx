import { observer } from 'mobx-react-lite';
import { type ReactNode, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { FieldState } from '../../../core/fields/types';
import type { Record } from '../../../core/records/record/record';
import { holds_focus } from '../../host/keys';
import { elevation, Icon, is_toast_shown, radii, show_toast, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { FieldMetadataIndicators } from './field-metadata';
import { error_of } from './types';

interface FieldWrapperProps {
  /** Any object with these members will do, so that the shell's own inputs look like the server's. */
  field: {
    name: string;
    description: string;
    type: string;
    focused?: boolean;
    set_focus?(focused: boolean): void;
  };
  record: { _errors?: { [name: string]: unknown } };
  state_attrs?: Partial<FieldState>;
  value?: unknown;
  noLabel?: boolean;
  show_tooltip?: boolean;
  show_resources?: boolean;
  /** Of a value that no control shows: those tell screen readers the label themselves. */
  says_label?: boolean;
  /** The field stands in the form as well, with its menu. */
  no_menu?: boolean;
  children?: ReactNode;
}

/** In points, of fields that scroll within their frame. The others grow with their letters. */
const fixed_heights = new Map([
  ['text', 200],
  ['html', 200],
]);
/** Of a line of text, in letters of the usual size. */
const usual_height = 60;

/** The frame of a field: its label, whether it is required, and whether something is wrong with it. */
export const FieldWrapper = observer((props: FieldWrapperProps) => {
  const { field, record, state_attrs = {}, noLabel, children } = props;
  const { colors } = useTokens();
  // Of the field's own control, or of a button beside its label.
  const [has_keyboard, set_keyboard] = useState(false);
  const { invisible, readonly, required } = state_attrs;
  if (invisible) return null;
  // Nobody is in a field that has been locked meanwhile.
  const focused = !readonly && (field.focused || has_keyboard);
  const fault = error_of(field, record);
  const has_error = !!fault;
  const words = typeof fault === 'string' && fault !== 'required' && fault;
  const { error } = colors.state;
  const border = has_error ? error.border : focused ? colors.border.focus : colors.border.subtle;
  const label = has_error ? error.fg : focused ? colors.border.focus : colors.text.muted;
  const background = readonly ? colors.surface.readonly : has_error ? error.bg : colors.surface.default;
  return (
    <View
      onFocus={event => {
        const is_here = holds_focus(event);
        set_keyboard(is_here);
        // A choice moves the form's focus on, but its window gives the keyboard back to this field.
        if (is_here && !readonly) field.set_focus?.(true);
      }}
      onBlur={() => set_keyboard(false)}
      style={[
        styles.frame,
        readonly ? elevation.none : elevation.low,
        { height: fixed_heights.get(field.type), borderColor: border, backgroundColor: background },
      ]}
    >
      {/* Before the value for the keyboard, beside it for the eye. */}
      {'layout_screen' in field && !props.no_menu ? (
        <View style={styles.side}>
          <FieldMetadataIndicators
            field={field as unknown as Field}
            record={record as Record}
            show_tooltip={props.show_tooltip}
            show_resources={props.show_resources}
          />
        </View>
      ) : null}
      <View style={styles.main}>
        <View style={styles.row}>
          {/* A tap on the label means the field, and tells an error whole; screen readers find the input itself. */}
          <Pressable
            aria-hidden={!props.says_label}
            tabIndex={-1}
            disabled={!!readonly && !words}
            style={styles.words}
            onPress={() => {
              if (!readonly) field.set_focus?.(true);
              if (words && !is_toast_shown(words)) show_toast({ type: 'error', text: words });
            }}
          >
            {noLabel ? null : (
              <Text numberOfLines={1} style={[typography.labelSmall, styles.label, { color: label }]}>
                {field.description}
              </Text>
            )}
            {required ? (
              <Text
                aria-label="required"
                style={[typography.labelSmall, styles.star, { color: error.border }]}
              >
                {' *'}
              </Text>
            ) : null}
            {has_error ? (
              <Icon name="error-outline" size={14} color={error.border} style={styles.sign} />
            ) : null}
            {/* The notice is soon gone; what the server has against a value stays beside it. */}
            {words ? (
              <Text numberOfLines={1} style={[typography.labelSmall, styles.fault, { color: error.fg }]}>
                {words}
              </Text>
            ) : null}
          </Pressable>
        </View>
        <View style={field.type === 'attachments' ? undefined : styles.body}>{children}</View>
      </View>
    </View>
  );
});

const styles = StyleSheet.create({
  frame: {
    width: '100%',
    flexDirection: 'row-reverse',
    minHeight: usual_height,
    borderWidth: 1,
    borderRadius: radii.md,
    paddingHorizontal: spacing.md,
    paddingTop: spacing.xs,
    paddingBottom: 2,
    overflow: 'hidden',
  },
  main: { flex: 1 },
  // As high as a field of one line: each glyph has room for a finger, and the value keeps its own.
  side: { height: usual_height - 2, marginTop: -spacing.xs, justifyContent: 'center' },
  row: { flexDirection: 'row', alignItems: 'center', minHeight: 18 },
  words: { flex: 1, flexDirection: 'row', alignItems: 'center' },
  label: { flexShrink: 1 },
  // Else it goes to a line of its own beside a long label.
  star: { flexShrink: 0 },
  sign: { marginLeft: spacing.xs },
  fault: { flex: 1, marginLeft: spacing.xs, fontWeight: '400' },
  body: { flex: 1 },
});
