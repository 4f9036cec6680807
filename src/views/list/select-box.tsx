import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { Icon, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

interface SelectBoxProps {
  /** The record's name, for screen readers. */
  name: string;
  selected: boolean;
  onPress(): void;
  style?: StyleProp<ViewStyle>;
}

/** The checkbox that selects a record. It is large enough for a finger, since a tap beside it opens the record. */
export function SelectBox({ name, selected, onPress, style }: SelectBoxProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  return (
    <Pressable
      role="checkbox"
      aria-checked={selected}
      aria-label={`${translate('Select')} ${name}`}
      onPress={onPress}
      style={[styles.box, style]}
    >
      <Icon
        name={selected ? 'check-box' : 'check-box-outline-blank'}
        size={22}
        color={selected ? colors.primary : colors.text.muted}
      />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  box: { width: 44, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
});
