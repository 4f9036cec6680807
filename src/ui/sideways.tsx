import { type ReactNode, useEffect, useRef, useState } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { Icon } from './icon';
import { Pressable } from './pressable';
import { ScrollView } from './scroll-view';

/** For the pressable area around a chip: high enough for a finger, while the chip itself can be lower. */
export const chip_room: ViewStyle = { minHeight: 44, justifyContent: 'center' };

/** Width of an arrow, in points: narrower than a finger, because it covers a part of the row. */
const arrow_width = 36;
/** In ms after a press: an arrow stays this long at the end of the row, or the next press would hit the last button. */
const stays = 1500;

type Side = 'left' | 'right';

/** A row of buttons that scrolls sideways. An arrow at either end shows that there are more, and scrolls to them. */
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
  const row = useRef<ScrollView>(null);
  const measured = useRef({ width: 0, content: 0, x: 0 });
  const [before, set_before] = useState(false);
  const [more, set_more] = useState(false);
  const measure = (part: Partial<typeof measured.current>) => {
    const { width, content, x } = Object.assign(measured.current, part);
    set_before(x > 8);
    set_more(width > 0 && content - width - x > 8);
  };
  const [pressed, set_pressed] = useState<{ side: Side }>();
  useEffect(() => {
    const timer = setTimeout(() => set_pressed(undefined), stays);
    return () => clearTimeout(timer);
  }, [pressed]);
  const scroll = (side: Side) => {
    set_pressed({ side });
    const { width, x } = measured.current;
    // Less than the width, so that the buttons under the arrow come into view.
    const distance = width - 2 * arrow_width;
    row.current?.scrollTo({ x: Math.max(0, side === 'left' ? x - distance : x + distance) });
  };
  // No label or tab stop: the row scrolls by itself when a keyboard or screen reader moves to a button.
  const arrow = (side: Side) => (
    <Pressable
      style={[styles.arrow, { [side]: 0, backgroundColor: ground }]}
      onPress={() => scroll(side)}
      repeats={`scroll ${side}`}
      tabIndex={-1}
      aria-hidden
    >
      <Icon name={`keyboard-double-arrow-${side}`} size={18} color={color} />
    </Pressable>
  );
  return (
    <View style={styles.fill}>
      <ScrollView
        ref={row}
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
      {before || pressed?.side === 'left' ? arrow('left') : null}
      {more || pressed?.side === 'right' ? arrow('right') : null}
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  arrow: {
    position: 'absolute',
    top: 0,
    bottom: 0,
    width: arrow_width,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
