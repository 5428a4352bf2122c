import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import type { ReadingPlace } from '#ui/session/transcript/reading/reading-place.ts'
import { seqOf } from '../entries/find-row.ts'
import type { ListEntry } from '../entries/list-entries.ts'
import type { ScrollControls } from '../scroll-controls.ts'
import { createFollowController, followEnd } from './follow-end.ts'
import { holdRowThroughChanges, type RowHold } from './hold-row.ts'
import { placeAndHoldRow, scrollToEndUntilSettled } from './place-row.ts'
import { watchFollowIntent } from './reader-input.ts'
import { atEndPx, distanceToEnd, findFirstVisibleRow, type ScrollPosition, type ScrollView } from './scroll-view.ts'

/** A view counts as near its end within this share of its height. */
const NEAR_END_FRACTION = 0.25

export interface ScrollerEvents {
  onVisibleRangeChange?: ((start: number, end: number) => void) | undefined
  onNearEndChange?: ((isNearEnd: boolean) => void) | undefined
}

/**
 * Scrolls one transcript. It follows the agent's text until the person scrolls away, and otherwise keeps what they read
 * in place. It lives as long as the list.
 */
export interface TranscriptScroller extends ScrollControls {
  /** Off for a part of the older history, whose end doesn't grow. */
  setFollowMode(follows: boolean): void
  restore: (position: ScrollPosition) => void
  itemsChanged(): void
  /** The view's distance from the page's top when it was last drawn; null before that. */
  lastPageTop(): number | null
  dispose(): void
}

export function createTranscriptScroller(
  view: ScrollView,
  { place, events }: { place: () => ReadingPlace; events: () => ScrollerEvents },
): TranscriptScroller {
  const { element, list } = view
  const atEndListeners = new ListenerSet<void>()
  let followMode: ReturnType<typeof followEnd> | null = null
  let stopIntent = () => {}
  let hold: RowHold | null = null
  let cancelRestore: (() => void) | null = null
  let isRestoring = false
  /** The person has gone to another part of the conversation, for which another list is being made. */
  let hasLeft = false
  let frame: number | undefined
  let pageTop: number | null = null
  let shown = { isAtEnd: true, isNearEnd: false, start: 0, end: -1 }

  const controller = createFollowController(() => schedule())
  const isFollowing = () => followMode !== null && controller.shouldFollow()
  const isInstant = () => document.hidden || matchMedia('(prefers-reduced-motion: reduce)').matches

  const onGrowth = (listener: () => void) => {
    const { listen } = list.getState()
    const stops = [listen('totalSize', listener), listen('footerSize', listener), listen('headerSize', listener)]
    return () => stops.forEach((stop) => stop())
  }

  /** Stores and reports the scroll position, at most once per frame. */
  const report = () => {
    frame = undefined
    if (element.clientHeight === 0) return
    const state = list.getState()
    const { start, end } = state
    const distance = distanceToEnd(element)
    pageTop = element.getBoundingClientRect().top
    const next = {
      isAtEnd: isFollowing() || distance <= atEndPx,
      isNearEnd: distance <= element.clientHeight * NEAR_END_FRACTION,
      start,
      end,
    }
    const before = shown
    shown = next
    if (next.isAtEnd !== before.isAtEnd) atEndListeners.call()
    const { onVisibleRangeChange, onNearEndChange } = events()
    if (next.isNearEnd !== before.isNearEnd) onNearEndChange?.(next.isNearEnd)
    if (start !== before.start || end !== before.end) onVisibleRangeChange?.(start, end)
    if (!isRestoring && !hasLeft && state.data.length > 0) remember(next.isAtEnd)
  }
  const remember = (isAtEnd: boolean) => {
    // Where the end isn't followed, it is a place like any other, from which the person reads on.
    if (isAtEnd && followMode) return place().write('end')
    const row = findFirstVisibleRow(view)
    if (!row) return
    const { data, indexByKey } = list.getState()
    const seq = seqOf(data[indexByKey(row.rowId) ?? -1] as ListEntry | undefined)
    place().write({ ...row, ...(seq !== undefined && { seq }) })
  }
  const schedule = () => {
    frame ??= requestAnimationFrame(report)
  }

  // A focus by keyboard moves the view before the list hears of it, and rows that change until then would move it back.
  const holdFocusedPlace = () => void list.anchorVisibleContent()
  element.addEventListener('focusin', holdFocusedPlace)
  element.addEventListener('scroll', schedule, { passive: true })
  const stopGrowth = onGrowth(schedule)

  const cancelMoves = () => {
    cancelRestore?.()
    cancelRestore = null
    isRestoring = false
  }

  const restore = (position: ScrollPosition) => {
    cancelMoves()
    list.cancelScroll()
    isRestoring = true
    const placed = () => {
      isRestoring = false
      schedule()
    }
    if (position === 'end') {
      controller.resync(0)
      cancelRestore = scrollToEndUntilSettled(view, placed)
    } else {
      controller.userIntent()
      cancelRestore = placeAndHoldRow(view, { ...position, settlesAtEnd: true }, placed)
    }
  }

  return {
    setFollowMode(follows) {
      if (follows === (followMode !== null)) return
      followMode?.stop()
      stopIntent()
      followMode = null
      if (!follows) return schedule()
      followMode = followEnd(element, { controller, onGrowth, isInstant })
      stopIntent = watchFollowIntent(element, controller)
      controller.resync(distanceToEnd(element))
    },

    restore,

    itemsChanged() {
      queueMicrotask(() => hold?.itemsChanged())
      schedule()
    },

    holdFirstVisibleRow() {
      hold?.cancel()
      const row = findFirstVisibleRow(view)
      if (!row) return () => {}
      controller.userIntent()
      const current = holdRowThroughChanges(view, row, () => {
        if (hold === current) hold = null
        // A reader who is still at the end goes on following it.
        controller.scrollEnded(distanceToEnd(element), false)
      })
      hold = current
      return () => current.release()
    },
    getScrollNode: () => element,
    scrollToIndex(index, viewOffset = 0) {
      const row = (list.getState().data as readonly { id: string }[])[index]
      if (!row) return
      // The reader leaves the row that was held.
      hold?.cancel()
      restore({ rowId: row.id, viewOffset })
    },
    scrollToBottom() {
      cancelMoves()
      hold?.cancel()
      controller.resync(0)
      if (followMode) followMode.advance()
      else cancelRestore = scrollToEndUntilSettled(view, schedule)
    },
    leaveFor(position) {
      hasLeft = true
      place().write(position)
    },
    isAtEnd: () => shown.isAtEnd,
    onAtEndChanged: atEndListeners.add,
    lastPageTop: () => pageTop,

    dispose() {
      if (frame !== undefined) {
        cancelAnimationFrame(frame)
        report()
      }
      cancelMoves()
      hold?.cancel()
      followMode?.stop()
      stopIntent()
      stopGrowth()
      element.removeEventListener('focusin', holdFocusedPlace)
      element.removeEventListener('scroll', schedule)
    },
  }
}
