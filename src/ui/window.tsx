import { Modal, type ModalProps } from 'react-native';
import { WindowBars } from './safe-area';

/** A window above the app. The back key calls its `onRequestClose`. */
export const Window = ({ children, ...modal }: ModalProps) => (
  <Modal {...modal}>
    <WindowBars>{children}</WindowBars>
  </Modal>
);
