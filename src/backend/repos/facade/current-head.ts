import { degradeTo } from '#backend/git/providers/degrade.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

export interface CurrentHead {
  /** Null when detached. */
  branch: string | null
  /** Null before the first commit, and unless it was asked for. */
  sha: string | null
  rebasing: boolean
}

export async function readCurrentHead(
  repo: RepositoryHandle,
  { sha, signal, force }: { sha?: boolean; signal?: AbortSignal; force?: boolean } = {},
): Promise<CurrentHead | undefined> {
  const head = await repo.branches.getCurrentHead({ sha }, signal).catch(degradeTo(undefined, 'getCurrentHead'))
  if (head) return { branch: head.branch ?? null, sha: head.sha ?? null, rebasing: head.rebasing }

  const status = await repo.status.getStatus({ untracked: 'no', force }, signal)
  if (!status) return undefined
  return {
    branch: status.branch === '(detached)' ? null : status.branch,
    sha: status.sha === '(initial)' ? null : status.sha || null,
    rebasing: (await repo.pausedOps.getPausedOperationStatus({ force }, signal))?.type === 'rebase',
  }
}

/** What the current branch is set to track, whether or not that exists. */
export async function readTrackingConfiguration(
  repo: RepositoryHandle,
): Promise<{ remote: string; branch: string } | undefined> {
  try {
    const name = (await readCurrentHead(repo))?.branch
    if (!name) return undefined
    const [remote, merge] = await Promise.all(
      ['remote', 'merge'].map((key) => repo.config.getConfig(`branch.${name}.${key}`)),
    )
    return remote && merge ? { remote, branch: merge.replace(/^refs\/heads\//, '') } : undefined
  } catch {
    return undefined
  }
}
