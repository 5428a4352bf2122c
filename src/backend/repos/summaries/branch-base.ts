import type { NoBaseReason } from '#common/git/bases.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

export interface BranchBaseOptions {
  /** The base to use where it can be used. */
  target?: string | null
  ignoreUserTarget?: boolean
  /** The branch's own upstream, or its copy on a remote, counts as a base. */
  measureSelfAgainstUpstream?: boolean
}

export interface BranchBase {
  ref: string
  /** The fork point; absent when the two share no history. */
  sha: string | undefined
  /** What became of the target that was asked for. */
  override?: 'applied' | 'unusable'
}

export type BranchBaseAnswer = { base: BranchBase; reason?: never } | { base?: never; reason: NoBaseReason }

/** The base that a branch's changes are shown and synced against. Without a name, the checked-out branch's. */
export async function resolveBranchBase(
  repository: RepositoryHandle,
  name: string | null | undefined,
  signal?: AbortSignal,
  { target, ignoreUserTarget, measureSelfAgainstUpstream }: BranchBaseOptions = {},
): Promise<BranchBaseAnswer> {
  const branch = name ?? (await repository.branches.getCurrentBranchReference(signal))?.name
  const preferredTarget = target || undefined
  const answer = await repository.branches.getAheadOfBase(
    branch,
    { skipUserTarget: ignoreUserTarget, preferredTarget },
    signal,
  )
  if (!answer.base) return { reason: answer.reason }

  const { ref, forkPoint: sha, tier } = answer.base
  if (tier === 'preferred') return { base: { ref, sha, override: 'applied' } }
  if (!measureSelfAgainstUpstream) {
    const ownNames = [
      branch,
      ...(await repository.remotes.getRemoteNames(signal)).map((remote) => `${remote}/${branch}`),
    ]
    if (tier === 'upstream' || (branch && ownNames.includes(shortRefName(ref)))) return { reason: 'self' }
  }
  return { base: { ref, sha, ...(preferredTarget && { override: 'unusable' }) } }
}
