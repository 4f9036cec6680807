import { Modal, type ModalProps } from 'react-native';
import { WindowBars } from './safe-area';

/** A layer above the app, with the back key's events. */
export const Window = ({ children, ...modal }: ModalProps) => (
  <Modal {...modal}>
    <WindowBars>{children}</WindowBars>
  </Modal>
);
