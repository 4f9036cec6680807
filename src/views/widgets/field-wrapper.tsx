import { observer } from 'mobx-react-lite';
import { type ReactNode, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { FieldState } from '../../../core/fields/types';
import type { Record } from '../../../core/records/record/record';
import { reading_time } from '../../../core/session/notices/snacks';
import { is_focus_inside } from '../../host/keys';
import { elevation, Icon, is_toast_shown, radii, show_toast, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { below_menu, FieldMetadataIndicators, label_height } from './field-metadata';
import { fieldTypeWidgets } from './tables';
import { error_of } from './types';

interface FieldWrapperProps {
  /** A field of the core, or any object with these members. So the app's own inputs can look the same. */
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
  /** Set when the content is plain text. Other widgets tell screen readers the label themselves. */
  says_label?: boolean;
  /** Hides the field's menu, for a field that the form shows a second time. */
  no_menu?: boolean;
  children?: ReactNode;
}

/** In points: minimum height of a field with one line of text. */
const usual_height = 60;

/** The frame of a field, with its label, a mark for required fields, and its error. */
export const FieldWrapper = observer((props: FieldWrapperProps) => {
  const { field, record, state_attrs = {}, noLabel, children } = props;
  const { colors } = useTokens();
  // True while the widget, or a button beside the label, has the focus.
  const [has_keyboard, set_keyboard] = useState(false);
  const { invisible, readonly, required } = state_attrs;
  if (invisible) return null;
  // A field can be locked while it has the focus. Then it no longer shows that.
  const focused = !readonly && (field.focused || has_keyboard);
  const fault = error_of(field, record);
  const has_error = !!fault;
  const words = typeof fault === 'string' && fault !== 'required' && fault;
  const { error } = colors.state;
  const border = has_error ? error.border : focused ? colors.border.focus : colors.border.subtle;
  const label = has_error ? error.fg : focused ? colors.border.focus : colors.text.muted;
  const fixed_height = fieldTypeWidgets.get(field.type)?.height;
  const background = readonly ? colors.surface.readonly : has_error ? error.bg : colors.surface.default;
  return (
    <View
      onFocus={event => set_keyboard(is_focus_inside(event))}
      onBlur={() => set_keyboard(false)}
      style={[
        styles.frame,
        readonly ? elevation.none : elevation.low,
        { borderColor: border, backgroundColor: background },
        fixed_height !== undefined && { [readonly ? 'minHeight' : 'height']: fixed_height },
      ]}
    >
      <View style={styles.head}>
        {/* A tap on the label focuses the field, and shows a long error in full. Screen readers go to the input
            directly, so the label is hidden from them. */}
        <Pressable
          aria-hidden={!props.says_label}
          tabIndex={-1}
          disabled={!!readonly && !words}
          style={styles.words}
          onPress={() => {
            if (!readonly) field.set_focus?.(true);
            if (words && !is_toast_shown(words))
              show_toast({ type: 'error', text: words, duration: reading_time(words, 6000) });
          }}
        >
          {noLabel ? null : (
            <Text numberOfLines={1} style={[typography.labelSmall, styles.label, { color: label }]}>
              {field.description}
            </Text>
          )}
          {required ? (
            <Text aria-label="required" style={[typography.labelSmall, styles.star, { color: error.border }]}>
              {' *'}
            </Text>
          ) : null}
          {has_error ? (
            <Icon name="error-outline" size={14} color={error.border} style={styles.sign} />
          ) : null}
          {/* The toast with the server's error disappears soon, so the error is also shown here. */}
          {words ? (
            <Text numberOfLines={1} style={[typography.labelSmall, styles.fault, { color: error.fg }]}>
              {words}
            </Text>
          ) : null}
        </Pressable>
        {'layout_screen' in field && !props.no_menu ? (
          <FieldMetadataIndicators
            field={field as unknown as Field}
            record={record as Record}
            show_tooltip={props.show_tooltip}
            show_resources={props.show_resources}
          />
        ) : null}
      </View>
      <View
        style={field.type === 'attachments' ? undefined : styles.body}
        onFocus={event => {
          // After a choice the form's focus moves on, but the closing list returns the keyboard focus to this field. Set
          // the form's focus to match. Buttons beside the label are left out: a text field would take the keyboard
          // focus from them.
          if (is_focus_inside(event) && !readonly) field.set_focus?.(true);
        }}
      >
        {children}
      </View>
    </View>
  );
});

const styles = StyleSheet.create({
  frame: {
    width: '100%',
    minHeight: usual_height,
    borderWidth: 1,
    borderRadius: radii.md,
    paddingHorizontal: spacing.md,
    paddingBottom: 2,
    overflow: 'hidden',
  },
  head: { flexDirection: 'row', minHeight: label_height },
  words: { flex: 1, flexDirection: 'row', alignItems: 'center' },
  label: { flexShrink: 1 },
  // Otherwise the star would wrap to a second line beside a long label.
  star: { flexShrink: 0 },
  sign: { marginLeft: spacing.xs },
  // A press on the error shows it in full, so the menu must not cover it.
  fault: { flex: 1, marginLeft: spacing.xs, marginRight: below_menu, fontWeight: '400' },
  body: { flex: 1 },
});
