/** Separates the page's own changes of the layout from the person's: while `run` is running, nothing is reported. */
export interface SyncBracket {
  isOpen(): boolean
  run(change: () => void): void
}

export function createSyncBracket(): SyncBracket {
  let depth = 0
  return {
    isOpen: () => depth > 0,
    run(change) {
      depth += 1
      try {
        change()
      } finally {
        depth -= 1
      }
    },
  }
}
