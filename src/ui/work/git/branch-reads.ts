/*
 * Reads a repository's branches and its default branch through the query cache, and derives plain
 * branch names from the loaded records. Both reads hand the query's abort signal to the client, so
 * that a read can be cancelled. The helpers at the end are pure and leave the list they get
 * unchanged.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import type { BranchRecord } from '#common/git/branch-record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

export const branchListQuery = ({ git }: Pick<BackendClient, 'git'>, repoPath: string) =>
  queryOptions({
    queryKey: queryKeys.gitBranches(repoPath),
    queryFn: ({ signal }) => withAbortSignal(git, { signal }).branchList(repoPath),
  })

export const useBranchList = (repoPath: string | undefined, enabled = true) =>
  useQuery({ ...branchListQuery(useBackendClient(), repoPath ?? ''), enabled: enabled && Boolean(repoPath) })

export const useDefaultBranch = (repoPath: string, enabled = true) => {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitDefaultBranch(repoPath),
    queryFn: ({ signal }) => withAbortSignal(git, { signal }).getDefaultBranch(repoPath),
    enabled,
  })
}

/** The local name for a branch that may be given with its remote, such as `origin/main`. */
export function localBranchName(branches: readonly BranchRecord[], name: string): string {
  const listed = branches.find((branch) => branch.name === name)
  return listed?.remote ? (listed.nameWithoutRemote ?? name) : name
}

export interface PickableBranch {
  name: string
  current: boolean
}

/** Lists each branch once: those that only a remote has come after the local ones, and the newest work first. */
export function listPickableBranches(branches: readonly BranchRecord[]): PickableBranch[] {
  const local = new Set(branches.flatMap(({ name, remote }) => (remote ? [] : name)))
  // With a local `main`, `origin/main` is left out, while `origin/fix` stays as long as no local
  // `fix` exists. A remote's `HEAD` is dropped in either case.
  const isOwn = ({ name, nameWithoutRemote, remote }: BranchRecord) =>
    !remote || (!local.has(nameWithoutRemote ?? name) && nameWithoutRemote !== 'HEAD')
  // The commit time decides only between equal ranks, so a remote branch with new work still comes
  // after an old local one.
  const rank = ({ current, remote }: BranchRecord) => (current ? 0 : remote ? 2 : 1)
  return branches
    .filter(isOwn)
    .toSorted((one, other) => rank(one) - rank(other) || other.committedAt.localeCompare(one.committedAt))
    .map(({ name, current }) => ({ name, current }))
}
