import { Alert, type AlertButton } from 'react-native';

/** Shows a dialog of the operating system, for matters of the device: permissions, or files that no app opens. */
export function alert(title: string, message?: string, buttons?: AlertButton[]) {
  Alert.alert(title, message, buttons);
}

/** Renders nothing here: the phone's system draws its alerts. The browser build draws them in this layer. */
export const AlertLayer = () => null;
