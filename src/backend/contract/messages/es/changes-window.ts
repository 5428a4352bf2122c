/*
 * Holds the Spanish texts of a window that shows a task's changes. A task without a worktree and a
 * task that is gone get different messages.
 */
import type { TranslationOf } from '../catalog.ts'
import type { changesWindow as english } from '../en/changes-window.ts'

export const changesWindow: TranslationOf<typeof english> = {
  'changesWindow.close': 'Cerrar la ventana',
  'changesWindow.loading': 'Cargando los cambios',
  'changesWindow.noWorktree': 'Esta tarea no tiene un worktree del que mostrar cambios',
  'changesWindow.taskGone': 'Esta tarea ya no está disponible',
}
