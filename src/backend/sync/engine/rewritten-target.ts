import type { _GitCommit } from '#backend/git/records/commit.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'

/** More commits on top of a rewritten target hide what became of its old ones. */
const maxSearchedCommits = 1000

/** Stays when a commit is amended, or rebased over conflicts. */
const originOf = ({ author: { name, email, date } }: _GitCommit) => [name, email, date.getTime()].join('\0')

/**
 * Whether the target was amended or rebased since the branch left it, and still has in another form each commit that it had
 * there. The branch may be all that holds one that was dropped.
 */
export async function isTargetRewritten(
  { commits, refs }: RepositoryHandle,
  target: string,
  { tip, head }: { tip: string; head: string },
  signal?: AbortSignal,
): Promise<boolean> {
  const fork = await refs.getMergeBase(target, head, { forkPoint: true, force: true }, signal)
  if (!fork) return false
  const old = await commits.getLog(`${tip}..${fork}`, { merges: false }, signal)
  if (!old?.count) return false
  const current = await commits.getLog(`${fork}..${tip}`, { merges: false, limit: maxSearchedCommits }, signal)
  const byOrigin = Map.groupBy(current?.commits.values() ?? [], originOf)
  return old.commits.values().every((commit) => byOrigin.get(originOf(commit))?.pop())
}
