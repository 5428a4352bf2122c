/*
 * Holds the Spanish texts of the dashboard: its segments and tabs, the questions asked before
 * agents are stopped or shut down, and above all the reports on cleaning up worktrees and
 * branches. The cleanup texts come in two layers. Short reasons say why a worktree or a remote
 * branch was kept, and toast texts have a slot for such reasons or count what could not be
 * removed. Reasons exist both as fixed phrases and as counted ones, so a change of wording usually
 * concerns a pair of entries.
 */
import type { TranslationOf } from '../catalog.ts'
import type { dashboard as english } from '../en/dashboard.ts'

/**
 * The reasons are predicates without a subject, in lower case and without a full stop, because
 * they follow a colon: "Rama remota conservada: no se creó aquí". Worktree reasons take the
 * masculine, as in "está bloqueado", to agree with "worktree". Some singular forms drop the
 * number: one other task gives "lo usa otra tarea", three give "lo usan otras 3 tareas". In the
 * mixed toasts {count} covers the failed removals alone, while {kept} is a separate value: with 2
 * failed branches the text starts "No se pudieron eliminar 2 ramas" and then lists the kept
 * worktrees after the semicolon.
 */
export const dashboard: TranslationOf<typeof english> = {
  'dashboard.cleanup.kept.detached': 'tiene commits fuera de toda rama',
  'dashboard.cleanup.kept.inUse': 'un agente trabaja en él',
  'dashboard.cleanup.newFiles': 'Han cambiado desde que lo aceptaste: {names}',
  'dashboard.cleanup.kept.locked': 'está bloqueado',
  'dashboard.cleanup.kept.shared': 'lo usa otra tarea',
  'dashboard.cleanup.kept.unavailable': 'no se pudo leer su estado',
  'dashboard.cleanup.kept.uncommitted': 'tiene cambios sin confirmar',
  'dashboard.cleanup.kept.unpushed': 'tiene commits sin subir',
  'dashboard.cleanup.keptReason.branchCommitCount': {
    one: 'tiene {count} commit sin subir',
    other: 'tiene {count} commits sin subir',
  },
  'dashboard.cleanup.keptReason.detachedCommitCount': {
    one: 'tiene {count} commit fuera de toda rama',
    other: 'tiene {count} commits fuera de toda rama',
  },
  'dashboard.cleanup.keptReason.liveSessions': {
    one: 'un agente trabaja en él',
    other: '{count} agentes trabajan en él',
  },
  'dashboard.cleanup.keptReason.otherTasks': {
    one: 'lo usa otra tarea',
    other: 'lo usan otras {count} tareas',
  },
  'dashboard.cleanup.keptReason.uncommitted': {
    one: 'tiene {count} archivo sin confirmar',
    other: 'tiene {count} archivos sin confirmar',
  },
  'dashboard.cleanup.remoteReason.moved': 'ha cambiado desde que se comprobó',
  'dashboard.cleanup.remoteReason.notFromHere': 'no se creó aquí',
  'dashboard.cleanup.remoteReason.notLanded': 'tiene commits que nunca se fusionaron',
  'dashboard.cleanup.remoteReason.openPullRequest': 'tiene una pull request abierta',
  'dashboard.cleanup.remoteReason.pullRequestsUnknown': 'no se pudieron comprobar sus pull requests',
  'dashboard.cleanup.remoteReason.remoteAhead': 'tiene commits que faltan en la rama local',
  'dashboard.cleanup.remoteReason.unpushed': 'la rama local tiene commits sin subir',
  'dashboard.cleanup.toast.branchFailed': 'No se pudo eliminar la rama: {error}',
  'dashboard.cleanup.toast.failedBranches': {
    one: 'No se pudo eliminar {count} rama',
    other: 'No se pudieron eliminar {count} ramas',
  },
  'dashboard.cleanup.toast.failedWorktrees': {
    one: 'No se pudo eliminar {count} worktree',
    other: 'No se pudieron eliminar {count} worktrees',
  },
  'dashboard.cleanup.toast.kept': { one: 'Se conservó {count} worktree', other: 'Se conservaron {count} worktrees' },
  'dashboard.cleanup.toast.keptPrefix': 'Conservado: {reasons}',
  'dashboard.cleanup.toast.mixedBranches': {
    one: 'No se pudo eliminar {count} rama; worktrees conservados: {kept}',
    other: 'No se pudieron eliminar {count} ramas; worktrees conservados: {kept}',
  },
  'dashboard.cleanup.toast.mixedWorktrees': {
    one: 'No se pudo eliminar {count} worktree; conservados: {kept}',
    other: 'No se pudieron eliminar {count} worktrees; conservados: {kept}',
  },
  'dashboard.cleanup.toast.remoteKept': 'Rama remota conservada: {reason}',
  'dashboard.cleanup.toast.remoteKeptTitle': 'Se conservaron ramas remotas',
  'dashboard.findingRepo.message': 'Orvane está buscando el repositorio al que pertenece esto.',
  'dashboard.findingRepo.title': 'Buscando el repositorio',
  'dashboard.resizeListAndPreview': 'Cambiar el tamaño de la lista y de la vista previa',
  'dashboard.segment.agentGraph': 'Grafo de agentes',
  'dashboard.segment.automations': 'Automatizaciones',
  'dashboard.segment.automationsNeedYou': {
    one: 'Automatizaciones, {count} ejecución te necesita',
    other: 'Automatizaciones, {count} ejecuciones te necesitan',
  },
  'dashboard.segment.automationsUnread': 'Automatizaciones, con ejecuciones sin leer',
  'dashboard.segment.insights': 'Estadísticas',
  'dashboard.stage.shutDownAgentsConfirm': 'Apagar',
  'dashboard.stage.shutDownAgentsTitle': '¿Apagar los agentes?',
  'dashboard.stage.stopAgentsBody': {
    one: '{count} agente sigue en marcha. Su conversación se conserva.',
    other: '{count} agentes siguen en marcha. Sus conversaciones se conservan.',
  },
  'dashboard.stage.stopAgentsConfirm': 'Detener',
  'dashboard.stage.stopAgentsTitle': '¿Detener los agentes?',
  'dashboard.tabs.nameLabel': 'Nombre de la pestaña',
  'dashboard.tabs.starterTasks': 'Tareas',
  'dashboard.tabs.starterTodo': 'Pendientes',
  'dashboard.type.session': 'Sesión',
}
