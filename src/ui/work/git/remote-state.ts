import type { SyncStatus } from '#common/git/branch-sync.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import { publishedUpstreamOf } from './branch-summary.ts'

export type RemoteAction = 'push' | 'pull' | 'publish' | 'force-push'

/** How a branch stands to its own remote branch, and what comes next. */
export interface RemoteState {
  /** Null while the branch isn't on a remote. */
  upstream: string | null
  /** Where it was, when that is gone. */
  goneUpstream: string | null
  ahead: number
  behind: number
  /** The remote has nothing but what the branch held before its commits were written anew. */
  rebased: boolean
  next: RemoteAction | null
}

interface RemoteFacts {
  status: StatusAnswer
  target: string | null | undefined
  syncStatus: Pick<SyncStatus, 'upstreamInPreSyncHistory'> | undefined
  /** The repository has a remote. */
  hasRemote: boolean
}

export function readRemoteState({ status, target, syncStatus, hasRemote }: RemoteFacts): RemoteState {
  const upstream = publishedUpstreamOf(status, target)
  const { ahead, behind } = upstream === null ? { ahead: 0, behind: 0 } : status
  const rebased = syncStatus?.upstreamInPreSyncHistory === true && ahead > 0 && behind > 0
  function findNext(): RemoteAction | null {
    if (status.detached || status.head === null || status.operation) return null
    // Without a commit, publishing would look as if the uncommitted changes were on the remote.
    if (upstream === null) return hasRemote && status.aheadOfBase !== 0 ? 'publish' : null
    if (rebased) return 'force-push'
    if (behind > 0) return 'pull'
    return ahead > 0 ? 'push' : null
  }
  return {
    upstream,
    goneUpstream: status.upstreamMissing ? status.upstream : null,
    ahead,
    behind,
    rebased,
    next: findNext(),
  }
}
