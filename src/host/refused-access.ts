import { alert } from './alerts';
import { open_settings } from './links';

/** Says what the app may not use, and where that can be changed. */
export function tell_refused_access(title: string, message: string) {
  alert(title, message, [
    { text: 'Cancelar', style: 'cancel' },
    { text: 'Revisar Permisos', onPress: () => void open_settings() },
  ]);
}
