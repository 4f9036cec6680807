import type { DialogProps } from '../session/notices/snacks';
import { DefaultBody, Modal } from '../web-kit/dialog-kit';

/** One dialog of the queue. Each lies 40px lower than the one before, so that all stay visible. */
export function ConfirmationDialog({ dialog, position, target }: DialogProps) {
  const Body = dialog.body_component ?? DefaultBody;
  return (
    <Modal
      open
      paper
      target={target}
      top={`calc(25% + ${position * 40}px)`}
      style={{ minWidth: '40%', minHeight: '15%', maxHeight: '48%', overflow: 'auto', padding: 24 }}
      onRequestClose={() => dialog.remove()}
    >
      <Body dialog={dialog} />
    </Modal>
  );
}
