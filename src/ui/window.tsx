import { Modal, type ModalProps } from 'react-native';
import { useClosedKeyboard } from './open-windows';
import { WindowBars } from './safe-area';

/** A window above the app. The back key calls its `onRequestClose`. */
export function Window({ children, animationType, ...modal }: ModalProps) {
  useClosedKeyboard(modal.visible !== false);
  // Android moves the window as a whole, so a dark backdrop would slide in with a hard edge.
  const fades = modal.transparent && animationType === 'slide';
  return (
    <Modal {...modal} animationType={fades ? 'fade' : animationType}>
      <WindowBars>{children}</WindowBars>
    </Modal>
  );
}
