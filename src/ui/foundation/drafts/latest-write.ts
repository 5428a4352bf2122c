/** Writes that wait for the one before them. */
const waiting = new Set<() => Promise<void>>()

// A page that ends has no time to wait.
globalThis.addEventListener?.('pagehide', () => {
  for (const write of waiting) void write()
})

/**
 * Writes one thing that changes often: at once, and then never more than one write at a time, so that each one carries
 * all that was changed meanwhile. A request completes when nothing is left to write.
 */
export function createLatestWrite(write: () => Promise<void>): () => Promise<void> {
  let writing: Promise<void> | undefined
  async function writeAll() {
    do {
      waiting.delete(write)
      await write()
    } while (waiting.has(write))
    writing = undefined
  }
  return function request() {
    if (writing) waiting.add(write)
    writing ??= writeAll()
    return writing
  }
}
