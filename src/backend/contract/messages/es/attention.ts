import type { TranslationOf } from '../catalog.ts'
import type { attention as english } from '../en/attention.ts'

export const attention: TranslationOf<typeof english> = {
  // The way through the waiting places
  'inboxJump.noAttention': 'Nada requiere tu atención',
  'inboxJump.noUnread': 'Nada sin leer',
  'inboxJump.noNeedsYou': 'Nada te necesita',
  'inboxJump.loadFailed': 'No se ha podido leer lo que te espera',
  'inboxJump.next': 'Ir al siguiente que te necesita',

  // The middle of the top bar
  'titleBar.commandCenter.placeholder': 'Ir a una tarea o un comando',
  'titleBar.commandCenter.none': 'Nada te necesita',
  'titleBar.commandCenter.needYou': { one: '{count} te necesita', other: '{count} te necesitan' },
  'titleBar.commandCenter.unread': '{count} sin leer',
  'titleBar.commandCenter.working': { one: '{count} en curso', other: '{count} en curso' },
  'titleBar.commandCenter.onMachine': '{count} en {machine}',
  'titleBar.commandCenter.onMachines': '{count} en {machines} equipos',
  'titleBar.commandCenter.tip.needYou': 'Te necesitan',
  'titleBar.commandCenter.tip.unread': 'Sin leer',
  'titleBar.commandCenter.tip.working': 'En curso',
  'titleBar.commandCenter.listening': 'Escuchando',
  'titleBar.commandCenter.stopDictation': 'Detener el dictado',
  'titleBar.commandCenter.stopDictationIn': 'Detener el dictado en {target}',
  'topbar.devInstance.branch': 'Rama',
  'topbar.devInstance.worktree': 'Árbol de trabajo',
  'topbar.devInstance.commit': 'Commit',
  'remote.chip.local': 'este equipo',

  // Rows of the menus that list what waits
  'tray.row.untitled': 'Tarea sin título',
  'tray.row.failed': 'Ha fallado',
  'tray.row.changesRequested': 'Cambios solicitados',
  'tray.row.waiting': 'Te espera',
  'dashboard.attention.usage-limit': 'Se ha alcanzado un límite de uso y el agente espera tu decisión.',
  'dashboard.attention.turn-failed': 'El último turno del agente ha fallado.',
  'dashboard.attention.agent-stopped': 'El agente se ha detenido solo.',
  'dashboard.attention.ci-failing': 'Las comprobaciones de una pull request fallan.',
  'dashboard.attention.changes-requested': 'Un revisor ha solicitado cambios.',

  // What brought a task back from its hold
  'dashboard.wake.merged': 'Fusionada',
  'dashboard.wake.closed': 'Cerrada',
  'dashboard.wake.gone': 'Ya no existe',
  'dashboard.wake.ci-passed': 'Comprobaciones superadas',
  'dashboard.wake.ci-failed': 'Comprobaciones fallidas',
  'dashboard.wake.changes-requested': 'Cambios solicitados',
  'dashboard.wake.approved': 'Aprobada',
  'dashboard.wake.reviewed': 'Revisada',
  'dashboard.wake.task-done': 'Tarea terminada',
  'dashboard.wake.time': 'Ha llegado la hora',
  'dashboard.wake.anyLink': 'La pull request',
  'dashboard.wake.sentence.merged': '{link} se ha fusionado.',
  'dashboard.wake.sentence.closed': '{link} se ha cerrado sin fusionar.',
  'dashboard.wake.sentence.gone': 'Lo que la tarea esperaba ya no existe.',
  'dashboard.wake.sentence.ci-passed': '{link}: las comprobaciones se han superado.',
  'dashboard.wake.sentence.ci-failed': '{link}: las comprobaciones han fallado.',
  'dashboard.wake.sentence.changes-requested': '{link}: un revisor ha solicitado cambios.',
  'dashboard.wake.sentence.approved': '{link} se ha aprobado.',
  'dashboard.wake.sentence.reviewed': '{link} se ha revisado.',
  'dashboard.wake.sentence.task-done': 'La tarea que esperaba ha terminado.',
  'dashboard.wake.sentence.time': 'Ha llegado su hora.',
}
