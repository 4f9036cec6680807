/*
 * Draws one entry of a list as a pressable row: an optional checkbox, an optional icon, the label,
 * and a tick at the end when a single choice is picked. The row keeps no state of its own. It asks
 * `isSelected` at each render and gives the item back through `onPress`, so the list that owns the
 * choice must render it again to show a change.
 */
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { class_style, fills_row, Icon, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

/** An entry of a selection list. The list's `rec_name` says which member is the label. */
export interface Option {
  /**
   * Colours the label, and wins over a colour from the class styles because it comes last.
   */
  color?: string;
  icon?: { name: string; size?: number; color?: string };
  label_classname?: string;
  [member: string]: unknown;
}

export interface ItemProps<O> {
  item: O;
  rec_name: string;
  onPress(item: O): void;
  /**
   * Without it, the row is drawn as not picked.
   */
  isSelected?(item: O): boolean;
  multi?: boolean;
  item_style?: StyleProp<ViewStyle>;
  /**
   * Replaces the item's own `label_classname`; the two are not combined.
   */
  label_classname?: string;
  classname?: string;
  /** The row's role for screen readers. The default is "option". */
  role?: 'option' | 'menuitem' | 'button';
}

/** A row of a selection list. */
export function Item<O extends object>(props: ItemProps<O>) {
  const { rec_name, onPress, isSelected, multi, item_style, label_classname, classname } = props;
  // The label is read by a name known at run time, which the plain type `O` doesn't allow.
  const item = props.item as O & Option;
  const { colors } = useTokens();
  const picked = !!isSelected?.(item);
  // `multi` overrides a given role. The role also decides the state that is announced: a checkbox
  // is checked or not, an option is selected or not, and a menu item or button without `multi` has
  // neither.
  const role = multi ? 'checkbox' : (props.role ?? 'option');
  return (
    <Pressable
      role={role}
      aria-label={String(item[rec_name])}
      aria-checked={multi ? picked : undefined}
      aria-selected={role === 'option' ? picked : undefined}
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
      <View style={[styles.label, class_style(classname)]}>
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
          {String(item[rec_name] ?? '')}
        </Text>
      </View>
      {picked && !multi ? <Icon name="check" size={20} color={colors.primary} /> : null}
    </Pressable>
  );
}

/**
 * `minHeight` rather than a fixed height lets a row grow when its label wraps.
 */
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
  label: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  text: fills_row,
});
