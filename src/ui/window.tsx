import { Modal, type ModalProps } from 'react-native';

export interface WindowProps extends ModalProps {
  /** Drawn at the root of the app, where other windows may be open already. */
  root?: boolean;
}

/** A layer above the app, with the back key's events. */
export const Window = ({ root: _, ...modal }: WindowProps) => <Modal {...modal} />;
