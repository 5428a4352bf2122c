/*
 * Fills the query cache with the git status of the worktree that a changes window shows, before a
 * view asks for it. The hash and the resource list are first turned into a path, which then serves
 * both as the cache key and as the argument of the status call.
 */
import type { QueryClient } from '@tanstack/react-query'
import { defaultParseSearch } from '@tanstack/react-router'
import { recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { queryKeys } from '../cache/query-keys.ts'
import type { BackendClient } from '../client/backend-client.ts'

/** The worktree that a changes window was opened for. */
export function changesWindowOriginPath(hash: string, resources: unknown): string | undefined {
  const search = recordOf(defaultParseSearch(hash.includes('?') ? hash.slice(hash.indexOf('?')) : ''))
  const wantedId = recordOf(search?.origin)?.worktreeResourceId
  const worktrees = recordsOf(resources).filter(({ kind }) => kind === 'worktree')
  // An id that matches no worktree falls back to the first one in the list; with no worktree at
  // all, the answer is undefined.
  return textOf((worktrees.find(({ id }) => id === wantedId) ?? worktrees[0])?.path)
}

export async function prefetchChangesWindowStatus(
  queryClient: QueryClient,
  git: BackendClient['git'],
  hash: string,
  resources: unknown,
): Promise<void> {
  const path = changesWindowOriginPath(hash, resources)
  // A failed status call doesn't reject here, since `prefetchQuery` swallows the error.
  if (path) await queryClient.prefetchQuery({ queryKey: queryKeys.gitStatus(path), queryFn: () => git.status(path) })
}
