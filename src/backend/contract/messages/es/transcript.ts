/*
 * Supplies the Spanish wording of the chat transcript: reasoning labels, notices that a session
 * changed account, the loading of earlier messages, image captions and file links. The table is
 * plain data. Its keys are checked against the English table, which is imported as a type only,
 * and `formatMessage` fills the names in braces when a text is looked up.
 */
import type { TranslationOf } from '../catalog.ts'
import type { transcript as english } from '../en/transcript.ts'

/**
 * No entry here has plural forms, so `{count}` is merely printed and doesn't choose a wording:
 * index 2 and count 5 give "Imagen 2 de 5".
 */
export const transcript: TranslationOf<typeof english> = {
  'aiElements.reasoning.label': 'Razonamiento',
  'aiElements.reasoning.thinking': 'Pensando...',
  'aiElements.reasoning.thoughtFor': 'Pensó durante {seconds} s',
  'chat.accountMoved.between': 'El límite de uso se alcanzó a las {time}, así que la sesión pasó de {from} a {to}.',
  'chat.accountMoved.byUser': 'La sesión pasó de {from} a {to}.',
  'chat.accountMoved.unnamed': 'El límite de uso se alcanzó a las {time}, así que la sesión pasó a otra cuenta.',
  'chat.earlier.error': 'No se pudieron cargar los mensajes anteriores.',
  'chat.earlier.loaded': 'Mensajes anteriores cargados',
  'chat.earlier.loading': 'Cargando mensajes anteriores',
  'chat.earlier.retry': 'Reintentar',
  'chat.earlier.show': 'Mostrar mensajes anteriores',
  'chat.earlier.tooltip': 'Cargar los mensajes previos a estos',
  'chat.image.numbered': 'Imagen {index} de {count}',
  'chat.image.single': 'Imagen',
  'chat.message.copied': 'Copiado',
  'chat.message.copy': 'Copiar',
  'chat.planEntries.progress': 'Plan: {done} de {count} terminados',
  'chat.scrollToBottom': 'Ir al final',
  'chat.thought.label': 'Pensamiento',
  'chat.transcript.label': 'Conversación',
  'fileLink.defaultAppClickHint': 'y clic para abrir en la aplicación predeterminada',
  'fileLink.editorClickHint': 'y clic para abrir en tu editor',
  'fileLink.openFailed': 'No se pudo abrir el archivo.',
  'fileLink.openNamed': 'Abrir {name}',
}
