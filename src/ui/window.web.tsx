import { useLayoutEffect, useRef } from 'react';
import { Modal, type ModalProps, View } from 'react-native';
import { VirtualizedListContextResetter } from 'react-native-web/dist/vendor/react-native/VirtualizedList/VirtualizedListContext';
import { WindowBars } from './safe-area';

/**
 * Takes the keyboard from the windows below. One that is still sliding in would otherwise take the focus back from the
 * search field or calendar of this one. Must come before the content, which may take the focus as soon as it is there.
 */
function OnTop() {
  const place = useRef<View>(null);
  useLayoutEffect(() => {
    const windows = [...document.querySelectorAll('[aria-modal]')];
    // Several windows can open at once, so this one is not always the last.
    const own = windows.findIndex(each => each.contains(place.current as unknown as Node));
    const below = windows.slice(0, own).map(each => each.closest<HTMLElement>('body > *:not([inert])'));
    for (const each of below) if (each) each.inert = true;
    return () => {
      for (const each of below) if (each) each.inert = false;
    };
  }, []);
  return <View ref={place} />;
}

/**
 * A window above the app. A list in it must not count as nested in the list that opened the window: the outer list
 * would wait for it, and not render its further rows. On phones `Modal` takes care of that itself.
 */
export const Window = ({ children, ...modal }: ModalProps) => (
  <Modal {...modal}>
    <VirtualizedListContextResetter>
      <OnTop />
      <WindowBars>{children}</WindowBars>
    </VirtualizedListContextResetter>
  </Modal>
);
