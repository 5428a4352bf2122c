import type { SyncStatus } from '#common/git/branch-sync.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import { publishedUpstreamOf } from './branch-summary.ts'

export type RemoteAction = 'push' | 'pull' | 'publish' | 'force-push'

/** How a branch relates to its remote branch, and which action comes next. */
export interface RemoteState {
  /** The remote branch; null while the branch isn't published. */
  upstream: string | null
  /** The name of the remote branch, when that was deleted. */
  goneUpstream: string | null
  ahead: number
  behind: number
  /** The remote branch holds only earlier versions of the branch's own commits, as after a rebase. */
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
    // Publishing a branch without commits would look as if the uncommitted changes were on the remote.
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
