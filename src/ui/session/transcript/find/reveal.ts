import { onUserInterrupt } from '../rows/list/reader-input.ts'
import { rowAttribute, visibleRows, type RowPosition } from '../rows/list/scroll-view.ts'
import type { ScrollControls } from '../rows/scroll-controls.ts'

/** Sections slide open and long outputs unfold before a place stands still. */
const maxFrames = 90
const stableFrames = 4
const framesPerTry = 8
/** What is found stands this far from the edges, so that the reader sees what is around it. */
const marginPx = 32
/** Where it comes to when the view has to move, as a share of the view's height. */
const restingShare = 0.33

export interface RevealTarget {
  /** The row's place in the list now; -1 when it is gone. */
  readIndex: () => number
  /** Null as long as the place is not drawn. */
  find: () => Range | null
  /** How much of the view's top is covered, in pixels. */
  readCovered?: () => number
}

/** The rows that reach into sight, first those in which a match is seen without moving the view. */
export function listRowsInSight(view: Element | null, covered: number): string[] {
  const isCovered = ({ viewOffset }: RowPosition) => viewOffset < covered + marginPx
  return visibleRows(view)
    .toSorted((one, other) => Number(isCovered(one)) - Number(isCovered(other)))
    .map(({ rowId }) => rowId)
}

/**
 * Brings a place of the conversation into sight, however far away and in whatever section it is, and follows it until it
 * stands still or the person scrolls. Answers how to stop.
 */
export function revealInTranscript(
  controls: ScrollControls,
  { readIndex, find, readCovered = () => 0 }: RevealTarget,
): () => void {
  let frame: number | undefined
  let stopListening = () => {}
  let listened: HTMLElement | null = null
  /** How far below the top of the view we have asked for the row; null as long as the view could stay where it is. */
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
    // Another stretch of the history is another list.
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

/** Outputs and wide code scroll by themselves. */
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
