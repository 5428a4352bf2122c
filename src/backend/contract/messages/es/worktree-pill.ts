/*
 * Words the branch actions of a worktree in Spanish, above all continuing or aborting a Git
 * operation that stopped on conflicts. The sentences are shared by all operations: the name of one
 * is looked up first under `worktreePill.operation` and then passed as `{operation}`.
 */
import type { TranslationOf } from '../catalog.ts'
import type { worktreePill as english } from '../en/worktree-pill.ts'

/**
 * The sentences put "el" or "del" before `{operation}`, so every operation name must be masculine
 * and lower-case. That is why the merge is called "merge" here, since the feminine "fusión" would
 * give "el fusión". As an example, `operation.rebase` put into `operationAbortTitle` reads
 * "¿Abortar el rebase?".
 */
export const worktreePill: TranslationOf<typeof english> = {
  'worktreePill.branchActions': 'Acciones para {branch}',
  'worktreePill.copyPath': 'Copiar la ruta del worktree',
  'worktreePill.operation.cherryPick': 'cherry-pick',
  'worktreePill.operation.merge': 'merge',
  'worktreePill.operation.patches': 'conjunto de parches',
  'worktreePill.operation.pull': 'pull',
  'worktreePill.operation.rebase': 'rebase',
  'worktreePill.operation.revert': 'revert',
  'worktreePill.operationAbort': 'Abortar el {operation}',
  'worktreePill.operationAbortBody': 'La rama vuelve a quedar como antes del {operation}.',
  'worktreePill.operationAbortConfirm': 'Abortar el {operation}',
  'worktreePill.operationAbortFailed': 'No se pudo abortar el {operation}',
  'worktreePill.operationAbortKept': 'Los commits hechos durante el {operation} están en la rama {branch}',
  'worktreePill.operationAbortStashed': 'Algunos cambios hechos durante el {operation} no encajan en la rama',
  'worktreePill.operationAbortStashedHint': 'Se han guardado en el stash de Git.',
  'worktreePill.operationAbortTitle': '¿Abortar el {operation}?',
  'worktreePill.operationAbortWarning': 'Se pierden los conflictos que hayas resuelto hasta ahora.',
  'worktreePill.operationContinue': 'Continuar el {operation}',
  'worktreePill.operationContinueBlocked': 'Resuelve todos los conflictos antes de continuar',
  'worktreePill.operationContinueFailed': 'No se pudo continuar el {operation}',
  'worktreePill.operationGoingOn': 'El {operation} está en marcha…',
  'worktreePill.operationOverConflicts': 'El {operation} ha terminado, pero hay conflictos con cambios sin commit',
  'worktreePill.operationOverConflictsHint':
    'Resuelve los conflictos entre los cambios del worktree. El stash de Git conserva tus cambios como estaban.',
  'worktreePill.operationStopped': 'El {operation} se detuvo en conflictos',
  'worktreePill.refresh': 'Actualizar el estado',
}
