/*
 * Holds the Spanish texts for a task's stage on the dashboard, for putting it on hold until a time
 * or event, and for changing several tasks at once. Some entries are menu choices and others are
 * announcements that begin with the task's {title}.
 */
import type { TranslationOf } from '../catalog.ts'
import type { taskStages as english } from '../en/task-stages.ts'

/**
 * Each «Hasta…» choice has to make sense alone in a menu, whereas timeTitle stops at «hasta» and
 * leaves the time to follow. In stopAgents the singular omits the number: one agent gives «Detener
 * al agente», three give «Detener 3 agentes». The automatic announcement changes its verb too,
 * from «vuelve» to «vuelven».
 */
export const taskStages: TranslationOf<typeof english> = {
  'dashboard.holdUntil.announce': '{title}: {sentence}',
  'dashboard.holdUntil.announceCleared': '{title} sigue en espera hasta que la retomes.',
  'dashboard.holdUntil.anyPullRequest': 'Cualquiera de sus pull requests',
  'dashboard.holdUntil.hour': 'Durante una hora',
  'dashboard.holdUntil.noPullRequest': 'La tarea no tiene ninguna pull request abierta.',
  'dashboard.holdUntil.noTask': 'No hay otra tarea',
  'dashboard.holdUntil.open': 'Hasta que la retome',
  'dashboard.holdUntil.otherTime': 'Hasta otra hora…',
  'dashboard.holdUntil.pullRequest': 'Hasta que cambie una pull request',
  'dashboard.holdUntil.task': 'Hasta que otra tarea esté hecha',
  'dashboard.holdUntil.taskSearch': 'Buscar una tarea',
  'dashboard.holdUntil.time': 'Hora',
  'dashboard.holdUntil.timeTitle': 'Poner «{name}» en espera hasta',
  'dashboard.holdUntil.tomorrow': 'Hasta mañana por la mañana',
  'dashboard.holdUntil.week': 'Hasta el lunes por la mañana',
  'dashboard.rowMenu.beside': 'Mostrar junto a la lista',
  'dashboard.rowMenu.children': 'Subtareas',
  'dashboard.rowMenu.stopAgents': { one: 'Detener al agente', other: 'Detener {count} agentes' },
  'dashboard.selection.progressAnnounce': { one: '{count} tarea: {stage}', other: '{count} tareas: {stage}' },
  'dashboard.selection.progressAnnounceAutomatic': {
    one: '{count} tarea vuelve a seguir su trabajo',
    other: '{count} tareas vuelven a seguir su trabajo',
  },
  'dashboard.stage.announceAutomatic': '{title} vuelve a seguir su trabajo.',
  'dashboard.stage.announceSet': '{title}: {stage}',
  'dashboard.stage.menu.currentSr': 'actual',
  'dashboard.stage.menu.label': 'Progreso',
  'dashboard.stage.menu.reopen': 'Seguir el trabajo',
  'dashboard.stage.menu.reopenHint': 'De vuelta a {stage}',
}
