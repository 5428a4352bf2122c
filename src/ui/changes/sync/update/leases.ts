import type { BranchRecord } from '#common/git/branch-record.ts'
import type { PushLease } from '#common/git/network.ts'
import { isFullSha } from '#common/git/revisions.ts'

/** A push that goes through only while the remote branch is where it was last seen. */
export interface Lease extends PushLease {
  /** The commit to be pushed. */
  localSha: string
}

/** What takes a push of an applied update back. */
export interface UndoPush {
  lease: Lease
  resultSha: string
  previousSha: string
}

/** `rejected`: somebody pushed in between, so trying again would take their commits away. */
export interface UndoPushRetry extends UndoPush {
  status: 'pending' | 'retry' | 'rejected'
}

export const undoPushOf = (pushed: PushLease, resultSha: string, previousSha: string): UndoPush => {
  const { branch, remote, remoteBranch } = pushed
  return {
    lease: { branch, remote, remoteBranch, expectedUpstreamSha: resultSha, localSha: previousSha },
    resultSha,
    previousSha,
  }
}

type ListedBranch = Pick<
  BranchRecord,
  'name' | 'remote' | 'current' | 'upstreamRemote' | 'upstreamBranch' | 'lastCommitHash'
>

/** Where a branch is pushed to, and what is there now as far as it is known here. */
export function leaseTargetOf(
  branches: readonly ListedBranch[] | undefined,
  branch: string,
  upstream: string | null,
): PushLease | undefined {
  if (!upstream || !branches) return undefined
  const local = branches.find(({ name, remote }) => !remote && name === branch)
  const { upstreamRemote: remote, upstreamBranch: remoteBranch } = local ?? {}
  if (!local?.current || !remote || !remoteBranch || `${remote}/${remoteBranch}` !== upstream) return undefined
  const tip = branches.find(({ name, remote: isRemote }) => isRemote && name === upstream)?.lastCommitHash
  return tip && isFullSha(tip) && tip === tip.toLowerCase()
    ? { branch, remote, remoteBranch, expectedUpstreamSha: tip }
    : undefined
}

export const isSameLease = (one: PushLease | undefined, other: PushLease): boolean =>
  one?.remote === other.remote &&
  one.remoteBranch === other.remoteBranch &&
  one.expectedUpstreamSha === other.expectedUpstreamSha
