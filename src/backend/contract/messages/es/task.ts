/*
 * Labels three task actions in Spanish; «leída» is feminine because it describes «la tarea».
 */
import type { TranslationOf } from '../catalog.ts'
import type { task as english } from '../en/task.ts'

export const task: TranslationOf<typeof english> = {
  'task.actions.markUnread': 'Marcar como no leída',
  'task.actions.openInNewWindow': 'Abrir en una ventana nueva',
  'task.actions.share': 'Compartir la tarea',
}
