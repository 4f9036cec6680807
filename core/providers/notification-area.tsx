import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { browser_notifications } from '../notifications/browser-notifications';
import { NotificationContext } from '../session/contexts';
import { Boundary } from './boundary';

const target = 'notifications';
/** In place of a message that can't be drawn, such as one of a script whose text is an object. The page must stay. */
const nothing = () => null;

/** Draws every queued snack, even those that still wait, because the host's component acts only when it is mounted. */
export const SnackList = observer(() => {
  const manager = useContext(NotificationContext);
  const Snack = manager?.snack_component;
  if (!manager) return null;
  if (!Snack) {
    const { SnackStack } = browser_notifications;
    return (
      SnackStack && (
        <Boundary subject={manager.snack_queue.length} instead={nothing}>
          <SnackStack target={target} />
        </Boundary>
      )
    );
  }
  return manager.snack_queue.map((snack, position) => (
    <Boundary key={snack.id} subject={snack} instead={nothing}>
      <Snack snack={snack} position={position} target={target} />
    </Boundary>
  ));
});

export const DialogList = observer(() => {
  const manager = useContext(NotificationContext);
  if (!manager) return null;
  const { component: Dialog, extra_props } = manager.dialog_component || {
    component: browser_notifications.ConfirmationDialog,
    extra_props: {},
  };
  if (!Dialog) return null;
  return manager.dialog_queue.map((dialog, position) => (
    <Boundary key={dialog.id} subject={dialog} instead={nothing}>
      <Dialog dialog={dialog} position={position} target={target} {...extra_props} />
    </Boundary>
  ));
});

export const NotificationArea = () => (
  <>
    <SnackList />
    <DialogList />
  </>
);
