import { anchorScrollTop } from '#ui/foundation/helpers/scroll-anchor.ts'
import { onUserInterrupt } from './reader-input.ts'
import {
  atEndPx,
  distanceToEnd,
  isLaidOut,
  listPosition,
  rowTop,
  type RowPosition,
  type ScrollView,
} from './scroll-view.ts'

/**
 * The most frames for placing a row: one second at 60 frames a second. Rows that still change their size after that are
 * left alone.
 */
const PLACE_MAX_FRAMES = 60
/** A row that has kept its place for so many frames is placed. */
const PLACE_STABLE_FRAMES = 3

/** `reader`: the person did something, so the placement has ended. */
export type PlacementEnd = 'settled' | 'reader'

/** Runs `step` once per frame until it answers true, or the person does something. */
function everyFrame(
  element: HTMLElement,
  step: (frames: number) => boolean,
  onDone: (end: PlacementEnd) => void,
): () => void {
  let frames = 0
  let frame = requestAnimationFrame(function next() {
    frames++
    if (step(frames)) finish('settled')
    else frame = requestAnimationFrame(next)
  })
  const stopListening = onUserInterrupt(element, () => finish('reader'))
  const cancel = () => {
    cancelAnimationFrame(frame)
    stopListening()
  }
  const finish = (end: PlacementEnd) => {
    cancel()
    onDone(end)
  }
  return cancel
}

export interface RowPlacement extends RowPosition {
  /** Wait while the row has this index: the list hasn't applied its new rows yet. */
  awayFromIndex?: number
  /** Accept the end of the list for a row that is too near to it to reach its place. */
  settlesAtEnd?: boolean
}

/** Scrolls a row to its place, and repeats that while rows above it change their size. */
export function placeRow(
  view: ScrollView,
  { rowId, viewOffset, awayFromIndex, settlesAtEnd = false }: RowPlacement,
  onDone: (end: PlacementEnd) => void,
): () => void {
  const { element, list } = view
  let quietFrames = 0
  const step = (frames: number) => {
    const index = list.getState().indexByKey(rowId)
    const position = listPosition(view, rowId)
    if (index === undefined || position === undefined) return true
    if (index === awayFromIndex) return frames >= PLACE_MAX_FRAMES

    const top = rowTop(element, rowId)
    const { scrollTop } = element
    const target = anchorScrollTop({ rowTop: top, rowPosition: position, viewOffset, scrollTop })
    const isHeldByEnd =
      settlesAtEnd && target !== null && target > scrollTop && distanceToEnd(element) <= atEndPx && isLaidOut(view)
    if (target === null || isHeldByEnd) quietFrames++
    else {
      element.scrollTop = target
      quietFrames = 0
    }
    return (quietFrames >= PLACE_STABLE_FRAMES && top !== null) || frames >= PLACE_MAX_FRAMES
  }
  return everyFrame(element, step, onDone)
}

export function scrollToEndUntilSettled(view: ScrollView, onDone: () => void): () => void {
  const { element } = view
  let quietFrames = 0
  const step = (frames: number) => {
    if (distanceToEnd(element) > atEndPx) {
      element.scrollTop = element.scrollHeight - element.clientHeight
      quietFrames = 0
    } else {
      quietFrames++
    }
    return (quietFrames >= PLACE_STABLE_FRAMES && isLaidOut(view)) || frames >= PLACE_MAX_FRAMES
  }
  return everyFrame(element, step, onDone)
}

/**
 * Places a row, and then keeps it there while content above it changes, as when pictures arrive late. The person's next
 * input ends that.
 */
export function placeAndHoldRow(view: ScrollView, placement: RowPlacement, onPlaced: () => void): () => void {
  let cancelHold = () => {}
  const cancelPlacement = placeRow(view, placement, (end) => {
    onPlaced()
    if (end === 'settled') cancelHold = holdRow(view, placement.rowId)
  })
  return () => {
    cancelPlacement()
    cancelHold()
  }
}

function holdRow(view: ScrollView, rowId: string): () => void {
  const { element, list } = view
  const viewOffset = rowTop(element, rowId)
  if (viewOffset === null) return () => {}
  let frame: number | undefined
  const correct = () => {
    frame = undefined
    const position = listPosition(view, rowId)
    if (position === undefined || element.scrollTop <= 0) return
    const place = { rowTop: rowTop(element, rowId), rowPosition: position, viewOffset, scrollTop: element.scrollTop }
    // In most cases, the list has moved along with the row already, and adding the row's move would count it twice.
    element.scrollTop = anchorScrollTop(place) ?? element.scrollTop
  }
  const stopFollowing = list.getState().listenToPosition(rowId, () => {
    frame ??= requestAnimationFrame(correct)
  })
  const cancel = () => {
    stopFollowing()
    stopListening()
    if (frame !== undefined) cancelAnimationFrame(frame)
  }
  const stopListening = onUserInterrupt(element, cancel)
  return cancel
}
