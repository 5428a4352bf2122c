import type { SqliteConnection } from './sqlite.ts'

/** The lists that pages keep of a profile's repositories, folders, projects and trusted folders. */
export type CatalogFamily = 'repos' | 'fsResources' | 'projects' | 'trustedFolders'

export type CatalogChangeListener = (families: ReadonlySet<CatalogFamily>) => void

/** Collects what a transaction marks and queues, and lets it out after the commit. */
export interface CatalogChanges {
  mark: (family: CatalogFamily) => void
  afterCommit: (callback: () => void) => void
  setListener: (listener: CatalogChangeListener | null) => void
  /** After a commit: tells the listener, then runs the callbacks in the order in which they were queued. */
  report: () => void
  /** After a rollback: forgets the marks and the callbacks. */
  discard: () => void
}

export function createCatalogChanges({
  db,
  warn,
}: {
  db: SqliteConnection
  warn: (message: string) => void
}): CatalogChanges {
  let listener: CatalogChangeListener | null = null
  let marked = new Set<CatalogFamily>()
  let callbacks: (() => void)[] = []

  function reportMarked() {
    if (marked.size === 0) return
    const families = marked
    marked = new Set()
    try {
      listener?.(families)
    } catch (err) {
      // The transaction has committed: its caller must not take it for failed.
      warn(`A catalog change was not announced: ${String(err)}`)
    }
  }

  return {
    mark(family) {
      marked.add(family)
      if (!db.isTransaction) reportMarked()
    },
    afterCommit(callback) {
      if (db.isTransaction) callbacks.push(callback)
      else callback()
    },
    setListener(next) {
      listener = next
    },
    report() {
      const queued = callbacks
      callbacks = []
      reportMarked()
      for (const callback of queued) {
        try {
          callback()
        } catch (err) {
          warn(`A step after a commit failed: ${String(err)}`)
        }
      }
    },
    discard() {
      marked = new Set()
      callbacks = []
    },
  }
}
