import { observer } from 'mobx-react-lite';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Platform, StyleSheet, TextInput, type TextStyle } from 'react-native';
import { NumberField } from '../../../core/fields/number';
import { shown_record } from '../../../core/records/record/replacing';
import { begin_edit } from '../../../core/records/record/values';
import { select_again, select_all } from '../../host/keys';
import { no_outline, typography, useTokens } from '../../ui';
import { finish_typed_edit, hold_typed_edit } from '../../ui/typed-edit';
import { error_of, type WidgetProps } from './types';

type Props = Pick<
  WidgetProps,
  'field' | 'record' | 'value' | 'state_attrs' | 'onChange' | 'onSubmit' | 'style'
> & {
  onFocus?(): void;
  onBlur?(): void;
  multiline?: boolean;
};

/** The iPhone's numeric keyboard has no minus, and only one decimal mark, which may not be the one that the app uses. */
const number_keyboard = Platform.OS === 'ios' ? 'numbers-and-punctuation' : 'numeric';

/** Font size for a read-only value that is too long for its field. */
const small = 13;

/**
 * Estimates the width of a text in points. Some phones have wide digits, so the estimate is generous: a number without
 * its last digit would be read as another number.
 */
const width_of = (text: string, size: number) => {
  const count = (kind: RegExp) => text.match(kind)?.length ?? 0;
  const more = 0.13 * count(/\d/g) + 0.2 * count(/[\p{Lu}mw@%+]/gu) - 0.19 * count(/\s/g);
  return size * (0.51 * text.length + more);
};

const as_text = (value: unknown) =>
  value == null || value === false || Number.isNaN(value) ? '' : String(value);

/** What the user has typed, which can differ from the record's value by a blank or in how a number is written. */
interface Draft {
  text: string;
  /** False for a number that isn't in the record yet. */
  is_written: boolean;
  /** The record's value for this text. If a button or the server changes it, the input shows the new value. */
  value?: unknown;
}

/**
 * The text input of all fields in which users type. A text is written to the record at each key press. A number is
 * written when the user leaves the field: "3." and "-" aren't numbers yet, and formulas shouldn't run for 1 and 15
 * while the user types 150.
 */
export const BaseField = observer(
  ({ field, record, value, state_attrs, onChange, onFocus, onBlur, onSubmit, multiline, style }: Props) => {
    const { colors } = useTokens();
    const input = useRef<TextInput>(null);
    const [draft, set_draft] = useState<Draft>();
    const [has_keyboard, set_has_keyboard] = useState(false);
    const { focused } = field;
    const number = field instanceof NumberField && field;
    // A number is formatted as in lists, such as "12.345,50", until the user edits it. Invalid input stays as typed.
    const is_typed_in = has_keyboard || field.hide_value || (number && !number.validate(record));
    const shown = !number
      ? value
      : state_attrs.readonly || !is_typed_in
        ? number.get_formatted_value(record, value)
        : number.get_typed_value(record);
    const is_drafted = !!draft && (!draft.is_written || draft.value === value);
    const text = is_drafted ? draft.text : as_text(shown);

    // The user can't scroll a read-only input. So a long value gets smaller letters, and if necessary a second line.
    const width = useRef(Number.POSITIVE_INFINITY);
    const [, draw_again] = useState(0);
    const is_locked_line = !!state_attrs.readonly && !has_keyboard && !multiline && !field.hide_value;
    const is_cut = (size: number) => is_locked_line && width_of(text, size) > width.current;
    const is_long = is_cut(typography.body.fontSize);
    const has_two_lines = is_cut(small);
    const measure = () => {
      width.current = input.current?.getBoundingClientRect().width || Number.POSITIVE_INFINITY;
      if (is_long || is_cut(typography.body.fontSize)) draw_again(width.current);
    };
    // Before the first paint, so that the user doesn't see the letters shrink.
    useLayoutEffect(measure, []);

    const text_before = useRef(text);
    useLayoutEffect(() => {
      const is_replaced = text_before.current !== text;
      text_before.current = text;
      if (number && has_keyboard && !is_drafted && is_replaced && input.current)
        select_again(input.current, text);
    });

    // The core sets `field.focused` to move the focus, so let the input follow it. Only when it changes: a redraw must
    // not open the keyboard again that a dialog has just closed.
    useEffect(() => {
      const is_focused = input.current?.isFocused() ?? false;
      if (focused && !is_focused) input.current?.focus();
      if (!focused && is_focused) input.current?.blur();
    }, [focused]);

    // When the form shows another record, write the typed text to the former one. After a save or reload the record is
    // another object but the same record, and the user can go on typing.
    const former = useRef(record);
    useEffect(() => {
      const is_other = shown_record(former.current) !== record;
      former.current = record;
      if (!is_other) return;
      finish_typed_edit();
      set_draft(undefined);
    }, [record]);
    useEffect(() => finish_typed_edit, []);

    function write(text: string) {
      onChange(number ? text : (field.read_text(text, record) ?? text));
      set_draft({ text, is_written: true, value: field.get_value(shown_record(record)) });
    }
    function change(text: string) {
      if (number) set_draft({ text, is_written: false });
      else write(text);
      const is_first = hold_typed_edit(() => {
        if (number) write(text);
        onBlur?.();
      });
      if (!is_first) return;
      // Repeat this for each edit: a touch elsewhere may have ended the last one while the input kept the focus.
      onFocus?.();
      // A typed number isn't in the record yet. Mark the record as changed, so that the number can be saved.
      if (number) begin_edit(record, field.name);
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
        // Typing replaces the number: otherwise 12 typed into 1 could give 112.
        selectTextOnFocus={!!number && Platform.OS !== 'web'}
        keyboardType={number ? number_keyboard : 'default'}
        autoCapitalize={field.hide_value || /mail/i.test(field.name) ? 'none' : undefined}
        autoComplete="off"
        returnKeyType="done"
        submitBehavior="blurAndSubmit"
        // React Native for Web has no `submitBehavior`. This makes the return key leave the field there, too.
        blurOnSubmit
        onSubmitEditing={() => {
          finish_typed_edit();
          if (onSubmit) onSubmit();
          else field.focus_next_field();
        }}
        onFocus={event => {
          set_has_keyboard(true);
          if (number) select_all(event);
          onFocus?.();
          if (!field.focused) field.set_focus(true);
        }}
        onBlur={() => {
          finish_typed_edit();
          set_draft(undefined);
          set_has_keyboard(false);
          // Otherwise the effect above would take the focus back at the next render.
          if (field.focused) field.set_focus(false);
          field.set_edition(false);
        }}
        style={[
          styles.input,
          multiline ? styles.multiline : has_two_lines ? styles.two_lines : styles.line,
          multiline && !!state_attrs.readonly && as_high_as_text,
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

/** Browsers need this to make a text area as high as its text. Phones do so by themselves. */
const as_high_as_text =
  Platform.OS === 'web' &&
  ({ fieldSizing: 'content', flexGrow: 0, flexBasis: 'auto' } as unknown as TextStyle);

/** Hides typed text in multi-line inputs of browsers. iPhones have no such style, and get a single line. */
const dots = Platform.OS === 'web' && ({ WebkitTextSecurity: 'disc' } as TextStyle);

const styles = StyleSheet.create({
  input: { flex: 1, width: '100%', padding: 0, ...typography.body, fontWeight: '500' },
  line: { paddingTop: Platform.select({ android: 5, default: 2 }) },
  two_lines: {
    lineHeight: 16,
    textAlignVertical: 'center',
    // In browsers, text starts at the top of a text area, so the area itself is centred.
    ...(as_high_as_text && { ...as_high_as_text, marginVertical: 'auto' }),
  },
  small: { fontSize: small },
  multiline: { textAlignVertical: 'top', paddingTop: Platform.select({ ios: 25, default: 0 }) },
});
