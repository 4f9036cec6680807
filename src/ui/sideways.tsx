import { type ReactNode, useRef, useState } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { Icon } from './icon';
import { ScrollView } from './scroll-view';
import { spacing } from './tokens';

/** For the pressable area around a chip: high enough for a finger, while the chip itself can be lower. */
export const chip_room: ViewStyle = { minHeight: 44, justifyContent: 'center' };

/** A row of buttons that scrolls sideways. An arrow at either end shows that there are more. */
export function Sideways({
  color,
  ground,
  contentContainerStyle,
  children,
}: {
  color: string;
  /** Background colour of the bar, also used behind the arrows. */
  ground: string;
  contentContainerStyle?: StyleProp<ViewStyle>;
  children: ReactNode;
}) {
  const measured = useRef({ width: 0, content: 0, x: 0 });
  const [before, set_before] = useState(false);
  const [more, set_more] = useState(false);
  const measure = (part: Partial<typeof measured.current>) => {
    const { width, content, x } = Object.assign(measured.current, part);
    set_before(x > 8);
    set_more(width > 0 && content - width - x > 8);
  };
  const arrow = (side: 'left' | 'right') => (
    <View style={[styles.more, { [side]: 0, backgroundColor: ground }]} aria-hidden>
      <Icon name={`keyboard-double-arrow-${side}`} size={18} color={color} />
    </View>
  );
  return (
    <View style={styles.fill}>
      <ScrollView
        horizontal
        showsHorizontalScrollIndicator={false}
        contentContainerStyle={contentContainerStyle}
        onLayout={event => measure({ width: event.nativeEvent.layout.width })}
        onContentSizeChange={content => measure({ content })}
        onScroll={event => measure({ x: event.nativeEvent.contentOffset.x })}
        scrollEventThrottle={50}
      >
        {children}
      </ScrollView>
      {before ? arrow('left') : null}
      {more ? arrow('right') : null}
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  more: {
    position: 'absolute',
    top: 0,
    bottom: 0,
    justifyContent: 'center',
    paddingHorizontal: spacing.xs,
    pointerEvents: 'none',
  },
});
