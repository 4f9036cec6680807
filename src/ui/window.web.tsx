import { Modal, type ModalProps } from 'react-native';
import { VirtualizedListContextResetter } from 'react-native-web/dist/vendor/react-native/VirtualizedList/VirtualizedListContext';
import { WindowBars } from './safe-area';

/**
 * A window above the app. A list in it must not count as nested in the list that opened the window: the outer list
 * would wait for it, and not render its further rows. On phones `Modal` takes care of that itself.
 */
export const Window = ({ children, ...modal }: ModalProps) => (
  <Modal {...modal}>
    <VirtualizedListContextResetter>
      <WindowBars>{children}</WindowBars>
    </VirtualizedListContextResetter>
  </Modal>
);
