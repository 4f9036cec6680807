/**
 * Gives the Spanish for the texts about offline work, looked up by the full English text.
 * `set-up.ts` merges this table with the other Spanish ones and spreads it last, so a key that
 * also stands in another table gets its value from here. A key must match the text in the code to
 * the letter: if "Not sent yet" changes in the sync screen, its key has to change here too, or the
 * lookup no longer finds it. Placeholders such as {count} and {name} keep their names in the
 * translation, because they mark where a value goes.
 */
export const offline_spanish: { [name: string]: string } = {
  'You are offline, and this needs the network. Try again when you are connected.':
    'No tiene conexión y esto la necesita. Inténtelo de nuevo cuando la tenga.',
  "The server can't be reached. You work with what is on this device.":
    'No se puede contactar con el servidor. Trabaja con lo que hay en este dispositivo.',
  'Earlier changes are still on their way to the server. Try again in a moment.':
    'Hay cambios anteriores que aún van camino del servidor. Inténtelo de nuevo en un momento.',
  'Other work that was made offline builds on this record. Delete that first.':
    'Otro trabajo hecho sin conexión depende de este registro. Elimínelo primero.',
  "The server doesn't let this device synchronise now. What you save offline stays here until it does.":
    'El servidor no deja sincronizar este dispositivo por ahora. Lo que guarde sin conexión se queda aquí hasta que lo haga.',
  "The server doesn't take a change, perhaps because its photos are too large. It stays on this device.":
    'El servidor no acepta un cambio, quizá porque sus fotos son demasiado grandes. Se queda en este dispositivo.',
  Correct: 'Corregir',
  Yes: 'Sí',
  No: 'No',
  'Changes that have not reached the server: {count}.': 'Cambios que no han llegado al servidor: {count}.',
  'Files that have not reached the server: {count}.': 'Archivos que no han llegado al servidor: {count}.',
  'They stay on this device and are sent when you sign in here again.':
    'Se quedan en este dispositivo y se envían cuando vuelva a iniciar sesión aquí.',
  'They will be lost.': 'Se perderán.',
  'You are offline: signing in again needs the network.':
    'No tiene conexión: para volver a iniciar sesión hace falta la red.',
  'Work of somebody else waits on this device. It is sent when they sign in here.':
    'En este dispositivo espera trabajo de otra persona. Se envía cuando inicie sesión aquí.',
  'Not sent yet': 'Sin enviar',
  'Refused by the server': 'Rechazado por el servidor',
  'Waits to be sent': 'Pendiente de envío',
  'Saved on another device, or for another company.': 'Guardado en otro dispositivo o para otra empresa.',
  'Works offline': 'Funciona sin conexión',
  'Not on this device. Shown when you are online.': 'No está en este dispositivo. Se ve con conexión.',
  'You are offline, and this list is not on this device.':
    'No tiene conexión y esta lista no está en este dispositivo.',
  "The list couldn't be read.": 'No se pudo leer la lista.',
  'Send later': 'Enviar después',
  'The file is sent as soon as the server can be reached.':
    'El archivo se envía en cuanto se pueda contactar con el servidor.',
  'The file can be sent by itself as soon as the network is back.':
    'El archivo puede enviarse solo en cuanto vuelva la red.',
  'The server refused the file {name}.': 'El servidor rechazó el archivo {name}.',
  'The file {name} may have reached the server already. Send it again?':
    'Puede que el archivo {name} ya esté en el servidor. ¿Enviarlo de nuevo?',
  'Send again': 'Enviar de nuevo',
  "No, it's there": 'No, ya está',
};
