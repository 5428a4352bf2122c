import type { ChatSession } from '../state.ts'

const countEveryMs = 1000

/** Logs the first line that an agent's link discards, and of a flood that follows only how many they were. */
export function createDiscardLog({
  id: sessionId,
  logger,
}: Pick<ChatSession, 'id' | 'logger'>): (seq: number, err: Error) => void {
  let timer: NodeJS.Timeout | undefined
  let count = 0

  function logCount(): void {
    timer = undefined
    if (count === 0) return
    logger.warn('more orbiter frames discarded as unroutable', { sessionId, count })
    count = 0
    timer = setTimeout(logCount, countEveryMs).unref()
  }

  return (seq, err) => {
    if (timer) {
      count++
      return
    }
    logger.warn('orbiter frame discarded as unroutable', { sessionId, seq, err })
    timer = setTimeout(logCount, countEveryMs).unref()
  }
}
