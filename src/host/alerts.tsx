import { Alert, type AlertButton } from 'react-native';

/** A message of the system's own, for what concerns the device: permissions, files that no app opens. */
export function alert(title: string, message?: string, buttons?: AlertButton[]) {
  Alert.alert(title, message, buttons);
}

/** The phone's system draws its alerts by itself. */
export const AlertLayer = () => null;
