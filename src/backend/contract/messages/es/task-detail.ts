/*
 * Covers the Spanish texts of a task's detail view: sessions that failed to start, the terminals
 * panel and worktrees that could not be deleted.
 */
import type { TranslationOf } from '../catalog.ts'
import type { taskDetail as english } from '../en/task-detail.ts'

/**
 * In terminals.aria the form follows the number of terminals, while {running} is a second number
 * set after a colon so that nothing has to agree with it: 3 terminals with 1 running read «3
 * terminales, en marcha: 1». Both forms of terminals.running are equal because «en marcha» does
 * not change in the plural.
 */
export const taskDetail: TranslationOf<typeof english> = {
  'taskDetail.startFailed.retryError': 'No se pudo reintentar el inicio de la sesión',
  'taskDetail.startFailed.retryGone':
    'No queda nada que reintentar: la tarea ha cambiado o se ha iniciado mientras tanto',
  'taskDetail.startFailed.title': '{agent} no ha podido iniciarse',
  'taskDetail.terminals.aria': {
    one: '{count} terminal, en marcha: {running}',
    other: '{count} terminales, en marcha: {running}',
  },
  'taskDetail.terminals.chooseFirst': 'Elige antes un worktree',
  'taskDetail.terminals.hide': 'Ocultar los terminales',
  'taskDetail.terminals.label': 'Terminales',
  'taskDetail.terminals.noWorktree': 'Esta tarea no tiene un worktree en el que abrir un terminal',
  'taskDetail.terminals.open': 'Abrir un terminal',
  'taskDetail.terminals.running': { one: '{count} en marcha', other: '{count} en marcha' },
  'taskDetail.terminals.show': 'Mostrar los terminales',
  'taskDetail.wtDelete.failedLockedTask': 'La tarea «{name}» todavía usa {branch}.',
  'taskDetail.wtDelete.failedLockedUnknownTask': '{branch} está bloqueado por una tarea que no está en este perfil.',
  'taskDetail.wtDelete.failedMessage': '{path}: {error}',
  'taskDetail.wtDelete.failedTitle': 'No se pudo eliminar el worktree',
  'taskDetail.wtDelete.openTask': 'Abrir la tarea',
}
