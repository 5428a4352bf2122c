import type { ShellWindow } from '#platform/window.ts'

export interface WindowPickerOptions {
  windows: () => readonly ShellWindow[]
  /** The most recent first; may name windows that are gone. */
  focusedIds: () => readonly number[]
  isPickable: (window: ShellWindow) => boolean
  /** The machine whose back end the window shows; nothing while it shows none. */
  hostOf: (window: ShellWindow) => string | undefined
  showsTask: (window: ShellWindow, taskId: string) => boolean
}

type Predicate = (window: ShellWindow) => boolean

/** Finds the window that the person would mean. */
export interface WindowPicker {
  isPickable(window: ShellWindow): boolean
  lastFocusedWhere(predicate: Predicate): ShellWindow | undefined
  /** The last focused one that fits; where none was, the oldest. */
  mostRecentWhere(predicate: Predicate): ShellWindow | undefined
  /** @uncalled */
  showingTask(wanted: {
    host: string | undefined
    taskId: string
    preferred?: ShellWindow
    canTake: Predicate
  }): ShellWindow | undefined
}

export function windowPicker(options: WindowPickerOptions): WindowPicker {
  const { windows, focusedIds, isPickable, hostOf, showsTask } = options

  const picker: WindowPicker = {
    isPickable,
    lastFocusedWhere(predicate) {
      const byId = new Map(windows().map((window) => [window.id, window]))
      return focusedIds()
        .map((id) => byId.get(id))
        .find((window) => window && isPickable(window) && predicate(window))
    },
    mostRecentWhere: (predicate) =>
      picker.lastFocusedWhere(predicate) ??
      windows()
        .toSorted((one, other) => one.id - other.id)
        .find((window) => isPickable(window) && predicate(window)),
    showingTask({ host, taskId, preferred, canTake }) {
      if (host === undefined) return undefined
      const fits: Predicate = (window) => hostOf(window) === host && canTake(window) && showsTask(window, taskId)
      if (preferred && isPickable(preferred) && fits(preferred)) return preferred
      return picker.mostRecentWhere(fits)
    },
  }
  return picker
}
