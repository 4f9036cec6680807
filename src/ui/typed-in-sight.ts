import { type RefObject, useCallback, useRef } from 'react';
import type { FlatList, LayoutChangeEvent, ScrollView } from 'react-native';
import { focused_input } from '../host/keyboard';

/** What phones and browsers alike know of a view that scrolls. */
interface Scroller extends Pick<Element, 'getBoundingClientRect' | 'scrollTop' | 'contains'> {
  scrollTo(place: { y: number; animated: boolean }): void;
}

/** Around an input: its field's label above, and the frame. */
const margins = { top: 26, bottom: 12 };

/** For what ends at the keyboard and gets lower as that comes: the input that is typed in stays in sight. */
export function useTypedInSight(list: RefObject<ScrollView | FlatList | null>) {
  const height = useRef(0);
  return useCallback(
    ({ nativeEvent }: LayoutChangeEvent) => {
      const before = height.current;
      height.current = nativeEvent.layout.height;
      const view = list.current?.getNativeScrollRef() as unknown as Scroller | undefined;
      const input = focused_input();
      if (height.current >= before || !view || !input || !view.contains(input)) return;
      const room = view.getBoundingClientRect();
      const typed = input.getBoundingClientRect();
      // Of one that is higher than the room, its beginning.
      const below = Math.min(typed.bottom + margins.bottom - room.bottom, typed.top - margins.top - room.top);
      if (below > 0) view.scrollTo({ y: view.scrollTop + below, animated: false });
    },
    [list],
  );
}
