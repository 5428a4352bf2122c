/*
 * Carries the Spanish texts for naming a window by what it shows and for asking before unsaved
 * changes are lost.
 */
import type { TranslationOf } from '../catalog.ts'
import type { window as english } from '../en/window.ts'

/**
 * `previewMultiple` prints `{count}` beside the title, so it must exclude the titled item: three
 * previews need count 2, for "A y 2 más". Each unsaved `detail` leans on its message for the
 * subject, the changes.
 */
export const window: TranslationOf<typeof english> = {
  'window.context.dashboard.tasks': 'Tareas',
  'window.context.dashboard.todo': 'Pendientes',
  'window.context.preview': '{title} (vista previa)',
  'window.context.previewMultiple': { one: '{title} y {count} más', other: '{title} y {count} más' },
  'window.context.changes': 'Cambios de {title}',
  'window.context.settings': 'Ajustes: {page}',
  'window.unsaved.message': 'Esta ventana tiene cambios sin guardar. ¿Cerrarla de todos modos?',
  'window.unsaved.detail': 'Al cerrar la ventana se descartan.',
  'window.unsaved.close': 'Descartar y cerrar',
  'window.unsaved.replaceMessage': 'Esta ventana tiene cambios sin guardar. ¿Descartarlos?',
  'window.unsaved.replaceDetail': 'Su página se carga de nuevo y se pierden con ella.',
  'window.unsaved.replace': 'Descartar cambios',
}
