/*
 * Fetches the worktree lists of those repositories that the given worktrees belong to, and maps
 * each wanted worktree's id to its branch and head.
 */
import { useQueries } from '@tanstack/react-query'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { repoWorktreesQuery, useRepositoryList } from '#ui/work/tasks/places.ts'

type WorktreeHead = Pick<WorktreeEntry, 'branch' | 'head'>

/** What is checked out in each worktree, by its id. Those that git doesn't list are missing. */
export function useWorktreeHeads(
  worktrees: readonly Pick<WorktreeEntry, 'id' | 'repoId'>[],
): ReadonlyMap<string, WorktreeHead> {
  const client = useBackendClient()
  const { data: repos = [] } = useRepositoryList()
  const repoIds = new Set(worktrees.map(({ repoId }) => repoId))
  // A repository that the list doesn't hold yet gets no query, and a query without data counts as
  // empty, so the map fills up as answers come in.
  const lists = useQueries({
    queries: repos.filter(({ id }) => repoIds.has(id)).map((repo) => repoWorktreesQuery(client, repo)),
  })
  const wanted = new Set(worktrees.map(({ id }) => id))
  const found = lists.flatMap(({ data = [] }) => data).filter(({ id }) => wanted.has(id))
  return new Map(found.map(({ branch, head, id }) => [id, { branch, head }]))
}
