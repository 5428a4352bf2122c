import { useEffect } from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { interestRegistryOf } from '#ui/foundation/client/watch-interest.ts'
import type { ReadOptions } from './git-reads.ts'
import { useManyReads, type ManyReads } from './many-reads.ts'

export interface WorktreePlace {
  id: string
  /** The worktree's folder; empty while it isn't known. */
  path: string
}

interface ManyReadOptions extends ReadOptions {
  staleTime?: number
  /** Show what other views have read, and read nothing. */
  cacheOnly?: boolean
}

/** Has the back end watch these worktrees while they are on screen, so that their changes show at once. */
export function useWorktreeWatchInterest(paths: readonly string[], { enabled = true }: ReadOptions = {}): void {
  const client = useBackendClient()
  const names = enabled ? JSON.stringify(paths.filter(Boolean)) : '[]'
  useEffect(() => {
    const registry = interestRegistryOf(client)
    const releases = (JSON.parse(names) as string[]).map((path) => registry.acquire(path))
    return () => releases.forEach((release) => release())
  }, [client, names])
}

/** Git's status of each worktree, by the worktree's id. */
export function useWorktreeStatuses(
  worktrees: readonly WorktreePlace[],
  options: ManyReadOptions = {},
): ManyReads<StatusAnswer> {
  const { git } = useBackendClient()
  useWorktreeWatchInterest(
    worktrees.map(({ path }) => path),
    options,
  )
  return useWorktreeReads(worktrees, options, (path) => ({
    queryKey: queryKeys.gitStatus(path),
    queryFn: () => git.status(path),
  }))
}

/** The counts for each worktree's pills, as far as they are known. @uncalled */
export function useWorktreeAnswerMap(
  worktrees: readonly WorktreePlace[],
  options: ReadOptions = {},
): ReadonlyMap<string, WorktreeSignals> {
  const { git } = useBackendClient()
  return useWorktreeReads(worktrees, options, (path) => ({
    queryKey: queryKeys.worktreeSignals(path),
    queryFn: () => git.worktreeSignals(path),
  })).loaded
}

/** How many remotes each worktree's repository has. @uncalled */
export function useWorktreeCountMap(
  worktrees: readonly WorktreePlace[],
  options: ManyReadOptions = {},
): ReadonlyMap<string, number> {
  const { git } = useBackendClient()
  const { loaded } = useWorktreeReads(worktrees, options, (path) => ({
    queryKey: queryKeys.gitRemotes(path),
    queryFn: () => git.listRemotes(path),
  }))
  return new Map([...loaded].map(([id, list]) => [id, list.length]))
}

function useWorktreeReads<Answer>(
  worktrees: readonly WorktreePlace[],
  { enabled = true, staleTime, cacheOnly = false }: ManyReadOptions,
  read: (path: string) => { queryKey: readonly unknown[]; queryFn: () => Promise<Answer> },
): ManyReads<Answer> {
  return useManyReads(
    worktrees
      .filter(({ path }) => path !== '')
      .map(({ id, path }) => ({
        key: id,
        query: {
          ...read(path),
          enabled: enabled && !cacheOnly,
          ...(staleTime !== undefined && { staleTime }),
        },
      })),
  )
}
