import { Modal } from 'react-native';
import { VirtualizedListContextResetter } from 'react-native-web/dist/vendor/react-native/VirtualizedList/VirtualizedListContext';
import type { WindowProps } from './window';

/**
 * A list inside a window is none of the list that the window was opened from. Here the modal doesn't say so, as it
 * does on the phone: the outer list would wait for the inner one, and leave out the rows below.
 */
export const Window = ({ root: _, children, ...modal }: WindowProps) => (
  <Modal {...modal}>
    <VirtualizedListContextResetter>{children}</VirtualizedListContextResetter>
  </Modal>
);
