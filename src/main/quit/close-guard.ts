/*
 * Decides for each attached window whether a close may pass, must wait, or needs a question to its
 * page. State sits in one record per window id: decideClose hands out a request id, answer matches
 * it and grants a single pass, and the next decideClose uses that pass up. Saving, replacing the
 * page and forgetting the window emit one shared event, which whenSaved waits for.
 */
import { Events } from '#platform/events.ts'

export type CloseDecision = { kind: 'allow' | 'hold' } | { kind: 'ask'; requestId: number }

/** Lets no window go with work that its page has not saved, unless the page agrees or is beyond help. */
export interface CloseGuard {
  attach(windowId: number): void
  forget(windowId: number): void
  setUnsaved(windowId: number, unsaved: boolean): void
  pageReplaced(windowId: number): void
  setUnresponsive(windowId: number, unresponsive: boolean): void
  /** @uncalled */
  bypassNextClose(windowId: number): void
  decideClose(windowId: number, facts: { pageAlive: boolean }): CloseDecision
  /** After `close` the caller closes the window again, which then passes. */
  answer(windowId: number, requestId: number, close: boolean): 'close' | 'stay' | 'ignored'
  isUnresponsive(windowId: number): boolean
  countUnsaved(): number
  isUnsaved(windowId: number): boolean
  /** Settles when the window's page has nothing unsaved any more. */
  whenSaved(windowId: number): Promise<void>
}

interface Guarded {
  unsaved: boolean
  /**
   * While this is set, further closes are held instead of sending the page a second question.
   */
  pendingRequestId: number | undefined
  /** Asked before the page saved; the person may still answer it. */
  droppedRequestId: number | undefined
  unresponsive: boolean
  bypassOnce: boolean
}

/**
 * Leaves out bypassOnce on purpose: pageReplaced assigns these fields over the record, and a pass
 * already granted survives that.
 */
const freshPage = { unsaved: false, pendingRequestId: undefined, droppedRequestId: undefined, unresponsive: false }

export function createCloseGuard({ isTearingDown }: { isTearingDown: () => boolean }): CloseGuard {
  const windows = new Map<number, Guarded>()
  // Counts across windows, so an id given to one window matches no other window's request.
  let lastRequestId = 0
  const events = new Events<{ saved: [windowId: number] }>()
  const change = (windowId: number, changes: Partial<Guarded>) => {
    const guarded = windows.get(windowId)
    if (guarded) Object.assign(guarded, changes)
  }

  return {
    attach: (windowId) => void windows.set(windowId, { ...freshPage, bypassOnce: false }),
    forget(windowId) {
      windows.delete(windowId)
      // A window that is gone can't save any more, so those waiting for it are released here.
      events.emit('saved', windowId)
    },
    setUnsaved(windowId, unsaved) {
      const pending = windows.get(windowId)?.pendingRequestId
      // If request 3 is pending when the page saves, 3 moves to droppedRequestId. Its answer still
      // counts, and a close after new changes can ask with a fresh id.
      const isDropped = !unsaved && pending !== undefined
      change(windowId, { unsaved, ...(isDropped && { pendingRequestId: undefined, droppedRequestId: pending }) })
      if (!unsaved) events.emit('saved', windowId)
    },
    pageReplaced(windowId) {
      change(windowId, freshPage)
      events.emit('saved', windowId)
    },
    setUnresponsive: (windowId, unresponsive) => change(windowId, { unresponsive }),
    bypassNextClose: (windowId) => change(windowId, { bypassOnce: true }),

    decideClose(windowId, { pageAlive }) {
      const guarded = windows.get(windowId)
      if (!guarded) return { kind: 'allow' }
      if (guarded.bypassOnce) {
        guarded.bypassOnce = false
        return { kind: 'allow' }
      }
      if (isTearingDown() || !guarded.unsaved || !pageAlive) return { kind: 'allow' }
      // A page that hangs with a question open can't answer it, so the second close passes.
      // Hanging alone is not enough: the first close still asks.
      if (guarded.pendingRequestId !== undefined) return { kind: guarded.unresponsive ? 'allow' : 'hold' }
      guarded.pendingRequestId = ++lastRequestId
      return { kind: 'ask', requestId: lastRequestId }
    },

    answer(windowId, requestId, close) {
      const guarded = windows.get(windowId)
      // An id that is neither pending nor dropped, or was answered before, is ignored, so one
      // question grants at most one pass.
      const field = (['pendingRequestId', 'droppedRequestId'] as const).find((name) => guarded?.[name] === requestId)
      if (!guarded || !field) return 'ignored'
      guarded[field] = undefined
      if (close) guarded.bypassOnce = true
      return close ? 'close' : 'stay'
    },

    isUnresponsive: (windowId) => windows.get(windowId)?.unresponsive === true,
    countUnsaved: () => [...windows.values()].filter(({ unsaved }) => unsaved).length,
    isUnsaved: (windowId) => windows.get(windowId)?.unsaved === true,
    // Waits for the next event and does not look at the current flag, so check isUnsaved before
    // waiting.
    whenSaved: (windowId) =>
      new Promise((resolve) => {
        const stop = events.on('saved', (savedId) => {
          if (savedId !== windowId) return
          stop()
          resolve()
        })
      }),
  }
}
