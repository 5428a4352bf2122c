/**
 * Writes one thing that changes often: at once, and then never more than one write at a time, so that each one carries
 * all that was changed meanwhile. A request completes when nothing is left to write.
 */
export function createLatestWrite(write: () => Promise<void>): () => Promise<void> {
  let writing: Promise<void> | undefined
  let isStale = false
  async function writeAll() {
    while (isStale) {
      isStale = false
      await write()
    }
    writing = undefined
  }
  return function request() {
    isStale = true
    writing ??= writeAll()
    return writing
  }
}
