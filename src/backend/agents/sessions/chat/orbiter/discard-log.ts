import type { ChatSession } from '../state.ts'

const countEveryMs = 1000

/** Logs what an agent's link discards: the first line, and of a flood that follows only the number. */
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
