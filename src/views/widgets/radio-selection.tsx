/*
 * Draws a group of options as a wrapping row of radio buttons inside a card, with an optional
 * label line above and a notice below. The chosen option isn't kept in state here: it follows from
 * `value` at each render, so a press changes nothing on screen until the caller passes a new
 * value. `RadioSelection` turns each option into a key with `keyExtractor` and hands it to
 * `RadioSelectionItem`, which compares it with the value and mixes the option's own style with the
 * look of a chosen one. A press travels back through `onSelect` with the whole option.
 */
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import {
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { FieldState, GivenStyle, Style } from '../../../core/fields/types';
import type { Record } from '../../../core/records/record/record';
import { is_object } from '../../../core/session/requests/answers';
import { useTranslate } from '../../hooks/translate';
import { arrow_keys } from '../../host/keys';
import { Button, elevation, radii, spacing, typography, useTokens, veils } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { transformToNativeStyle } from '../form/native-style';
import { FieldMetadataIndicators, label_height } from './field-metadata';

interface RadioOption {
  rec_name?: string;
  /** The option's style. Its member `_selected` applies while the option is chosen. */
  style?: GivenStyle;
  [member: string]: unknown;
}

interface RadioSelectionProps<O> {
  options: readonly O[];
  value: unknown;
  /**
   * The result is turned into text both for the comparison with `value` and for the React key, so
   * two options must not give the same text.
   */
  keyExtractor(option: O): unknown;
  /**
   * Also called when the option that is already chosen is pressed again.
   */
  onSelect(option: O): void;
  /** Removes the choice. Offered as "None" after the options. */
  onEmpty?(): void;
  /**
   * Without it the options can be pressed, because `readonly` is then false.
   */
  state_attrs?: Partial<FieldState>;
  label?: string;
  label_style?: StyleProp<TextStyle>;
  style?: StyleProp<ViewStyle>;
  error?: unknown;
  /** Shown below the options, for example when some could not be loaded. */
  notice?: ReactNode;
  /**
   * The field's indicators need both `field` and `record`. With a field alone, the label line is
   * still drawn, but without them.
   */
  field?: Field;
  record?: Record;
  show_tooltip?: boolean;
  show_resources?: boolean;
}

/** Options side by side, of which the user can choose one. */
export const RadioSelection = observer(<O extends RadioOption>(props: RadioSelectionProps<O>) => {
  const { options, value, keyExtractor, onSelect, state_attrs = {}, label, style, error, notice } = props;
  const { field, record, show_tooltip, show_resources, onEmpty } = props;
  const { colors } = useTokens();
  const translate = useTranslate();
  const readonly = !!state_attrs.readonly;
  // A style from the caller replaces the field's label style as a whole; the two are not merged.
  const label_style = props.label_style ?? transformToNativeStyle(field?.label_style);
  const label_color = error ? colors.state.error.fg : colors.text.muted;
  return (
    <View
      style={[
        styles.card,
        { backgroundColor: colors.surface.default, borderColor: colors.border.subtle },
        style,
      ]}
    >
      {label || field ? (
        <View style={styles.head}>
          <Text
            numberOfLines={1}
            style={[typography.labelSmall, styles.label, { color: label_color }, label_style]}
          >
            {label}
            {state_attrs.required ? <Text style={{ color: colors.state.error.border }}>{' *'}</Text> : null}
          </Text>
          {field && record ? (
            <FieldMetadataIndicators
              field={field}
              record={record}
              show_tooltip={show_tooltip}
              show_resources={show_resources}
            />
          ) : null}
        </View>
      ) : null}
      <View
        role="radiogroup"
        aria-label={label ?? field?.description}
        aria-required={!!state_attrs.required}
        aria-disabled={readonly}
        {...arrow_keys('radio')}
        style={[
          styles.options,
          readonly && styles.readonly,
          !!error && { borderWidth: 1, borderColor: colors.state.error.border },
        ]}
      >
        {options.map(option => {
          // Kept as it is for the item, which does its own conversion to text when it compares.
          const id = keyExtractor(option);
          return (
            <RadioSelectionItem
              key={String(id)}
              option={option}
              id={id}
              value={value}
              onSelect={onSelect}
              readonly={readonly}
            />
          );
        })}
        {onEmpty ? <Button title={translate('None')} variant="transparent" onPress={onEmpty} /> : null}
      </View>
      {notice}
    </View>
  );
});

interface RadioSelectionItemProps<O> {
  option: O;
  id: unknown;
  value: unknown;
  onSelect(option: O): void;
  readonly: boolean;
}

/**
 * Decides by itself whether it is chosen, so the parent passes the same `value` to each item.
 */
export function RadioSelectionItem<O extends RadioOption>(props: RadioSelectionItemProps<O>) {
  const { option, id, value, onSelect, readonly } = props;
  const { colors } = useTokens();
  // The basis of 96 grows with the user's text size, so a row holds fewer options when the text is
  // large: at a scale of 1.5 each one starts from 144. `flexGrow` then shares out the room that is
  // left in the row.
  const { fontScale } = useWindowDimensions();
  // Compared as text, so the number 5 matches "5". Null and undefined are ruled out first, or a
  // missing value would match an option whose key is null, as both become "null". The values 0 and
  // "" can still be chosen.
  const selected = value !== null && value !== undefined && String(id) === String(value);
  // `_selected` is taken out so that it isn't converted as if it were a style member. A style that
  // is no object counts as none.
  const { _selected, ...own }: Style = is_object(option.style) ? option.style : {};
  // The server's styles are made for browsers, and an invalid value would crash the phone app.
  const base: TextStyle = Object.keys(own).length ? transformToNativeStyle(own) : { fontWeight: '500' };
  // Worked out for options that aren't chosen too, because the ripple of a press already shows
  // this background.
  const chosen: TextStyle = is_object(_selected)
    ? transformToNativeStyle(_selected)
    : { fontWeight: '500', backgroundColor: colors.lightSelected };
  // Members of `chosen` win over those of `base`, and the others stay: a base with red text and a
  // chosen style with just a green background give red text on green. The background goes to the
  // whole button, the rest to the text.
  const { backgroundColor, ...text_style } = selected ? { ...base, ...chosen } : base;
  return (
    <Pressable
      role="radio"
      aria-label={option.rec_name}
      aria-checked={selected}
      disabled={readonly}
      onPress={() => onSelect(option)}
      android_ripple={readonly ? undefined : { color: chosen.backgroundColor ?? colors.lightSelected }}
      style={[
        styles.option,
        {
          flexBasis: 96 * fontScale,
          borderColor: selected ? colors.primary : colors.border.default,
          backgroundColor,
        },
      ]}
    >
      <Text
        numberOfLines={2}
        style={[typography.body, styles.text, { color: colors.text.primary }, text_style]}
      >
        {option.rec_name}
      </Text>
    </Pressable>
  );
}

/**
 * The negative top margin of `head` equals the card's padding, so the label line starts at the
 * card's inner edge.
 */
const styles = StyleSheet.create({
  card: {
    width: '100%',
    borderWidth: 1,
    borderRadius: radii.md,
    padding: spacing.md,
    ...elevation.low,
  },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: label_height,
    marginTop: -spacing.md,
    marginBottom: spacing.xs,
  },
  label: { flex: 1 },
  options: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm, borderRadius: radii.md },
  readonly: { backgroundColor: veils.busy },
  option: {
    flexGrow: 1,
    minHeight: 60,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: spacing.sm,
    borderWidth: 1,
    borderRadius: radii.md,
  },
  text: { textAlign: 'center' },
});
