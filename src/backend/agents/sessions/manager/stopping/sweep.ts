/** Repeats work that may take its time; while it does, no second run begins. The result ends it. */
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
