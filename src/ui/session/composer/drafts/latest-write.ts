/**
 * Writes one thing that changes often: at once, and then never more than one write at a time, so that each one carries
 * all that was changed meanwhile.
 */
export function createLatestWrite(write: () => Promise<void>): () => void {
  let isWriting = false
  let isStale = false
  return function request() {
    isStale = true
    if (isWriting) return
    isWriting = true
    void (async () => {
      while (isStale) {
        isStale = false
        await write()
      }
      isWriting = false
    })()
  }
}
