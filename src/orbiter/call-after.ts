const longestStepMs = 60_000

/**
 * Answers what calls it off. On macOS and Windows, timers also count the time during which the machine sleeps. It shall not
 * count, so the time is waited for in steps, and a sleep takes the place of one at most.
 */
export function callAfter(ms: number, action: () => void): () => void {
  let leftMs = ms
  let timer: NodeJS.Timeout
  const wait = () => {
    const stepMs = Math.min(leftMs, longestStepMs)
    leftMs -= stepMs
    timer = setTimeout(leftMs > 0 ? wait : action, stepMs)
  }
  wait()
  return () => clearTimeout(timer)
}
