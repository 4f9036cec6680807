import { Children, type ReactElement, type ReactNode, useEffect, useRef, useState } from 'react';
import { Platform, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { Icon } from './icon';
import { Pressable } from './pressable';
import { ScrollView } from './scroll-view';
import { arrow_width, arrows_over, type Measures, type Side, scrolled_to } from './whole-buttons';

/** For the pressable area around a chip: high enough for a finger, while the chip itself can be lower. */
export const chip_room: ViewStyle = { minHeight: 44, justifyContent: 'center' };

/** In ms after a press: an arrow stays this long at the end of the row, or the next press would hit the last button. */
const stays = 1500;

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
  const buttons = Children.toArray(children) as ReactElement[];
  const widths = useRef(new Map<unknown, number>());
  const measured = useRef<Measures>({ width: 0, content: 0, x: 0, buttons: [] });
  const [arrows, set_arrows] = useState({ left: 0, right: 0 });
  const measure = (part: Partial<Measures>) => {
    const known = buttons.map(({ key }) => widths.current.get(key) ?? 0);
    const next = arrows_over(Object.assign(measured.current, part, { buttons: known }));
    set_arrows(now => (now.left === next.left && now.right === next.right ? now : next));
  };
  const [pressed, set_pressed] = useState<{ side: Side }>();
  useEffect(() => {
    const timer = setTimeout(() => set_pressed(undefined), stays);
    return () => clearTimeout(timer);
  }, [pressed]);
  const scroll = (side: Side) => {
    set_pressed({ side });
    row.current?.scrollTo({ x: scrolled_to(side, measured.current) });
  };
  // No label or tab stop: the row scrolls by itself when a keyboard or screen reader moves to a button.
  const arrow = (side: Side) => (
    <Pressable
      style={[styles.arrow, styles[side], { width: arrows[side] || arrow_width, backgroundColor: ground }]}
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
        style={between_arrows}
        showsHorizontalScrollIndicator={false}
        contentContainerStyle={contentContainerStyle}
        onLayout={event => measure({ width: event.nativeEvent.layout.width })}
        onContentSizeChange={content => measure({ content })}
        onScroll={event => measure({ x: event.nativeEvent.contentOffset.x })}
        scrollEventThrottle={50}
      >
        {buttons.map(button => (
          <View
            key={button.key}
            onLayout={event => {
              widths.current.set(button.key, event.nativeEvent.layout.width);
              measure({});
            }}
          >
            {button}
          </View>
        ))}
      </ScrollView>
      {arrows.left || pressed?.side === 'left' ? arrow('left') : null}
      {arrows.right || pressed?.side === 'right' ? arrow('right') : null}
    </View>
  );
}

/** Makes browsers scroll a button that gets the keyboard focus into the room between the arrows. */
const between_arrows =
  Platform.OS === 'web' && ({ scrollPaddingLeft: arrow_width, scrollPaddingRight: arrow_width } as ViewStyle);

const styles = StyleSheet.create({
  fill: { flexGrow: 1, flexShrink: 1 },
  arrow: {
    position: 'absolute',
    top: 0,
    bottom: 0,
    justifyContent: 'center',
    paddingHorizontal: (arrow_width - 18) / 2,
  },
  left: { left: 0, alignItems: 'flex-start' },
  right: { right: 0, alignItems: 'flex-end' },
});
