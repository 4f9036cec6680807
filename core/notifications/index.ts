/**
 * What a browser host adds to the core's notifications. Only such a host imports this folder: it needs a page, and
 * the phone draws its own.
 */
import { browser_notifications } from '../session/browser-notifications';
import { ConfirmationDialog } from './confirmation-dialog';
import { SnackStack } from './snack-stack';

Object.assign(browser_notifications, { SnackStack, ConfirmationDialog });

export { DefaultBody, FormButton, Modal } from './dialog-kit';
export { pushEscapeHandler, useEscapeKey } from './escape-key';
export { Portal } from './portal';
