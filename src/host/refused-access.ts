import { alert } from './alerts';
import { open_settings } from './links';

/** Tells the user which permission is missing, with a button to the system settings. */
export function tell_refused_access(title: string, message: string) {
  alert(title, message, [
    { text: 'Cancelar', style: 'cancel' },
    { text: 'Revisar Permisos', onPress: () => void open_settings() },
  ]);
}
