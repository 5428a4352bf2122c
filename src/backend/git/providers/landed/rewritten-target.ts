import { findRef } from '#backend/git/providers/refs/ref-list.ts'
import type { _GitCommit } from '#backend/git/records/commit.ts'
import type { SubProviderContext } from '../context.ts'

/** More commits on top of a rewritten target hide what became of its old ones. */
const maxSearchedCommits = 1000

/** Stays when a commit is amended, or rebased over conflicts. */
const originOf = ({ author: { name, email, date } }: _GitCommit) => [name, email, date.getTime()].join('\0')

/**
 * Where a branch left a target that was amended or rebased since: up to there, its commits are the target's old ones.
 * Nothing unless the target still has each of them in another form. The branch may be all that holds one that was dropped.
 */
export async function findRewrittenFork(
  { provider: { commits, refs } }: Pick<SubProviderContext, 'provider'>,
  repoPath: string,
  target: string,
  { tip, head }: { tip: string; head: string },
  signal?: AbortSignal,
): Promise<string | undefined> {
  // Git refuses a name that a tag has, too.
  const ref = findRef(await refs.getRefs(repoPath, signal), target)?.name ?? target
  const fork = await refs.getMergeBase(repoPath, ref, head, { forkPoint: true, force: true }, signal)
  if (!fork) return undefined
  const old = await commits.getLog(repoPath, `${tip}..${fork}`, { merges: false }, signal)
  if (old.count === 0) return undefined
  const current = await commits.getLog(
    repoPath,
    `${fork}..${tip}`,
    { merges: false, limit: maxSearchedCommits },
    signal,
  )
  const byOrigin = Map.groupBy(current.commits.values(), originOf)
  return old.commits.values().every((commit) => byOrigin.get(originOf(commit))?.pop()) ? fork : undefined
}
