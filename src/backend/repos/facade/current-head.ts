import type { RepositoryHandle } from '../library/repository-handle.ts'

export interface CurrentHead {
  /** Null when detached. */
  branch: string | null
  /** Null before the first commit, and unless it was asked for. */
  sha: string | null
  rebasing: boolean
}

export async function readCurrentHead(repo: RepositoryHandle, options: { sha?: boolean } = {}): Promise<CurrentHead> {
  const { branch = null, sha = null, rebasing } = await repo.branches.getCurrentHead(options)
  return { branch, sha, rebasing }
}

/** What the current branch is set to track, whether or not that exists. @uncalled */
export async function readTrackingConfiguration(
  repo: RepositoryHandle,
): Promise<{ remote: string; branch: string } | undefined> {
  const { branch: name } = await readCurrentHead(repo)
  if (!name) return undefined
  const [remote, merge] = await Promise.all(
    ['remote', 'merge'].map((key) => repo.config.getConfig(`branch.${name}.${key}`)),
  )
  return remote && merge ? { remote, branch: merge.replace(/^refs\/heads\//, '') } : undefined
}
