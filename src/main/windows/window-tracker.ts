import type { ShellWindow } from '#platform/window.ts'

/** Taken when tracking begins, since a closed window no longer tells. */
export interface TrackedWindow {
  window: ShellWindow
  windowId: number
  webContentsId: number
}

/** Collections by window that forget a window when it closes, before anybody else hears of it. */
export interface WindowTracker {
  /** Answers how to add what is to be done when this window has closed. */
  track(window: ShellWindow): (cleanUp: () => void) => void
  byWindowId<Value>(): Map<number, Value>
  windowIds(): Set<number>
  webContentsIds(): Set<number>
  /** @uncalled */
  windowSet(): Set<ShellWindow>
  onClosed(listener: (record: TrackedWindow) => void): void
  /** Hears later than every `onClosed` listener. */
  afterClosed(listener: (record: TrackedWindow) => void): void
  closed(record: TrackedWindow): void
}

export function createWindowTracker(): WindowTracker {
  const closeListeners: ((record: TrackedWindow) => void)[] = []
  const afterCloseListeners: ((record: TrackedWindow) => void)[] = []
  const pruned = <Key, Collection extends { delete(key: Key): boolean }>(
    collection: Collection,
    keyOf: (record: TrackedWindow) => Key,
  ) => {
    closeListeners.push((record) => void collection.delete(keyOf(record)))
    return collection
  }

  const tracker: WindowTracker = {
    byWindowId: <Value>() => pruned(new Map<number, Value>(), ({ windowId }) => windowId),
    windowIds: () => pruned(new Set<number>(), ({ windowId }) => windowId),
    webContentsIds: () => pruned(new Set<number>(), ({ webContentsId }) => webContentsId),
    windowSet: () => pruned(new Set<ShellWindow>(), ({ window }) => window),
    onClosed: (listener) => void closeListeners.push(listener),
    afterClosed: (listener) => void afterCloseListeners.push(listener),
    closed(record) {
      for (const listener of [...closeListeners, ...afterCloseListeners]) listener(record)
    },
    track(window) {
      const record = { window, windowId: window.id, webContentsId: window.page.id }
      const cleanUps: (() => void)[] = []
      window.on('closed', () => {
        tracker.closed(record)
        for (const cleanUp of cleanUps) cleanUp()
      })
      return (cleanUp) => void cleanUps.push(cleanUp)
    },
  }
  return tracker
}
