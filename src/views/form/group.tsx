/*
 * Draws a nested grid of fields, in a bordered box under a heading unless the group is headless. A
 * press on the heading goes to the group's `collapse`, and the group's own `collapsed` decides
 * whether the grid is drawn, so the component holds no state.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, View } from 'react-native';
import type { GroupField } from '../../../core/fields/containers';
import { radii, useLines, useTokens } from '../../ui';
import type { WidgetProps } from '../widgets/types';
import { SubGrid } from './form-grid';
import { transformToNativeStyle } from './native-style';
import { SectionHeader } from './section-header';

type Props = Pick<WidgetProps, 'field' | 'record' | 'openCamera' | 'remove_extra_height'>;

/** A group of fields with a layout of its own. */
export const Group = observer(({ field, record, openCamera, remove_extra_height }: Props) => {
  const { colors } = useTokens();
  const lines = useLines(1);
  const group = field as GroupField;
  const { sub_screen, headless, collapsed } = group;
  // Comes after the hooks, which must run in the same order on each render.
  if (!sub_screen) return null;
  // The arrow takes its colour from here, else from the field's style for this record. A colour
  // that isn't a string has been dropped by then, so it counts as missing.
  const label_style = transformToNativeStyle(group.label_style);
  return (
    <View style={headless ? undefined : [styles.box, { borderColor: colors.border.subtle }]}>
      {headless ? null : (
        <SectionHeader
          field={group}
          record={record}
          lines={lines}
          style={label_style}
          arrow_color={
            (label_style.color ?? transformToNativeStyle(group.get_style(record)).color) as string | undefined
          }
          onPress={() => group.collapse()}
        />
      )}
      {collapsed ? null : (
        <SubGrid sub_screen={sub_screen} openCamera={openCamera} remove_extra_height={remove_extra_height} />
      )}
    </View>
  );
});

const styles = StyleSheet.create({ box: { borderWidth: 1, borderRadius: radii.md, overflow: 'hidden' } });
