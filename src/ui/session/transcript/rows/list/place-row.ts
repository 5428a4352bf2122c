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

/** At 60 frames a second, one second: rows that still change their size by then go on without us. */
const maxFrames = 60
/** A place that held for so many frames is reached. */
const stableFrames = 3

/** `reader`: the person did something, and is in charge from there. */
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
  /** The list has not taken in its new rows as long as the row still has this index. */
  awayFromIndex?: number
  /** A row near the end need not reach its place: there is nothing to scroll to. */
  settlesAtEnd?: boolean
}

/** Brings a row to its place, again and again while what is above it still changes its size. */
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
    if (index === awayFromIndex) return frames >= maxFrames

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
    return (quietFrames >= stableFrames && top !== null) || frames >= maxFrames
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
    return (quietFrames >= stableFrames && isLaidOut(view)) || frames >= maxFrames
  }
  return everyFrame(element, step, onDone)
}

/** Keeps the row at its place afterwards too, when pictures above it arrive late, until the person does something. */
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
    // The list has mostly moved along with the row already; adding what the row moved would count that twice.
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
