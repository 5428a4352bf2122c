import { useCallback } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'

interface RootedSessions {
  /** How many sessions of all tasks work there. */
  count: number
  ownCount: number
}

const none: RootedSessions = { count: 0, ownCount: 0 }

/** How many agents run in a worktree, and would lose the ground under them with it. */
export function useRootedSessions(worktreeId: string, taskId: string): RootedSessions {
  const count = useCallback(
    (sessions: readonly SessionRecord[]): RootedSessions => {
      const rooted = sessions.filter((session) => session.worktreeId === worktreeId && session.process)
      return { count: rooted.length, ownCount: rooted.filter((session) => session.taskId === taskId).length }
    },
    [worktreeId, taskId],
  )
  return useAgentSessions(count).data ?? none
}
