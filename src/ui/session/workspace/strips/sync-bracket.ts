/** Tells the layout's own changes from those of the person: while `run` is at work, nothing is reported. */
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
