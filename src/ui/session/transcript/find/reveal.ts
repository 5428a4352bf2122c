import { onUserInterrupt } from '../rows/list/reader-input.ts'
import { rowAttribute, visibleRows, type RowPosition } from '../rows/list/scroll-view.ts'
import type { ScrollControls } from '../rows/scroll-controls.ts'

/** For how many frames the view follows a place whose surroundings still change, as while sections slide open. */
const maxFrames = 90
const stableFrames = 4
const framesPerTry = 8
/** The distance that a match keeps from the view's edges, so that the text around it can be read. */
const marginPx = 32
/** Where a match is placed when the view has to scroll, as a share of the view's height. */
const restingShare = 0.33

export interface RevealTarget {
  /** The current index of the row; -1 when it is gone. */
  readIndex: () => number
  /** Finds the place in the page; null while it isn't drawn. */
  find: () => Range | null
  /** How many pixels at the view's top are covered. */
  readCovered?: () => number
}

/** The ids of the visible rows. Those in which a match needs no scrolling come first. */
export function listRowsInSight(view: Element | null, covered: number): string[] {
  const isCovered = ({ viewOffset }: RowPosition) => viewOffset < covered + marginPx
  return visibleRows(view)
    .toSorted((one, other) => Number(isCovered(one)) - Number(isCovered(other)))
    .map(({ rowId }) => rowId)
}

/**
 * Scrolls to a place of the conversation, and keeps it in view until it stands still or the person scrolls. The
 * answered function stops that.
 */
export function revealInTranscript(
  controls: ScrollControls,
  { readIndex, find, readCovered = () => 0 }: RevealTarget,
): () => void {
  let frame: number | undefined
  let stopListening = () => {}
  let listened: HTMLElement | null = null
  /** The distance from the view's top at which the row was requested; null while no scrolling was needed. */
  let rowOffset: number | null = null
  let quietFrames = 0
  let frames = 0

  const placeRow = (offset: number) => {
    rowOffset = offset
    quietFrames = 0
    controls.scrollToIndex(readIndex(), offset)
  }
  const stop = () => {
    stopListening()
    if (frame !== undefined) cancelAnimationFrame(frame)
  }
  const step = () => {
    const view = controls.getScrollNode()
    // Another part of the history is drawn in another list, with a scroll node of its own.
    if (view !== listened) {
      stopListening()
      listened = view
      stopListening = view ? onUserInterrupt(view, stop) : () => {}
      rowOffset = null
    }
    if (view) follow(view)
    if (quietFrames < stableFrames && ++frames < maxFrames) frame = requestAnimationFrame(step)
    else stop()
  }
  const follow = (view: HTMLElement) => {
    const range = find()
    const row = range?.startContainer.parentElement?.closest(`[${rowAttribute}]`)
    if (!range || !row) {
      // A list that has just got other rows takes some frames until it goes by their new places.
      if (rowOffset === null || frames % framesPerTry === 0) placeRow(marginPx)
      return
    }
    scrollInside(range, row)
    const place = range.getBoundingClientRect()
    const fromRow = place.top - row.getBoundingClientRect().top
    const top = rowOffset === null ? place.top - view.getBoundingClientRect().top : rowOffset + fromRow
    const isInSight = top >= readCovered() + marginPx && top + place.height <= view.clientHeight - marginPx
    if (isInSight) quietFrames++
    else placeRow(Math.round(Math.max(view.clientHeight * restingShare, readCovered() + marginPx) - fromRow))
  }
  step()
  return stop
}

/** Scrolls boxes inside of the row, such as outputs and wide code. */
function scrollInside(range: Range, row: Element): void {
  for (let box = range.startContainer.parentElement; box && box !== row; box = box.parentElement) {
    const [isTall, isWide] = [box.scrollHeight > box.clientHeight + 1, box.scrollWidth > box.clientWidth + 1]
    if (!isTall && !isWide) continue
    const { overflowX, overflowY } = getComputedStyle(box)
    const [place, frame] = [range.getBoundingClientRect(), box.getBoundingClientRect()]
    if (isTall && /auto|scroll/.test(overflowY) && (place.top < frame.top || place.bottom > frame.bottom)) {
      box.scrollTop += place.top - frame.top - (box.clientHeight - place.height) / 2
    }
    if (isWide && /auto|scroll/.test(overflowX) && (place.left < frame.left || place.right > frame.right)) {
      box.scrollLeft += place.left - frame.left - box.clientWidth / 4
    }
  }
}
