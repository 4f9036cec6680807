import { Modal, type ModalProps } from 'react-native';
import { useClosedKeyboard } from './open-windows';
import { WindowBars } from './safe-area';

/** A window above the app. The back key calls its `onRequestClose`. */
export function Window({ children, ...modal }: ModalProps) {
  useClosedKeyboard(modal.visible !== false);
  return (
    <Modal {...modal}>
      <WindowBars>{children}</WindowBars>
    </Modal>
  );
}
