import { useState } from 'react';
import { Pressable, type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import {
  Button,
  class_style,
  Icon,
  radii,
  Sheet,
  spacing,
  typography,
  useTokens,
  VirtualList,
} from '../../ui';

/** An entry of a pick list: any object with a label under the list's `rec_name`. */
export interface Option {
  color?: string;
  icon?: { name: string; size?: number; color?: string };
  label_classname?: string;
  [member: string]: any;
}

export interface ItemProps<O> {
  item: O;
  rec_name: string;
  onPress(item: O): void;
  isSelected?(item: O): boolean;
  multi?: boolean;
  item_style?: StyleProp<ViewStyle>;
  label_classname?: string;
  classname?: string;
}

/** One row of a pick list. */
export function Item<O extends object>(props: ItemProps<O>) {
  const { rec_name, onPress, isSelected, multi, item_style, label_classname, classname } = props;
  const item = props.item as O & Option;
  const { colors } = useTokens();
  const picked = !!isSelected?.(item);
  return (
    <Pressable
      role={multi ? 'checkbox' : 'option'}
      aria-label={String(item[rec_name])}
      aria-checked={multi ? picked : undefined}
      onPress={() => onPress(item)}
      android_ripple={{ color: colors.lightSelected }}
      style={({ pressed }) => [
        styles.row,
        {
          borderColor: colors.border.subtle,
          backgroundColor: pressed ? colors.lightSelected : colors.surface.default,
        },
        item_style,
      ]}
    >
      {multi ? (
        <Icon
          name={picked ? 'check-box' : 'check-box-outline-blank'}
          size={24}
          color={picked ? colors.primary : colors.border.strong}
        />
      ) : null}
      <View style={[styles.label, class_style(classname) as ViewStyle]}>
        {item.icon ? (
          <Icon name={item.icon.name} size={item.icon.size ?? 20} color={item.icon.color ?? colors.primary} />
        ) : null}
        <Text
          style={[
            typography.body,
            styles.text,
            { color: colors.text.primary },
            class_style(label_classname ?? item.label_classname),
            item.color ? { color: item.color } : undefined,
          ]}
        >
          {item[rec_name]}
        </Text>
      </View>
    </Pressable>
  );
}

interface ListProps<O> {
  open: boolean;
  title?: string;
  options: readonly O[];
  rec_name: string;
  onClose(): void;
}

export type SelectionListProps<O> = ListProps<O> &
  ({ multi?: false; itemCallback(item: O): void } | { multi: true; itemCallback(items: O[]): void });

/** A pick list over the screen. With `multi`, "OK" hands over all picks at once. */
export function SelectionList<O extends object>(props: SelectionListProps<O>) {
  const { open, title, options, rec_name, onClose, multi } = props;
  const [picks, set_picks] = useState<readonly O[]>([]);

  const press = (item: O) => {
    if (!props.multi) props.itemCallback(item);
    else set_picks(picks.includes(item) ? picks.filter(other => other !== item) : [...picks, item]);
  };
  const ok = props.multi ? (
    <Button title="OK" style={styles.ok} onPress={() => props.itemCallback([...picks])} />
  ) : undefined;
  return (
    <Sheet open={open} title={title} onClose={onClose} scroll={false} footer={ok}>
      <VirtualList
        rows={options}
        row_key={(_item, place) => place}
        extraData={picks}
        style={styles.list}
        render_row={item => (
          <Item
            item={item}
            rec_name={rec_name}
            multi={multi}
            onPress={press}
            isSelected={one => picks.includes(one)}
          />
        )}
      />
    </Sheet>
  );
}

const styles = StyleSheet.create({
  row: {
    width: '100%',
    minHeight: 48,
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.md,
    borderBottomWidth: 1,
  },
  label: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.sm, borderRadius: radii.sm },
  text: { flexShrink: 1 },
  list: { flexGrow: 0, flexShrink: 1 },
  ok: { minWidth: '40%' },
});
