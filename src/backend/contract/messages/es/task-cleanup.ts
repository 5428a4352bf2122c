/*
 * Words the Spanish dialogs that archive or delete tasks, along with the choices about their
 * worktrees and branches. Titles come in two kinds: one quotes a task by {name}, the other states
 * a {count}. Entries with one and other hold a singular and a plural form of the same message.
 */
import type { TranslationOf } from '../catalog.ts'
import type { taskCleanup as english } from '../en/task-cleanup.ts'

/**
 * Several plural entries have no {count} because just the grammar changes: «restaurarla» becomes
 * «restaurarlas», and «guarda» becomes «guardan». In programs the singular says «un programa» and
 * the plural inserts the number, so two programs read «También terminan 2 programas…», while both
 * forms list {names}. The checkFailed text tells the user that every worktree stays when the check
 * fails, and the delete body says that deletion cannot be undone; a rewording has to keep both
 * statements.
 */
export const taskCleanup: TranslationOf<typeof english> = {
  'taskCleanup.archive.body': {
    one: 'Sus agentes se detienen. Puedes restaurarla con todo lo que se dijo.',
    other: 'Sus agentes se detienen. Puedes restaurarlas con todo lo que se dijo.',
  },
  'taskCleanup.archive.confirm': 'Archivar',
  'taskCleanup.archive.title': '¿Archivar «{name}»?',
  'taskCleanup.archive.titleMany': { one: '¿Archivar {count} tarea?', other: '¿Archivar {count} tareas?' },
  'taskCleanup.changed': 'Hay trabajo nuevo en estos worktrees. Míralos otra vez.',
  'taskCleanup.checkFailed': 'No se pudieron comprobar los worktrees, así que se quedan todos: {reason}',
  'taskCleanup.checking': 'Comprobando qué contienen sus worktrees…',
  'taskCleanup.delete.body': {
    one: 'Se eliminan sus conversaciones, sus notas y todos los archivos que guarda fuera de los repositorios. Esto no se puede deshacer.',
    other:
      'Se eliminan sus conversaciones, sus notas y todos los archivos que guardan fuera de los repositorios. Esto no se puede deshacer.',
  },
  'taskCleanup.delete.confirm': 'Eliminar',
  'taskCleanup.delete.title': '¿Eliminar «{name}»?',
  'taskCleanup.delete.titleMany': { one: '¿Eliminar {count} tarea?', other: '¿Eliminar {count} tareas?' },
  'taskCleanup.deleteBranches': { one: 'Eliminar también su rama', other: 'Eliminar también sus ramas' },
  'taskCleanup.deleteRemoteBranches': 'También en el remoto',
  'taskCleanup.deleteRemoteBranchesHelp':
    'Solo las ramas creadas aquí. Se queda la que tenga una pull request abierta o commits que nunca se fusionaron.',
  'taskCleanup.deleteWorktrees': { one: 'Eliminar el worktree', other: 'Eliminar los worktrees' },
  'taskCleanup.holdsWork': 'El worktree contiene trabajo y se queda si no lo marcas.',
  'taskCleanup.keptShared': 'Se queda: «{name}» también trabaja en él',
  'taskCleanup.madeByHand': 'Creado a mano',
  'taskCleanup.programs': {
    one: 'También termina un programa que aún se ejecuta en una terminal: {names}',
    other: 'También terminan {count} programas que aún se ejecutan en terminales: {names}',
  },
  'taskCleanup.progress': '{done} de {total} tareas listas',
}
