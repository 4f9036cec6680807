import { observer } from 'mobx-react-lite';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { StyleSheet, Text, useWindowDimensions, type View } from 'react-native';
import { is_temporal } from '../../../core/expr/temporal';
import type { DateField as DateModel } from '../../../core/fields/date';
import { useTranslate } from '../../hooks/translate';
import { DatePicker } from '../../host/date-picker';
import { on_keys } from '../../host/keys';
import { Icon, no_outline, radii, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { useCellHeight } from '../grid/grid-item';
import { text_of } from './text-of';
import { emptier, type WidgetProps } from './types';

/** Minimum width for the text with its icon, in points at normal text size. */
const least_with_sign = { date: 110, datetime: 186 };

/** Shows a date, with its time if it has one, in the user's format. A press opens the picker. */
export const DateField = observer((props: WidgetProps) => {
  const { record, value, state_attrs, onChange, focusedField, setFocus, focusNextField, style } = props;
  const field = props.field as DateModel;
  const { colors } = useTokens();
  const translate = useTranslate();
  const [open, set_open] = useState(false);
  const has_picked = useRef(false);
  const readonly = !!state_attrs.readonly;
  const kind = field.type === 'datetime' ? 'datetime' : 'date';

  const min = field.get_min_value(record) || undefined;
  // Outside a render, `get_min_value` also clears a value before the limit. Do that only when an edit of another field
  // has moved the limit: opening a record must not remove its stored value, and neither must midnight.
  const limit = field.min_date === '{_today}' ? undefined : min?.format('YYYY-MM-DD');
  const known = useRef({ record, limit });
  useEffect(() => {
    const { current } = known;
    known.current = { record, limit };
    if (current.record === record && current.limit !== limit) field.get_min_value(record);
  }, [field, record, limit]);

  const empty = emptier(props);
  const text = text_of(field, record);
  // In half a row of a phone, the icon is hidden to leave room for the text.
  const [is_narrow, set_narrow] = useState(false);
  const least = least_with_sign[kind] * useWindowDimensions().fontScale;
  const row = useRef<View>(null);
  const measure = () => {
    const width = row.current?.getBoundingClientRect().width;
    if (width) set_narrow(width < least);
  };
  // Measured before the first paint. `onLayout` alone would come some frames later, and move the fields below: beside
  // the icon, the text may need a second line.
  useLayoutEffect(measure, [least]);
  useCellHeight(is_narrow);
  const show = () => {
    field.set_focus(true);
    set_open(true);
  };
  const has_focus = !!focusedField && [field.name, field.original_name].includes(focusedField);
  useEffect(() => {
    if (!has_focus) return;
    // Reset the focus, or the picker would open again for the next record, or on the way back to this field.
    setFocus?.('');
    if (!readonly && !has_picked.current) show();
  }, [has_focus]);
  return (
    <>
      <Pressable
        ref={row}
        role="combobox"
        aria-label={field.description}
        aria-valuetext={text || undefined}
        aria-expanded={open}
        aria-haspopup="dialog"
        aria-required={!!state_attrs.required}
        disabled={readonly}
        onPress={show}
        onLayout={measure}
        {...(readonly ? undefined : on_keys({ ' ': show, ArrowDown: show }))}
        style={({ pressed }) => [
          styles.row,
          no_outline,
          pressed && { backgroundColor: colors.lightSelected },
        ]}
      >
        <Text
          numberOfLines={2}
          style={[
            typography.body,
            styles.text,
            is_narrow && styles.whole,
            { color: text ? colors.text.primary : colors.text.placeholder },
            style,
          ]}
        >
          {text}
        </Text>
        {is_narrow ? null : (
          <Icon name="calendar-today" size={20} color={readonly ? colors.text.muted : colors.primary} />
        )}
      </Pressable>
      {open ? (
        <DatePicker
          kind={kind}
          value={is_temporal(value) && value.isValid() ? value.toDate() : undefined}
          min={min?.toDate()}
          whole_days={!!field.filter}
          title={field.description}
          lang={field.locale?.lang}
          translate={translate}
          onClose={() => set_open(false)}
          onEmpty={
            empty &&
            (() => {
              set_open(false);
              empty();
            })
          }
          onPick={(picked, is_last) => {
            onChange(field.format_value(picked));
            if (!is_last) return;
            set_open(false);
            has_picked.current = true;
            focusNextField?.(field.name);
          }}
        />
      ) : null}
    </>
  );
});

const styles = StyleSheet.create({
  row: { flex: 1, flexDirection: 'row', alignItems: 'center', minHeight: 32, borderRadius: radii.sm },
  text: { flex: 1, fontWeight: '500' },
  whole: { fontSize: 14 },
});
