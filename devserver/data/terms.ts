/** Spanish translations, one "English|Spanish" in each line: texts of the server's views and of the app. */
const table = `
Parties|Clientes, proveedores y otros contactos comerciales
Sales|Pedidos de venta y seguimiento de entregas pendientes
Products|Catálogo de productos, tarifas vigentes y existencias
Documents|Contratos, certificados y demás documentación de la empresa
Stock movements|Movimientos de existencias entre almacenes y estanterías
Tasks|Tareas
Worklist|Asuntos pendientes
Directory|Directorio
Calendar|Calendario de tareas y visitas del equipo comercial
Today|Hoy
Today's tasks|Tareas de hoy
Tasks today|Tareas hoy
Sales to confirm|Pedidos por confirmar
Hello|Hola
Well done|Bien hecho
Every kind of tile|Todos los tipos de mosaico
Deliveries|Repartos
Delivery plan|Plan de repartos
First day|Primer día
Last day|Último día
Carrier|Transportista
Own van|Furgoneta propia
Haulier|Empresa de transporte
Ship|Barco
Work overview|Resumen del trabajo
Sales overview|Resumen de ventas
Drafts of sales|Borradores de ventas
News|Novedades
Turnover|Facturación
Sales by month|Ventas por mes
Welcome|Bienvenida
Every kind of field|Todos los tipos de campo disponibles
Inspections|Inspecciones
Sales and customers|Ventas, clientes y relaciones comerciales
Papers|Documentación
Warehouse|Almacén y logística
Work|Trabajo pendiente
Samples|Ejemplos
Food business|Negocio de alimentación
Party|Cliente
Sale|Pedido
Product|Producto
Task|Tarea
Document|Documento
Stock movement|Movimiento de existencias
Specimen|Ejemplar
Customers|Clientes
Suppliers|Proveedores
Inactive|Inactivos
Name|Nombre
Code|Código
Kind|Tipo
Customer|Cliente
Supplier|Proveedor
Country|País
Salesperson|Comercial
Phone|Teléfono
Customer since|Cliente desde
Tags|Etiquetas
Active|Activo
Open sales|Pedidos abiertos
Credit limit|Límite de crédito
E-mail|Correo electrónico
Contacts|Contactos
Contact|Contacto
New|Nuevo
New contact|Nuevo contacto
Addresses|Direcciones
Address|Dirección
New address|Nueva dirección
Notes|Notas
Role|Función
Purchasing|Compras
Accounting|Contabilidad
Street|Calle
ZIP code|Código postal
City|Ciudad
For deliveries|Para entregas
From|Desde
To|Hasta
Open|Abierto
Done|Hecho
Not done|Sin terminar
Late|Con retraso
Last 30 days|Últimos 30 días
Urgent|Urgente
Newest first|Primero los más recientes
Largest first|Primero los mayores
Number|Número
Date|Fecha
State|Estado
Draft|Borrador
In credit check|En revisión de crédito
Waits for approval|Pendiente de aprobación
Confirmed|Confirmado
Cancelled|Cancelado
Blocked|Bloqueado
Total|Total
Pages|Páginas
Priority|Prioridad
Low|Baja
Normal|Normal
Delivery|Entrega
Deliver to|Entregar en
Delivery {number}|Entrega {number}
Credit check|Revisión de crédito
Reserve stock|Reserva de existencias
Approve|Aprobar
Approve and reserve stock|Aprobar y reservar existencias
Refuse|Rechazar
Why is it cancelled?|¿Por qué se anula?
<h3>On its way</h3><p>The customer has been told.</p>|<h3>En camino</h3><p>Se ha avisado al cliente.</p>
Mark as urgent|Marcar como urgente
Marked as urgent|Marcado como urgente
Check credit|Revisar crédito
Print|Imprimir
Printed|Impreso
Sent to the customer|Enviado al cliente
Confirm|Confirmar
Approve...|Aprobar...
Deliver|Entregar
Cancel sale|Anular pedido
Lines|Líneas
New line|Nueva línea
Customer phone|Teléfono del cliente
Reason of approval|Motivo de la aprobación
Reason|Motivo
Valid until|Válido hasta
Comment|Comentario
10 % off all lines|10 % de descuento en todas las líneas
Send by e-mail|Enviar por correo
Quantity|Cantidad
Price|Precio
Discount %|Descuento %
Amount|Importe
Note|Nota
Category|Categoría
In stock|Existencias
Unit|Unidad
Piece|Pieza
Pack|Paquete
Pallet|Palé
Order 100 more|Pedir 100 más
Picture|Imagen
Description|Descripción
Title|Título
Assignee|Responsable
Due|Vencimiento
Progress %|Progreso %
Start|Inicio
End|Fin
Reference|Referencia
Time|Hora
Direction|Sentido
In|Entrada
Out|Salida
Shelf|Estantería
By|Por
Cost|Coste
Weight kg|Peso kg
Checked|Comprobado
Remark|Observación
Mark as checked|Marcar como comprobado
Contract|Contrato
Certificate|Certificado
Other|Otro
File|Archivo
New sale|Nuevo pedido
New task|Nueva tarea
Turnover|Facturación
Save|Guardar
Saved|Guardado
Delete|Eliminar
Export|Exportar
Cancel|Cancelar
Search|Buscar
Logo|Logotipo
Edit|Editar
Day|Día
Where to|Destino
Sale lines|Líneas del pedido
Sale line|Línea del pedido
Approval|Aprobación
Contact rows|Contactos
Address rows|Direcciones
Record|Registro
Text line|Línea de texto
Text area|Texto largo
Hidden text|Texto oculto
Whole number|Número entero
Decimal number|Número decimal
Decimal number times two|El doble del número decimal
Yes or no|Sí o no
Days and times|Días y horas
Day and time|Día y hora
The day after|El día siguiente
One of several|Uno de varios
Some of several|Algunos de varios
Red|Rojo
Green|Verde
Blue|Azul
Monday|Lunes
Wednesday|Miércoles
Friday|Viernes
Linked record|Registro vinculado
Linked record that depends|Registro vinculado dependiente
Linked records|Registros vinculados
Files|Archivos
File name|Nombre del archivo
Record of any model|Registro de cualquier modelo
Records of several models|Registros de varios modelos
Child records|Registros hijos
Item|Elemento
New item|Nuevo elemento
Keys and values|Claves y valores
Formatted text|Texto con formato
Worked out by the server|Calculado por el servidor
Looked up|Consultado
Looked up day|Día consultado
First page|Primera página
Second page|Segunda página
On the first page|En la primera página
On the second page|En la segunda página
Add one|Sumar uno
Run a script|Ejecutar un guion
Ask first|Preguntar antes
Plain values of {name}|Valores simples de {name}
Inspection|Inspección
Good|Bien
Poor|Mal
<p>Delete for good?</p>|<p>¿Eliminar definitivamente?</p>
<p>Mark the chosen sales as <b>urgent</b>?</p>|<p>¿Marcar los pedidos elegidos como <b>urgentes</b>?</p>
Every kind of setting|Todos los ajustes posibles
Machines|Máquinas
Single machines|Cada máquina
All machines|Todas las máquinas
Machine|Máquina
Find a machine|Buscar una máquina
Bought on|Comprada el
The scale at the door|La báscula de la entrada
Machines at a glance|Máquinas de un vistazo
New machine|Nueva máquina
Page of a specimen|Página de un ejemplar
Serial number|Número de serie
Running|En marcha
Power|Potencia
Hours run|Horas de uso
Maker|Fabricante
Grade|Grado
Who may use it|Quién puede usarla
Manuals|Manuales
Used for|Se usa para
Parts|Piezas
Part|Pieza
New part|Nueva pieza
Spare parts|Recambios
Parts and spare parts|Piezas y recambios
Hours a day|Horas al día
Replaced on|Cambiada el
Spare of|Recambio de
Care|Cuidado
How to clean it|Cómo limpiarla
Where its papers are|Dónde están sus papeles
Check it|Revisarla
Replace all parts|Cambiar todas las piezas
All parts are replaced|Todas las piezas están cambiadas
Switch off|Apagar
Switched off|Apagada
Restart|Reiniciar
Restarting|Reiniciando
Print labels|Imprimir etiquetas
Open in the office|Abrir en la oficina
Scale|Báscula
Oven|Horno
Truck|Camión
Use of power|Uso de potencia
Employees|Empleados
`;

/**
 * Maps each English text to its Spanish one, so "Hello|Hola" becomes terms.Hello = 'Hola'. trim
 * removes the line breaks at both ends of the table, which would otherwise add entries with an
 * empty key. Keys must match exactly, including dots, markup and placeholders such as {number}:
 * "Approve" and "Approve..." are two entries. Spaces beside the bar are kept as part of the text.
 * A line needs exactly one bar: text after a second one is dropped, and without any the value is
 * undefined despite the cast. If an English text occurs twice, as Turnover does, the later line
 * wins.
 */
export const terms: { [name: string]: string } = Object.fromEntries(
  table
    .trim()
    .split('\n')
    .map(line => line.split('|') as [string, string]),
);
