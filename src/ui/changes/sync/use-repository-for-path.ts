import type { RepoRecord } from '#common/repositories/catalog.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { findCoveringPlace } from '../data/worktree-places.ts'

/** The repository of that id, else the innermost one that holds the path. */
export function useRepositoryForPath(repoId: string | undefined, path: string | undefined): RepoRecord | undefined {
  const { data: repos } = useRepositoryList()
  return repos?.find(({ id }) => id === repoId) ?? (path && repos ? findCoveringPlace(path, repos) : undefined)
}
