import { Modal, type ModalProps } from 'react-native';
import { VirtualizedListContextResetter } from 'react-native-web/dist/vendor/react-native/VirtualizedList/VirtualizedListContext';
import { WindowBars } from './safe-area';

/**
 * A list inside a window is none of the list that the window was opened from. Here the modal doesn't say so, as it
 * does on the phone: the outer list would wait for the inner one, and leave out the rows below.
 */
export const Window = ({ children, ...modal }: ModalProps) => (
  <Modal {...modal}>
    <VirtualizedListContextResetter>
      <WindowBars>{children}</WindowBars>
    </VirtualizedListContextResetter>
  </Modal>
);
