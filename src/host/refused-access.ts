import { alert } from './alerts';
import { open_settings } from './links';

/** Tells the user which permission is missing, with a button to the system settings. */
export function tell_refused_access(translate: (text: string) => string, title: string, message: string) {
  alert(translate(title), translate(message), [
    { text: translate('Cancelar'), style: 'cancel' },
    { text: translate('Revisar Permisos'), onPress: () => void open_settings() },
  ]);
}
