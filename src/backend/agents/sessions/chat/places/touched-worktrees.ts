import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Stores and announces which worktrees the tool calls of sessions touch, however many calls touch them at a time. */
export interface TouchedWorktreePublisher {
  /** Notes the worktrees of a session. `worktreeIds` is the whole new set, `change` what is new about it. */
  note(
    sessionId: string,
    worktreeIds: readonly string[],
    change: { changed: boolean; added: boolean },
    announce: boolean,
  ): void
  /** Drops what was noted of the session and not yet stored. */
  forget(sessionId: string): void
  /** Stores and announces at once what waits. */
  flush(): void
}

export function createTouchedWorktreePublisher({
  persist,
  announce,
  logger,
  schedule = setImmediate,
}: {
  persist: (sessionId: string, worktreeIds: readonly string[]) => void
  announce: (sessionId: string) => void
  logger: ScopedLogger
  schedule?: (flush: () => void) => unknown
}): TouchedWorktreePublisher {
  let pending = new Map<string, { worktreeIds: readonly string[]; announced: boolean }>()
  let isScheduled = false

  function flush() {
    isScheduled = false
    const publications = pending
    pending = new Map()
    for (const [sessionId, { worktreeIds, announced }] of publications) {
      try {
        persist(sessionId, worktreeIds)
        if (announced) announce(sessionId)
      } catch (err) {
        logger.warn('touched worktrees publish failed', { sessionId, err })
      }
    }
  }

  return {
    note(sessionId, worktreeIds, { changed, added }, isAnnounced) {
      if (!changed) return
      const announced = pending.get(sessionId)?.announced || (added && isAnnounced)
      pending.set(sessionId, { worktreeIds, announced })
      if (!isScheduled) schedule(flush)
      isScheduled = true
    },
    forget: (sessionId) => void pending.delete(sessionId),
    flush,
  }
}
