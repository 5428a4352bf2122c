/*
 * Describes how repositories, known folders and files, and worktrees are read from the back end
 * and cached. Each query is a plain function of the client, so it can be used outside components
 * too, and the hooks add the client from context. Repositories and resources never go stale by
 * age, so a mounted view reads them again only after an invalidation.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

type AppClient = Pick<BackendClient, 'app'>

/** The repositories of the catalogue. */
export const reposQuery = ({ app }: AppClient) =>
  queryOptions({
    queryKey: queryKeys.repos(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getRepos(),
    staleTime: Infinity,
  })

/**
 * With `enabled` false nothing is read on mount, but a list that is already cached is still
 * returned.
 */
export const useRepositoryList = ({ enabled = true }: { enabled?: boolean } = {}) =>
  useQuery({ ...reposQuery(useBackendClient()), enabled })

/** All folders and files that Orvane knows, also those that belong to tasks. */
export const fsResourcesQuery = ({ app }: AppClient) =>
  queryOptions({
    queryKey: queryKeys.fsResources(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listFsResources(),
    staleTime: Infinity,
  })

export const useFsResources = () => useQuery(fsResourcesQuery(useBackendClient()))

/** The worktrees of a repository, with its main folder. */
export const repoWorktreesQuery = (
  { git }: Pick<BackendClient, 'git'>,
  { id, path }: Pick<RepoRecord, 'id' | 'path'>,
) =>
  queryOptions({
    queryKey: queryKeys.gitWorktrees(path),
    queryFn: ({ signal }) => withAbortSignal(git, { signal }).discoverWorktrees(path, id),
  })

/**
 * Hooks can't be called conditionally, so without a repository the query gets empty fields and
 * stays disabled.
 */
export const useRepoWorktrees = (repo: Pick<RepoRecord, 'id' | 'path'> | undefined) =>
  useQuery({ ...repoWorktreesQuery(useBackendClient(), repo ?? { id: '', path: '' }), enabled: repo !== undefined })
