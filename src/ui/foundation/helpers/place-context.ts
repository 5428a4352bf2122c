/*
 * Looks up tasks, sessions, repositories and worktrees in the query cache, and puts together the
 * names of a place from them. The readers neither fetch nor subscribe, so an answer holds just
 * what was loaded before, and a caller isn't told when that changes.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { queryKeys } from '../cache/query-keys.ts'

export interface PlaceTarget {
  taskId?: string
  worktreeId?: string
  worktreePath?: string
  repoId?: string
}

export const cachedTasks = (queryClient: QueryClient) =>
  queryClient.getQueryData<readonly TaskSummary[]>(queryKeys.tasks())

/**
 * The list of tasks is asked first, then the entry of the single task. A null held there becomes
 * undefined, so callers have one kind of absence to handle.
 */
export const cachedTask = (queryClient: QueryClient, taskId: string | undefined) =>
  cachedTasks(queryClient)?.find(({ id }) => id === taskId) ??
  queryClient.getQueryData<TaskSummary | null>(queryKeys.task(taskId ?? '')) ??
  undefined

export const cachedSessions = (queryClient: QueryClient) =>
  queryClient.getQueryData<readonly SessionRecord[]>(queryKeys.agentSessions()) ?? []

export const cachedRepos = (queryClient: QueryClient) =>
  queryClient.getQueryData<readonly RepoRecord[]>(queryKeys.repos()) ?? []

/**
 * Worktrees are cached in a list for each repository, and these are joined into one.
 */
export const cachedWorktrees = (queryClient: QueryClient): WorktreeEntry[] =>
  queryClient
    .getQueriesData<readonly WorktreeEntry[]>({ predicate: ({ queryKey }) => queryKeys.gitWorktrees.match(queryKey) })
    .flatMap(([, worktrees]) => worktrees ?? [])

/** The names by which a person knows a place, as far as the page has read them. */
export function placeContext(queryClient: QueryClient, { taskId, worktreeId, worktreePath, repoId }: PlaceTarget) {
  const task = cachedTask(queryClient, taskId)
  const worktrees = cachedWorktrees(queryClient)
  // The id takes precedence, and the path is tried only when no worktree has that id.
  const worktree = worktrees.find(({ id }) => id === worktreeId) ?? worktrees.find(({ path }) => path === worktreePath)
  // A `repoId` that was passed in wins over the worktree's own. If the repository isn't in the
  // cache, its name is undefined.
  const repo = repoDisplayNames(cachedRepos(queryClient)).get(repoId ?? worktree?.repoId ?? '')
  // Only the leading prefix goes, so `refs/heads/feat/a` becomes `feat/a`.
  return { task, context: { task: task?.name, repo, branch: worktree?.branch?.replace(/^refs\/heads\//, '') } }
}
