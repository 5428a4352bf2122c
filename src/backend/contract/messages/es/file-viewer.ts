/*
 * Provides the Spanish texts of a file viewer, from loading and partial display to files that
 * cannot be shown. It also covers edits left unsaved, with choices to go on editing, copy the text
 * or discard it.
 */
import type { TranslationOf } from '../catalog.ts'
import type { fileViewer as english } from '../en/file-viewer.ts'

/**
 * A partial file names both amounts, shown first and total second: 1 MB and 5 MB give "Se muestran
 * los primeros 1 MB de 5 MB". Separate texts tell a file that is gone from one that is too large,
 * unreadable, a folder or not a regular file. {title} opens its sentence, so it needs to work as a
 * subject.
 */
export const fileViewer: TranslationOf<typeof english> = {
  'fileViewer.actions': 'Más acciones para {name}',
  'fileViewer.announce.line': 'Línea {line}',
  'fileViewer.backToFile': 'Volver al archivo',
  'fileViewer.contentsLabel': 'Contenido de {name}',
  'fileViewer.draftKept': 'Una edición de este archivo quedó sin guardar',
  'fileViewer.draftCopy': 'Copiar el texto',
  'fileViewer.draftDiscard': 'Descartar edición',
  'fileViewer.draftDiscarded': 'Tu edición se ha descartado',
  'fileViewer.draftRestore': 'Seguir editando',
  'fileViewer.loadRest': 'Cargar el resto',
  'fileViewer.loading': 'Cargando el archivo',
  'fileViewer.loadingRest': 'Cargando el resto…',
  'fileViewer.missing': 'Este archivo ya no existe',
  'fileViewer.noPreview': 'Este archivo no tiene vista previa',
  'fileViewer.notAFile.directory': 'Esto es una carpeta',
  'fileViewer.notAFile.other': 'Esto no es un archivo normal',
  'fileViewer.partial': 'Se muestran los primeros {shown} de {total}',
  'fileViewer.retry': 'Reintentar',
  'fileViewer.showChanges': 'Mostrar cambios',
  'fileViewer.tooLarge': 'Este archivo es demasiado grande para mostrarlo ({size})',
  'fileViewer.unreadable': 'No se puede leer este archivo. {message}',
  'fileViewer.updated': 'Este archivo se actualizó',
  'fileViewer.updatedBy': '{title} actualizó este archivo',
}
