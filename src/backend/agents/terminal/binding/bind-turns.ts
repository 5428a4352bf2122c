import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/**
 * Turns for launches that find their conversation as the one that is new in a folder: two at once could not tell theirs
 * apart.
 */
export interface BindTurns {
  /**
   * Waits for the session's turn. False when that took too long: the launch goes on without looking for its
   * conversation.
   */
  awaitTerminalBindTurn(adapterId: string, folder: string, sessionId: string): Promise<boolean>
  release(sessionId: string): void
}

interface Turn {
  holder: string
  waiters: { sessionId: string; take(): void }[]
}

export function createBindTurns({ logger, waitMs }: { logger: ScopedLogger; waitMs: number }): BindTurns {
  const turns = new Map<string, Turn>()

  return {
    async awaitTerminalBindTurn(adapterId, folder, sessionId) {
      const key = JSON.stringify([adapterId, folder])
      const turn = turns.get(key)
      if (!turn) return Boolean(turns.set(key, { holder: sessionId, waiters: [] }))
      const { promise, resolve } = Promise.withResolvers<boolean>()
      const timer = setTimeout(() => {
        turn.waiters = turn.waiters.filter((waiter) => waiter.sessionId !== sessionId)
        const fields = { adapterId, folder, sessionId, holder: turn.holder }
        logger.warn('terminal bind wait timed out; starting the queued launch unbound', fields)
        resolve(false)
      }, waitMs).unref()
      const take = () => {
        clearTimeout(timer)
        resolve(true)
      }
      turn.waiters.push({ sessionId, take })
      return promise
    },
    release(sessionId) {
      for (const [key, turn] of turns) {
        if (turn.holder !== sessionId) continue
        const next = turn.waiters.shift()
        if (next) turn.holder = next.sessionId
        else turns.delete(key)
        next?.take()
      }
    },
  }
}
