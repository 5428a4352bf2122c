import { timerDelay } from '#backend/foundation/processes/sleep.ts'

/** Answers what calls it off. The time may be longer than a timer can hold. */
export function callAfter(ms: number, action: () => void): () => void {
  const dueAt = Date.now() + ms
  let timer: NodeJS.Timeout
  const wait = () => {
    const leftMs = dueAt - Date.now()
    timer = setTimeout(leftMs > timerDelay(leftMs) ? wait : action, Math.max(0, timerDelay(leftMs)))
  }
  wait()
  return () => clearTimeout(timer)
}
