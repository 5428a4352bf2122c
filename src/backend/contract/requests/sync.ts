import { defineRequestGroup } from './define.ts'
import { namedBody, positionalQuery } from './forms.ts'

/** Bringing one branch, or several worktrees of a repository, up to date. */
export const syncRequests = defineRequestGroup('sync', {
  // Branch sync of one branch
  detect: { get: true, lane: 'background', query: positionalQuery(['repoPath', 'target', 'operation']) },
  landed: { get: true, lane: 'background', query: positionalQuery(['repoPath', 'target']) },
  incoming: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'target']) },
  landedOnTarget: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'target']) },
  conflictPreview: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'target', 'operation']) },
  baseCandidates: { get: true, lane: 'interactive', query: positionalQuery(['repoPath']) },
  status: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'branch']) },
  review: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'branch']) },
  run: { lane: 'interactive', body: namedBody(['repoPath', 'params']) },
  stop: { lane: 'interactive', body: namedBody(['repoPath']) },
  apply: {
    lane: 'interactive',
    body: namedBody(['repoPath', 'branch', 'expectedResultSha', 'expectedPushAfterUpdate']),
  },
  rollback: { lane: 'interactive', body: namedBody(['repoPath', 'branch']) },
  undoApply: { lane: 'interactive', body: namedBody(['repoPath', 'branch', 'expectedResultSha']) },
  abort: { lane: 'interactive', body: namedBody(['repoPath', 'branch']) },

  // Batch updates of several worktrees of one repository
  planBatchUpdate: {
    path: '/sync/batch-update/plan',
    lane: 'interactive',
    body: namedBody(['repoId', 'worktreeIds', 'options']),
  },
  runBatchUpdate: {
    path: '/sync/batch-update/run',
    lane: 'interactive',
    body: namedBody(['repoId', 'worktreeIds', 'options']),
  },
  getLatestBatchUpdateRun: {
    get: true,
    path: '/sync/batch-update/latest',
    lane: 'interactive',
    query: positionalQuery(['repoId']),
  },
  pushBatchItem: {
    path: '/sync/batch-update/item/push',
    lane: 'interactive',
    body: namedBody(['runId', 'worktreeId']),
  },
  rollbackBatchItem: {
    path: '/sync/batch-update/item/rollback',
    lane: 'interactive',
    body: namedBody(['runId', 'worktreeId']),
  },
  dismissBatchUpdateRun: { path: '/sync/batch-update/dismiss', lane: 'interactive', body: namedBody(['runId']) },
})
