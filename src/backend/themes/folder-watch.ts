import { statSync, watch, type FSWatcher } from 'node:fs'
import { basename, dirname } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** How long to wait after a change, because editors save in several steps. */
const settleMs = 100

export interface FolderWatch {
  /**
   * Looks at the folder anew. To be called before each read, since the folder may be gone or replaced. False when
   * changes can't be heard.
   */
  renew(): boolean
  dispose(): void
}

/** Reports changes in one folder, also across its removal and return. Nothing is watched before the first `renew`. */
export function createFolderWatch(folder: string, onChange: () => void, logger: ScopedLogger): FolderWatch {
  let watcher: FSWatcher | undefined
  let timer: NodeJS.Timeout | undefined
  let isDisposed = false

  function changed(): void {
    clearTimeout(timer)
    timer = setTimeout(onChange, settleMs).unref()
  }

  function open(): FSWatcher {
    const isThere = () => statSync(folder, { throwIfNoEntry: false })?.isDirectory()
    if (isThere()) return watch(folder, { persistent: false }, changed)
    const above = watch(dirname(folder), { persistent: false }, (_kind, name) => {
      if (name === basename(folder)) changed()
    })
    if (isThere()) changed()
    return above
  }

  return {
    renew() {
      if (isDisposed) return false
      const before = watcher
      try {
        watcher = open().on('error', changed)
      } catch (err) {
        watcher = undefined
        logger.warn('the themes folder cannot be watched', { err })
      }
      before?.close()
      return watcher !== undefined
    },
    dispose() {
      isDisposed = true
      clearTimeout(timer)
      watcher?.close()
    },
  }
}
