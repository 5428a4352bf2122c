import type { MaintainedRepository } from './maintained-repository.ts'
import { isPartialClone, probeConfig, probeQmMarkers } from './setting-probes.ts'

const writeIntervalMs = 10 * 60_000

export async function mayWriteCommitGraph(repo: MaintainedRepository): Promise<boolean> {
  if (!(await repo.context.git.supports('git:commit-graph'))) return false
  const [markers, config] = await Promise.all([probeQmMarkers(repo), probeConfig(repo)])
  return !markers.commitGraphDisabled && !config.commitGraphReadDisabled
}

export async function writeCommitGraph(repo: MaintainedRepository, incremental: boolean): Promise<void> {
  // Filters of changed paths need every tree, which a partial clone would have to fetch.
  const isPartial = await isPartialClone(repo)
  const withFilters = !isPartial && (await repo.context.git.supports('git:commit-graph:changed-paths'))
  await repo.run(
    [
      'commit-graph',
      'write',
      '--reachable',
      incremental || isPartial ? '--split' : '--split=replace',
      ...(withFilters ? ['--changed-paths', incremental ? '--max-new-filters=512' : undefined] : []),
    ],
    { priority: 'background', env: { GIT_NO_LAZY_FETCH: '1' } },
  )
}

/** Makes what brings the commit-graph file up to date, at most once in a while for all worktrees. It never fails. */
export function createCommitGraphUpkeep(): (repo: MaintainedRepository) => Promise<boolean> {
  const commitGraphWrittenAt = new Map<string, number>()
  const commitGraphWriteInflight = new Set<string>()

  function claim(key: string): boolean {
    if (Date.now() - (commitGraphWrittenAt.get(key) ?? -Infinity) < writeIntervalMs) return false
    commitGraphWrittenAt.set(key, Date.now())
    return true
  }

  return async (repo) => {
    if (!claim(repo.path)) return false
    const gitDir = await repo.findCommonGitDir().catch(() => repo.path)
    if (commitGraphWriteInflight.has(gitDir) || (gitDir !== repo.path && !claim(gitDir))) return false
    commitGraphWriteInflight.add(gitDir)
    try {
      if (!(await mayWriteCommitGraph(repo))) return false
      await writeCommitGraph(repo, true)
      return true
    } catch {
      // The file only makes reads faster, and the runner has logged the failure.
      return false
    } finally {
      commitGraphWriteInflight.delete(gitDir)
    }
  }
}
