/** Spanish translations of the app's own texts, which neither the server nor the core translates. */
export const spanish: { [name: string]: string } = {
  Actions: 'Acciones',
  'Add file': 'Añadir archivo',
  'Add filter': 'Añadir filtro',
  'Agent sessions': 'Sesiones de agentes',
  'An error occurred while retrieving your data. Please review the changes made to this view.':
    'Se ha producido un error al obtener sus datos. Revise los cambios hechos en esta vista.',
  Back: 'Atrás',
  'The connection was lost while this record was being saved. The server has one with the same values: "{name}". Is it this one?':
    'La conexión se perdió mientras se guardaba este registro. El servidor tiene uno con los mismos valores: "{name}". ¿Es este?',
  "The connection was lost while this record was being saved, and the server can't say whether it has it. Save it again?":
    'La conexión se perdió mientras se guardaba este registro, y el servidor no puede decir si lo tiene. ¿Guardarlo de nuevo?',
  'Save again': 'Guardar de nuevo',
  'No, save a new one': 'No, guardar uno nuevo',
  "Yes, that's it": 'Sí, es este',
  "Can't reach the server. Your message is sent as soon as you are connected.":
    'No se puede conectar con el servidor. Su mensaje se enviará en cuanto tenga conexión.',
  "Can't reach the server. Your changes are kept: try again when you are connected.":
    'No se puede conectar con el servidor. Sus cambios se conservan: inténtelo de nuevo cuando tenga conexión.',
  "Can't reach the server, so this was not done. Try again when you are connected.":
    'No se puede conectar con el servidor, así que esto no se ha hecho. Inténtelo de nuevo cuando tenga conexión.',
  'Saving: {count} of {all}': 'Guardando: {count} de {all}',
  'The move was undone.': 'El cambio de lugar se ha deshecho.',
  Chat: 'Chat',
  'Delete this comment for everybody?': '¿Eliminar este comentario para todos?',
  'Delete this file for everybody?': '¿Eliminar este archivo para todos?',
  "Can't reach the server. Check your connection and try again.":
    'No se puede contactar con el servidor. Compruebe su conexión e inténtelo de nuevo.',
  "This can't be found. It may have been deleted, or you may no longer have access to it.":
    'No se encuentra. Es posible que se haya eliminado o que ya no tenga acceso.',
  "The server's answer can't be used. Try again later.":
    'La respuesta del servidor no sirve. Inténtelo de nuevo más tarde.',
  'Check provided user and password': 'Compruebe el usuario y la contraseña',
  'Check your connection and try again.': 'Compruebe su conexión e inténtelo de nuevo.',
  'Choose month and year': 'Elegir mes y año',
  'Clear filters': 'Quitar filtros',
  'Clear selection': 'Quitar selección',
  Contain: 'Contiene',
  'Copied !': 'Copiado',
  '{count} workflow steps are running in the background. The records will update when they finish.':
    '{count} pasos del flujo se ejecutan en segundo plano. Los registros se actualizarán cuando terminen.',
  'This version of the app can\'t show the next step: "{type}".':
    'Esta versión de la aplicación no puede mostrar el siguiente paso: "{type}".',
  'This step has been answered or closed.': 'Este paso ya tiene respuesta o se ha cerrado.',
  '1 record': '1 registro',
  '{count} records': '{count} registros',
  'This takes effect at once, without saving.': 'Tiene efecto de inmediato, sin guardar.',
  'With {lists}': 'Con {lists}',
  'The connection was lost while this comment was being sent. The record has one like it. Is it this one?':
    'Se perdió la conexión al enviar este comentario. El registro tiene uno igual. ¿Es este?',
  'The connection was lost while this file was being sent. The record has one with the name "{name}". Is it this one?':
    'Se perdió la conexión al enviar este archivo. El registro tiene uno llamado "{name}". ¿Es este?',
  'No, send it': 'No, enviarlo',
  'Deleted meanwhile from "{list}": {names}. The record itself is still there, and can be saved.':
    'Se ha eliminado entretanto de "{list}": {names}. El registro sigue ahí, y se puede guardar.',
  'Deleted meanwhile, and taken off the list: {names}':
    'Se ha eliminado entretanto, y ya no está en la lista: {names}',
  'Left out, because it was deleted meanwhile: {names}':
    'Se ha omitido, porque se ha eliminado entretanto: {names}',
  'Deselect all': 'No seleccionar nada',
  Keep: 'Conservar',
  'Enter what you are looking for': 'Indique qué busca',
  False: 'Falso',
  'File type not allowed': 'Tipo de archivo no permitido',
  Filters: 'Filtros',
  'Group By': 'Agrupar por',
  Help: 'Ayuda',
  Includes: 'Incluye',
  'It is kept here. Check your connection and try again.':
    'Se conserva aquí. Compruebe su conexión e inténtelo de nuevo.',
  'Loading...': 'Cargando...',
  'Mark all read': 'Marcar todo como leído',
  'Max file size is ': 'El tamaño máximo es ',
  Menu: 'Menú',
  Move: 'Mover',
  'New event': 'Nuevo evento',
  'not supported on mobile': 'no disponible en el móvil',
  'Next month': 'Mes siguiente',
  'Next record': 'Registro siguiente',
  '{node} failed': '{node} ha fallado',
  '{node} finished': '{node} ha terminado',
  '{node} is running in the background. The list will update when it finishes.':
    '{node} se ejecuta en segundo plano. La lista se actualizará cuando termine.',
  '{node} is running in the background. The record will update when it finishes.':
    '{node} se ejecuta en segundo plano. El registro se actualizará cuando termine.',
  'No items — tap + to add': 'Sin elementos: toque + para añadir',
  'No read notifications': 'No hay notificaciones leídas',
  'No records to show': 'No hay registros que mostrar',
  'No results match your filters': 'Ningún resultado cumple los filtros',
  not: 'no es',
  'Nothing searched for yet': 'Todavía no se ha buscado nada',
  'Nothing here for you yet': 'Todavía no hay nada para usted',
  Notifications: 'Notificaciones',
  'Not Includes': 'No incluye',
  'Not supported view': 'Vista no disponible',
  'No unread notifications': 'No hay notificaciones sin leer',
  'Only image files are allowed. Invalid files: ': 'Solo se permiten imágenes. Archivos no válidos: ',
  'Open menu': 'Abrir menú',
  'Close menu': 'Cerrar menú',
  Photo: 'Foto',
  'Please complete the required fields.': 'Complete los campos obligatorios.',
  'Previous month': 'Mes anterior',
  'Previous record': 'Registro anterior',
  'Pull down to refresh': 'Deslice hacia abajo para actualizar',
  Read: 'Leídas',
  'Report in progress...': 'Reporte en progreso...',
  contains: 'contiene',
  'Remove file': 'Quitar archivo',
  'Remove filter': 'Quitar filtro',
  Results: 'resultados',
  'Previous page': 'Página anterior',
  'Next page': 'Página siguiente',
  Search: 'Buscar',
  Select: 'Seleccionar',
  'Select all': 'Seleccionar todo',
  selected: 'seleccionados',
  'Sign out': 'Cerrar sesión',
  'Save your changes before asking the agent: the record could not be saved.':
    'Guarde sus cambios antes de preguntar al agente: no se pudo guardar el registro.',
  'Action executed successfully': 'Acción ejecutada',
  'The agent may have changed this record. Save or discard your changes to see them.':
    'El agente puede haber cambiado este registro. Guarde o descarte sus cambios para verlo.',
  "The server didn't answer, so it may be there already. It is kept here until you discard it.":
    'El servidor no ha respondido: puede que ya esté allí. Se conserva aquí hasta que lo descarte.',
  'The file may not have arrived': 'Puede que el archivo no haya llegado',
  "The file wasn't sent": 'El archivo no se ha enviado',
  'The file is stored. You find it in the same menu.':
    'El archivo está guardado. Lo encuentra en el mismo menú.',
  "The camera can't be used": 'No se puede usar la cámara',
  'The photo could not be taken': 'No se pudo hacer la foto',
  'The file could not be read': 'No se pudo leer el archivo',
  "The menu couldn't be loaded": 'No se pudo cargar el menú',
  "The records couldn't be loaded": 'No se pudieron cargar los registros',
  'These records were loaded before.': 'Estos registros se cargaron antes.',
  "The server can't be reached": 'No se puede conectar con el servidor',
  'The server has no such view.': 'El servidor no tiene esta vista.',
  "The sign-in form couldn't be loaded": 'No se pudo cargar el formulario de acceso',
  "This action can't be executed from multiple records":
    'Esta acción no se puede ejecutar con varios registros',
  "The actions of this view couldn't be loaded": 'No se pudieron cargar las acciones de esta vista',
  "This view couldn't be loaded": 'No se pudo cargar esta vista',
  'This View is not available in offline mode': 'Esta vista no está disponible sin conexión',
  Time: 'Hora',
  True: 'Verdadero',
  'Try adjusting or clearing your filters': 'Cambie o quite los filtros',
  "The photos couldn't be read": 'No se han podido leer las fotos',
  'Write a whole number': 'Escriba un número entero',
  "This number can't be read": 'No se puede leer este número',
  'Write {whole} or {fraction}': 'Escriba {whole} o {fraction}',
  'Try again': 'Intentar de nuevo',
  'Try again later.': 'Inténtelo de nuevo más tarde.',
  'Use a different server': 'Usar otro servidor',
  'Use photo': 'Usar la foto',
  Watch: 'Ver',
  'You are offline: "{name}" can\'t be used in a search now.':
    'No tiene conexión: "{name}" no se puede usar ahora en una búsqueda.',
  'You are offline: "{name}" can only be changed with a network. Your changes are still here.':
    'No tiene conexión: "{name}" solo se puede cambiar con conexión. Sus cambios siguen aquí.',
  'The server may already have this. You can delete it as soon as the server has answered.':
    'Es posible que el servidor ya lo tenga. Podrá eliminarlo en cuanto el servidor responda.',
  'The server already had "{name}", which you deleted offline. Delete it again.':
    'El servidor ya tenía "{name}", que usted eliminó sin conexión. Elimínelo de nuevo.',
  'This record has reached the server. Open it again from its list to change it.':
    'Este registro ya está en el servidor. Ábralo de nuevo desde su lista para cambiarlo.',
  'This could not be stored on the device. Your changes are still here.':
    'Esto no se pudo guardar en el dispositivo. Sus cambios siguen aquí.',
  "This device can't keep your work for offline use. Stay connected to save your changes.":
    'Este dispositivo no puede conservar su trabajo sin conexión. Siga conectado para guardar sus cambios.',
  'The server refused what you saved offline.': 'El servidor rechazó lo que guardó sin conexión.',
  'Go on without this? It stays on this device, and is sent again afterwards.':
    '¿Continuar sin esto? Se queda en este dispositivo y se vuelve a enviar después.',
  'Go on': 'Continuar',
  '"Discard" also discards what builds on it: {names}':
    '"Descartar" también descarta lo que se basa en él: {names}',
  'You are offline': 'No tiene conexión',
  "This record can't be found": 'No se encuentra este registro',
  "This record couldn't be loaded": 'No se ha podido cargar este registro',
  'It may have been deleted, or you may no longer have access to it.':
    'Es posible que se haya eliminado o que ya no tenga acceso a él.',
  'Your user has no menu on this server. Ask your administrator for access.':
    'Su usuario no tiene menú en este servidor. Pida acceso a su administrador.',
  'Back to the list': 'Volver a la lista',
  'Other camera': 'Otra cámara',
  'Sending the file…': 'Enviando el archivo…',
  'Take photo': 'Hacer foto',
  Untitled: 'Sin título',
  Underline: 'Subrayado',
  'Bulleted list': 'Lista con viñetas',
  'Numbered list': 'Lista numerada',
  'No attachments on this field yet.': 'Todavía no hay archivos adjuntos en este campo.',
  'A step': 'Un paso',
  'Locked until {node} is done.': 'Bloqueado hasta que termine: {node}.',
};
