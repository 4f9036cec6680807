import { Modal } from 'react-native';

/** A layer above the app, with the back key's events. */
export const Window = Modal;
