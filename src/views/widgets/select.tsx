import { type ReactNode, useEffect, useRef, useState } from 'react';
import { StyleSheet, Text } from 'react-native';
import type { FieldState } from '../../../core/fields/types';
import { on_keys } from '../../host/keys';
import { fills_row, Icon, no_outline, typography, useLines, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import type { Option } from './selection-item';
import { SelectionList } from './selection-list';

interface Props<O> {
  options: readonly O[];
  /** The current value, as text. */
  value?: string | null;
  rec_name: string;
  dialog_title?: string;
  placeholder?: string;
  /** Without this property the select is disabled. Callers without a field pass an empty object. */
  state_attrs?: Partial<FieldState>;
  isDisabled?: boolean;
  /** When this becomes true and there is no value, the list opens by itself. */
  default_open?: boolean;
  reset_modal?(): void;
  onModalOpen?(): void;
  picked?: readonly O[];
  item_key?(item: O): unknown;
  notice?: ReactNode;
  /** Removes the value. The list offers this as "None". */
  onEmpty?(): void;
}

type SelectProps<O> = Props<O> &
  ({ multi?: false; onChange(item: O): void } | { multi: true; onChange(items: O[]): void });

/** Shows a value. A press opens a list to choose another one. */
export function Select<O extends object>(props: SelectProps<O>) {
  const { options, value, rec_name, dialog_title, placeholder, state_attrs, isDisabled } = props;
  const { default_open, reset_modal, onModalOpen, picked, item_key, notice, onEmpty } = props;
  const { colors } = useTokens();
  const [open, set_open] = useState(false);
  const lines = useLines(1);
  const disabled = isDisabled || !state_attrs || !!state_attrs.readonly;

  const latest = useRef({ value, reset_modal });
  latest.current = { value, reset_modal };
  useEffect(() => {
    if (!default_open || latest.current.value) return;
    set_open(true);
    latest.current.reset_modal?.();
  }, [default_open]);

  function show() {
    set_open(true);
    onModalOpen?.();
  }
  const close = () => set_open(false);
  const list = { open, title: dialog_title, options, rec_name, onClose: close, picked, item_key, notice };
  const chosen = options.find(option => String((option as Option).label) === String(value ?? '')) as
    | Option
    | undefined;
  const color = value ? (chosen?.color ?? colors.text.primary) : colors.text.muted;
  return (
    <>
      <Pressable
        role="combobox"
        aria-label={dialog_title ?? placeholder}
        aria-valuetext={value || undefined}
        aria-expanded={open}
        aria-haspopup="dialog"
        aria-required={!!state_attrs?.required}
        disabled={disabled}
        onPress={show}
        android_ripple={{ color: colors.lightSelected }}
        {...(disabled ? undefined : on_keys({ ' ': show, ArrowDown: show }))}
        style={[styles.row, no_outline]}
      >
        {/* A press shows a long value whole, in the list. A disabled select has no list, so it grows. */}
        <Text numberOfLines={disabled ? undefined : lines} style={[typography.body, styles.value, { color }]}>
          {value || placeholder}
        </Text>
        {disabled ? null : (
          <Icon name="arrow-drop-down" size={30} color={colors.primary} style={styles.arrow} />
        )}
      </Pressable>
      {props.multi ? (
        <SelectionList
          {...list}
          multi
          itemCallback={items => {
            close();
            props.onChange(items);
          }}
        />
      ) : (
        <SelectionList
          {...list}
          onEmpty={
            onEmpty &&
            (() => {
              close();
              onEmpty();
            })
          }
          itemCallback={item => {
            close();
            props.onChange(item);
          }}
        />
      )}
    </>
  );
}

const styles = StyleSheet.create({
  row: { flex: 1, flexDirection: 'row', alignItems: 'center', minHeight: 32 },
  value: { ...fills_row, fontWeight: '500' },
  // Without the empty edge of the icon, the arrow is in line with the calendars of dates and the menus of fields.
  arrow: { marginRight: -5 },
});
