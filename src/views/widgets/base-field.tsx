import { observer } from 'mobx-react-lite';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import {
  type KeyboardTypeOptions,
  type LayoutChangeEvent,
  Platform,
  StyleSheet,
  TextInput,
  type TextStyle,
} from 'react-native';
import type { FloatField } from '../../../core/fields/number';
import { shown_record } from '../../../core/records/record/replacing';
import { select_again, select_all } from '../../host/keys';
import { no_outline, typography, useTokens } from '../../ui';
import { finish_typed_edit, hold_typed_edit } from './typed-edit';
import { error_of, type WidgetProps } from './types';

type Props = Pick<
  WidgetProps,
  'field' | 'record' | 'value' | 'state_attrs' | 'onChange' | 'onSubmit' | 'style'
> & {
  onFocus?(): void;
  onBlur?(): void;
  multiline?: boolean;
};

const keyboards: { [name: string]: KeyboardTypeOptions } = {
  integer: 'numeric',
  // The digits of an iPhone have one mark beside them, which may not be the app's, and no minus.
  float: Platform.OS === 'ios' ? 'numbers-and-punctuation' : 'numeric',
};

/** For a value that is too long for its field. */
const small = 13;

/** About, in points. Digits are wider than letters on some phones: a number that lacks its last one is another. */
const width_of = (text: string, size: number) => {
  const count = (kind: RegExp) => text.match(kind)?.length ?? 0;
  const more = 0.13 * count(/\d/g) + 0.2 * count(/[\p{Lu}mw@%]/gu) - 0.23 * count(/\s/g);
  return size * (0.51 * text.length + more);
};

const as_text = (value: unknown) =>
  value == null || value === false || Number.isNaN(value) ? '' : String(value);

/**
 * One text input for every field that is typed in. Texts go to the record with each key. Numbers go when the field
 * is left: "3." and "-" are none yet, and conditions and formulas need no 1 and 15 on the way to 150.
 */
export const BaseField = observer(
  ({ field, record, value, state_attrs, onChange, onFocus, onBlur, onSubmit, multiline, style }: Props) => {
    const { colors } = useTokens();
    const input = useRef<TextInput>(null);
    const [draft, set_draft] = useState<string>();
    const [has_keyboard, set_has_keyboard] = useState(false);
    const { focused } = field;
    const is_number = field.type in keyboards;
    const number = field.type === 'float' && (field as FloatField);
    // Until it is typed in, a number reads as it does in lists: "12.345,50". What can't be read stays as typed.
    const is_typed_in = has_keyboard || field.hide_value || (number && !number.validate(record));
    const shown = !number
      ? value
      : state_attrs.readonly || !is_typed_in
        ? number.get_formatted_value(record, value)
        : number.get_typed_value(record);
    const text = draft ?? as_text(shown);

    // Nobody can scroll in what is locked. Where a line has no room, smaller letters or a second line have.
    const width = useRef(Number.POSITIVE_INFINITY);
    const [, draw_again] = useState(0);
    const is_locked_line = !!state_attrs.readonly && !has_keyboard && !multiline && !field.hide_value;
    const is_cut = (size: number) => is_locked_line && width_of(text, size) > width.current;
    const is_long = is_cut(typography.body.fontSize);
    const has_two_lines = is_cut(small);
    const measure = ({ nativeEvent }: LayoutChangeEvent) => {
      width.current = nativeEvent.layout.width;
      if (is_long || is_cut(typography.body.fontSize)) draw_again(width.current);
    };

    const text_before = useRef(text);
    useLayoutEffect(() => {
      const is_replaced = text_before.current !== text;
      text_before.current = text;
      if (number && has_keyboard && draft === undefined && is_replaced && input.current)
        select_again(input.current, text);
    });

    // The screen's layout moves the keyboard by moving the field's flag.
    useEffect(() => {
      const is_focused = input.current?.isFocused() ?? false;
      if (focused && !is_focused) input.current?.focus();
      if (!focused && is_focused) input.current?.blur();
    });

    // Another record in the same form, or another form: what was typed stays with its own. One that has been saved or
    // read again meanwhile is the same, and people type on in it.
    const former = useRef(record);
    useEffect(() => {
      const is_other = shown_record(former.current) !== record;
      former.current = record;
      if (!is_other) return;
      finish_typed_edit();
      set_draft(undefined);
    }, [record]);
    useEffect(() => finish_typed_edit, []);

    function change(text: string) {
      if (is_number) set_draft(text);
      else onChange(text);
      const is_first = hold_typed_edit(() => {
        if (is_number) onChange(text);
        onBlur?.();
      });
      if (!is_first) return;
      // Also where a touch has ended the one before.
      onFocus?.();
      // Already an edit: it can be saved, and is asked about before it is left behind.
      if (is_number) record.set_changed([field.name]);
    }

    return (
      <TextInput
        ref={input}
        aria-label={field.description}
        aria-required={!!state_attrs.required}
        aria-invalid={!!error_of(field, record)}
        value={text}
        onChangeText={change}
        editable={!state_attrs.readonly}
        secureTextEntry={!!field.hide_value}
        multiline={(multiline && !(field.hide_value && Platform.OS === 'ios')) || has_two_lines}
        onLayout={measure}
        // What is typed into a number takes its place: 12 typed into 1 is not 112.
        selectTextOnFocus={is_number && Platform.OS !== 'web'}
        keyboardType={keyboards[field.type] ?? 'default'}
        autoCapitalize={field.hide_value || /mail/i.test(field.name) ? 'none' : undefined}
        autoComplete="off"
        returnKeyType="done"
        submitBehavior="blurAndSubmit"
        // The same for browsers, which don't know the other: the key never breaks a line.
        blurOnSubmit
        onSubmitEditing={() => {
          finish_typed_edit();
          if (onSubmit) onSubmit();
          else field.focus_next_field();
        }}
        onFocus={event => {
          set_has_keyboard(true);
          if (is_number) select_all(event);
          onFocus?.();
          if (!field.focused) field.set_focus(true);
        }}
        onBlur={() => {
          finish_typed_edit();
          set_draft(undefined);
          set_has_keyboard(false);
          // Else the next draw would take the keyboard back from wherever it has gone.
          if (field.focused) field.set_focus(false);
          field.set_edition(false);
        }}
        style={[
          styles.input,
          multiline ? styles.multiline : has_two_lines ? styles.two_lines : styles.line,
          is_long && styles.small,
          multiline && !!field.hide_value && dots,
          no_outline,
          { color: colors.text.primary },
          style,
        ]}
      />
    );
  },
);

/** Browsers write from the top of such a box: one as high as its text stands in the middle, as a single line does. */
const centred = {
  fieldSizing: 'content',
  flexGrow: 0,
  flexBasis: 'auto',
  marginVertical: 'auto',
} as unknown as TextStyle;

/** Browsers hide what is typed in inputs of one line only. iPhones do, too, and know no such style. */
const dots = Platform.OS === 'web' && ({ WebkitTextSecurity: 'disc' } as TextStyle);

const styles = StyleSheet.create({
  input: { flex: 1, width: '100%', padding: 0, ...typography.body, fontWeight: '500' },
  line: { paddingTop: Platform.select({ android: 5, default: 2 }) },
  two_lines: { lineHeight: 16, textAlignVertical: 'center', ...(Platform.OS === 'web' && centred) },
  small: { fontSize: small },
  multiline: { textAlignVertical: 'top', paddingTop: Platform.select({ ios: 25, default: 0 }) },
});
