/*
 * Tells the user in Spanish how the launch of a task is going, from the steps in progress to what
 * went wrong. The taskComposer texts report outcomes, such as a task that began without some of
 * its places or files, and the taskLaunch texts label the steps, cancelling and the question of
 * trust.
 */
import type { TranslationOf } from '../catalog.ts'
import type { taskLaunch as english } from '../en/task-launch.ts'

/**
 * The value of theAgent is lowercase and includes its article so that it fits inside a sentence:
 * placed in step.agent it gives «Iniciar el agente». Most steps are infinitives, but signIn
 * addresses the user, who has to act. Both takenBack and cancelled say that the typed text is
 * kept, which matters to someone who fears losing a draft.
 */
export const taskLaunch: TranslationOf<typeof english> = {
  'taskComposer.launchError': 'No se pudo iniciar la tarea',
  'taskComposer.partialLaunchMessage': 'Sin preparar: {repos}.',
  'taskComposer.partialLaunchTitle': 'La tarea empezó sin algunos de sus lugares',
  'taskComposer.pendingLaunch.pillFailed': 'Sin empezar',
  'taskComposer.pendingLaunch.pillPreparing': 'Preparando',
  'taskComposer.retry': 'Reintentar',
  'taskComposer.stagedMissing.message':
    'Se quitaron antes de que empezara la tarea. Vuelve a adjuntarlos si los necesita.',
  'taskComposer.stagedMissing.title': 'La tarea empezó sin algunos archivos',
  'taskComposer.takenBack':
    'No se pudo preparar ninguno de sus lugares. Lo que escribiste está de nuevo en el lanzador.',
  'taskComposer.unreadLink.message': 'La tarea empezó sin su rama. El enlace se conserva con la tarea.',
  'taskComposer.unreadLink.title': 'No se pudo leer {link}',
  'taskLaunch.cancel': 'Cancelar',
  'taskLaunch.cancelled': 'Cancelaste el inicio. Lo que escribiste se conserva.',
  'taskLaunch.cancelling': 'Cancelando',
  'taskLaunch.edit': 'Volver al borrador',
  'taskLaunch.failed': 'La tarea no empezó',
  'taskLaunch.label': 'Inicio de la tarea',
  'taskLaunch.step.agent': 'Iniciar {name}',
  'taskLaunch.step.clone': 'Clonar {repo}',
  'taskLaunch.step.link': 'Leer {link}',
  'taskLaunch.step.linkUnread': 'No se pudo leer {link}',
  'taskLaunch.step.noWorktree': 'No se pudo crear ningún worktree',
  'taskLaunch.step.refresh': 'Actualizar la rama base',
  'taskLaunch.step.signIn': 'Espera a que inicies sesión en {name}',
  'taskLaunch.step.task': 'Crear la tarea',
  'taskLaunch.step.terminal': 'Abrir su terminal',
  'taskLaunch.step.worktree': 'Preparar los archivos',
  'taskLaunch.step.worktreeOn': 'Preparar los archivos en {branch}',
  'taskLaunch.theAgent': 'el agente',
  'taskLaunch.untrusted.body': 'Orvane y el agente ejecutan su código, como sus hooks de git.',
  'taskLaunch.untrusted.title': '¿Confías en {names}?',
  'taskLaunch.untrusted.titleUnnamed': '¿Confías en los lugares de esta tarea?',
}
