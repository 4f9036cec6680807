/*
 * Draws the snacks and dialogs queued in the context's `NotificationManager`, with the host's
 * components if set and those of `browser_notifications` otherwise. Both lists are observers, so a
 * change of queue or component draws them again.
 */
import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { browser_notifications } from './browser-notifications';
import { NotificationContext } from './contexts';

const target = 'notifications';

/** Draws every queued snack, even those that still wait, because the host's component acts only when it is mounted. */
export const SnackList = observer(() => {
  const manager = useContext(NotificationContext);
  const Snack = manager?.snack_component;
  if (!manager) return null;
  if (!Snack) {
    // This stack is drawn once for the whole list and gets no snacks from here, unlike a host's
    // component, which is drawn per snack.
    const { SnackStack } = browser_notifications;
    return SnackStack ? <SnackStack target={target} /> : null;
  }
  return manager.snack_queue.map((snack, position) => (
    <Snack key={snack.id} snack={snack} position={position} target={target} />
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
  // `extra_props` come last, so they win over the props before them.
  return manager.dialog_queue.map((dialog, position) => (
    <Dialog key={dialog.id} dialog={dialog} position={position} target={target} {...extra_props} />
  ));
});

export const NotificationArea = () => (
  <>
    <SnackList />
    <DialogList />
  </>
);
