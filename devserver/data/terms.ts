/** English text to Spanish text: texts of the app and of the server's own descriptions. */
export const terms: Record<string, string> = {
  Parties: 'Clientes, proveedores y otros contactos comerciales',
  Sales: 'Pedidos de venta y seguimiento de entregas pendientes',
  Products: 'Catálogo de productos y tarifas vigentes',
  Tasks: 'Tareas',
  Save: 'Guardar',
  Cancel: 'Cancelar',
  Delete: 'Eliminar',
  Search: 'Buscar',
};
