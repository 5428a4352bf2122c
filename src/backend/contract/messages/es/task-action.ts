/*
 * Turns each failed task action into a short Spanish title, and adds one full sentence for links
 * that cannot be refreshed because of a rate limit.
 */
import type { TranslationOf } from '../catalog.ts'
import type { taskAction as english } from '../en/task-action.ts'

/**
 * The verb agrees with what failed, hence «No se pudo» for one thing and «No se pudieron» for
 * links or resources. In rateLimited, {time} follows «en», so it needs a duration such as «5
 * minutos», giving «Inténtalo de nuevo en 5 minutos.», and not a clock time.
 */
export const taskAction: TranslationOf<typeof english> = {
  'taskAction.failed.add': 'No se pudo añadir a la tarea',
  'taskAction.failed.addWorktree': 'No se pudo añadir el worktree',
  'taskAction.failed.adopt': 'No se pudo convertir la conversación en una tarea',
  'taskAction.failed.archive': 'No se pudo archivar la tarea',
  'taskAction.failed.delete': 'No se pudo eliminar la tarea',
  'taskAction.failed.group': 'No se pudo cambiar el grupo',
  'taskAction.failed.refreshLinks': 'No se pudieron actualizar los enlaces',
  'taskAction.failed.remove': 'No se pudo quitar de la tarea',
  'taskAction.failed.rename': 'No se pudo cambiar el nombre',
  'taskAction.failed.resources': 'No se pudieron cambiar los recursos de la tarea',
  'taskAction.failed.restore': 'No se pudo restaurar la tarea',
  'taskAction.failed.restoreNote': 'No se pudo restaurar la nota',
  'taskAction.failed.saveNote': 'No se pudo guardar la nota',
  'taskAction.failed.stage': 'No se pudo cambiar la fase',
  'taskAction.failed.startSession': 'No se pudo iniciar la sesión',
  'taskAction.failed.update': 'No se pudo guardar la tarea',
  'taskLinkRefresh.rateLimited':
    'Por ahora no se pueden hacer más peticiones a {providers}. Inténtalo de nuevo en {time}.',
}
