import { type RefObject, useCallback, useRef } from 'react';
import type { LayoutChangeEvent } from 'react-native';
import { focused_input } from '../host/keyboard';

/** The members of a scroll view that phones and browsers share. */
interface Scroller extends Pick<Element, 'getBoundingClientRect' | 'scrollTop' | 'contains'> {
  scrollTo(place: { y: number; animated: boolean }): void;
}

/** Room to keep visible around an input: its label above, and its frame. */
const margins = { top: 26, bottom: 12 };

/** Keeps the focused input visible when the keyboard opens. Pass the result to `onLayout` of the scroll view. */
export function useVisibleInput(list: RefObject<{ getNativeScrollRef(): unknown } | null>) {
  const height = useRef(0);
  return useCallback(
    ({ nativeEvent }: LayoutChangeEvent) => {
      const before = height.current;
      height.current = nativeEvent.layout.height;
      const view = list.current?.getNativeScrollRef() as Scroller | undefined;
      const input = focused_input();
      if (height.current >= before || !view || !input || !view.contains(input)) return;
      const room = view.getBoundingClientRect();
      const typed = input.getBoundingClientRect();
      // For an input that is higher than the view, show its beginning.
      const below = Math.min(typed.bottom + margins.bottom - room.bottom, typed.top - margins.top - room.top);
      if (below > 0) view.scrollTo({ y: view.scrollTop + below, animated: false });
    },
    [list],
  );
}
