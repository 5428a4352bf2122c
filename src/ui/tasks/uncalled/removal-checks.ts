/*
 * Combines three lookups into one cleanup entry per worktree: repositories, deletion guards and
 * agent sessions. The repository list has to arrive first, because a guard is asked for only once
 * the worktree's repository is found in it. Guards are matched to worktrees by position, session
 * counts by worktree id.
 */
import { useCallback } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useWorktreeDeletionGuards } from '#ui/work/tasks/task-worktrees.ts'
import type { WorktreeCleanupEntry } from '../resources/worktrees/cleanup-state.ts'

/** What is known of worktrees that somebody may want to delete. */
export function useWorktreeRemovalChecks(worktrees: readonly WorktreeResource[], checkGuards = true) {
  const { data: repos = [] } = useRepositoryList({ enabled: worktrees.length > 0 })
  const repoOf = ({ repo }: WorktreeResource) => repos.find(({ id }) => id === repo.id)
  const guards = useWorktreeDeletionGuards(
    worktrees.map((worktree) => {
      const { goneAt, isMain, path, taskId } = worktree
      const repo = repoOf(worktree)
      // A skipped worktree still takes up its place as `undefined`, so that `guards[index]` below
      // belongs to `worktrees[index]`.
      if (!checkGuards || !repo || isMain || goneAt !== null || path === null) return undefined
      return { repoPath: repo.path, repoId: repo.id, worktreePath: path, excludeTaskId: taskId }
    }),
  )
  // Compared by value, the joined ids keep `countRooted` the same function while a new array names
  // the same worktrees.
  const ids = worktrees.map(({ worktreeId }) => worktreeId).join('\n')
  const countRooted = useCallback(
    (sessions: readonly SessionRecord[]) => {
      const wanted = new Set(ids.split('\n'))
      const rooted = sessions.filter(({ worktreeId, process }) => process && wanted.has(worktreeId))
      // Running sessions in worktrees a, a and b give a → 2 and b → 1; a worktree without any is
      // absent here and becomes 0 below.
      return new Map([...Map.groupBy(rooted, ({ worktreeId }) => worktreeId)].map(([id, own]) => [id, own.length]))
    },
    [ids],
  )
  const { data: rooted } = useAgentSessions(countRooted, { enabled: worktrees.length > 0 })
  return {
    inputs: worktrees.map((worktree, index): WorktreeCleanupEntry => ({
      worktree,
      repoKnown: repoOf(worktree) !== undefined,
      guard: guards[index]?.data,
      guardFailed: guards[index]?.isError ?? false,
      rootedSessions: rooted?.get(worktree.worktreeId) ?? 0,
    })),
    refetchGuard: (worktreeId: string) =>
      guards[worktrees.findIndex((worktree) => worktree.worktreeId === worktreeId)]?.refetch(),
  }
}
