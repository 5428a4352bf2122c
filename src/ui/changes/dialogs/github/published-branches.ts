import type { BranchRecord } from '#common/git/branch-record.ts'
import type { RepoRemote } from '#common/git/network.ts'
import type { WriteRepository } from '#common/providers/pull-request-writes.ts'
import { useRepositoryHostMatches } from '#ui/providers/data/repository-matches.ts'
import { useBranchList } from '#ui/work/git/branch-reads.ts'

/** What the branches of a checkout are called on one of its remotes, the newest work first. */
function listPublishedBranches(branches: readonly BranchRecord[], remoteName: string): string[] {
  const published = branches
    .filter(
      ({ remote, upstreamRemote, upstreamMissing }) => !remote && !upstreamMissing && upstreamRemote === remoteName,
    )
    .toSorted((one, other) => other.committedAt.localeCompare(one.committedAt))
  return [...new Set(published.flatMap(({ upstreamBranch }) => upstreamBranch || []))]
}

const isRemoteOf = ({ owner, repo }: WriteRepository, remote: RepoRemote): boolean =>
  `${remote.owner}/${remote.repoName}`.toLowerCase() === `${owner}/${repo}`.toLowerCase()

/** The branches that this machine has on a repository of GitHub; none while they aren't known. */
export function usePublishedBranches(target: WriteRepository | undefined): string[] {
  const { data: matches } = useRepositoryHostMatches()
  const [found] = target
    ? matches.flatMap(({ repo, remotes, providerIds }) => {
        const remote = providerIds.includes('github') && remotes.find((each) => isRemoteOf(target, each))
        return remote ? { path: repo.path, remoteName: remote.name } : []
      })
    : []
  const { data: branches = [] } = useBranchList(found?.path)
  return found ? listPublishedBranches(branches, found.remoteName) : []
}
