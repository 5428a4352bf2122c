import type { MessageCatalog } from '../catalog.ts'

export const worktreePill = {
  'worktreePill.branchActions': 'Actions for {branch}',
  'worktreePill.copyPath': 'Copy worktree path',
  'worktreePill.operation.cherryPick': 'cherry-pick',
  'worktreePill.operation.merge': 'merge',
  'worktreePill.operation.patches': 'patch series',
  'worktreePill.operation.pull': 'pull',
  'worktreePill.operation.rebase': 'rebase',
  'worktreePill.operation.revert': 'revert',
  'worktreePill.operationAbort': 'Abort {operation}',
  'worktreePill.operationAbortBody': 'The branch goes back to how it was before the {operation}.',
  'worktreePill.operationAbortConfirm': 'Abort {operation}',
  'worktreePill.operationAbortFailed': 'Unable to abort the {operation}',
  'worktreePill.operationAbortKept': 'Commits made during the {operation} are on the branch {branch}',
  'worktreePill.operationAbortStashed': 'Some changes made during the {operation} don’t fit the branch',
  'worktreePill.operationAbortStashedHint': 'They are kept in Git’s stash.',
  'worktreePill.operationAbortTitle': 'Abort the {operation}?',
  'worktreePill.operationAbortWarning': 'Conflicts that you resolved so far are lost.',
  'worktreePill.operationContinue': 'Continue {operation}',
  'worktreePill.operationContinueBlocked': 'Resolve every conflict before continuing',
  'worktreePill.operationContinueFailed': 'Unable to continue the {operation}',
  'worktreePill.operationGoingOn': 'The {operation} is going on…',
  'worktreePill.operationOverConflicts': 'The {operation} is done, but uncommitted changes conflict with it',
  'worktreePill.operationOverConflictsHint':
    'Resolve the conflicts among the worktree’s changes. Git’s stash keeps your changes as they were.',
  'worktreePill.refresh': 'Refresh status',
} as const satisfies MessageCatalog
