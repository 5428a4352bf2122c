/*
 * Collects short Spanish labels that are not tied to one feature, mostly button verbs. A change
 * here reaches each place that uses the key.
 */
import type { TranslationOf } from '../catalog.ts'
import type { common as english } from '../en/common.ts'

/**
 * Near synonyms stay apart: delete is "Eliminar", discard is "Descartar", dismiss is "Ocultar" and
 * close is "Cerrar". The optional marker brings its own parentheses, and the counter has no words,
 * giving 2/5 for the second of five.
 */
export const common: TranslationOf<typeof english> = {
  'common.add': 'Añadir',
  'common.back': 'Atrás',
  'common.cancel': 'Cancelar',
  'common.cantUndo': 'Esta acción no se puede deshacer.',
  'common.close': 'Cerrar',
  'common.confirm': 'Confirmar',
  'common.copyLink': 'Copiar el enlace',
  'common.create': 'Crear',
  'common.delete': 'Eliminar',
  'common.deny': 'Denegar',
  'common.discard': 'Descartar',
  'common.discardTitle': '¿Descartar lo que has escrito?',
  'common.dismiss': 'Ocultar',
  'common.labels': 'Etiquetas',
  'common.linkCopied': 'Enlace copiado',
  'common.loading': 'Cargando...',
  'common.next': 'Siguiente',
  'common.optional': '(opcional)',
  'common.positionCounter': '{current}/{total}',
  'common.save': 'Guardar',
  'common.submit': 'Enviar',
  'common.undo': 'Deshacer',
  'common.view': 'Ver',
}
