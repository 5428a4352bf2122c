/** Repeats work that may take its time; no second run begins while one goes on. The result ends the repetition. */
export function repeat(everyMs: number, work: () => Promise<unknown>, onError: (err: unknown) => void): () => void {
  let isRunning = false
  const timer = setInterval(async () => {
    if (isRunning) return
    isRunning = true
    try {
      await work()
    } catch (err) {
      onError(err)
    } finally {
      isRunning = false
    }
  }, everyMs).unref()
  return () => clearInterval(timer)
}
