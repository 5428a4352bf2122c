import { findRowAgain } from '../entries/find-row.ts'
import type { ListEntry } from '../entries/list-entries.ts'
import { placeRow } from './place-row.ts'
import { onUserInterrupt } from './reader-input.ts'
import { viewOffsetOf, type RowPosition, type ScrollView } from './scroll-view.ts'

/** After so many frames without a change, the loaded rows have been added. */
const HOLD_IDLE_FRAMES = 3

export interface RowHold {
  /** Call it when the list has other rows. */
  itemsChanged(): void
  /** Call it when the load is finished: the hold ends when the list has settled. */
  release(): void
  cancel(): void
}

/**
 * Keeps a row at its place while rows are added or removed above it. If the person scrolls meanwhile, the row stays
 * where they have moved it.
 */
export function holdRowThroughChanges(view: ScrollView, row: RowPosition, onEnd: () => void): RowHold {
  const { element, list } = view
  let { rowId, viewOffset } = row
  const findIndex = () => {
    const { data, indexByKey } = list.getState()
    const index = indexByKey(rowId)
    if (index !== undefined) return index
    rowId = findRowAgain(data as readonly ListEntry[], rowId)?.id ?? rowId
    return indexByKey(rowId)
  }
  let index = findIndex()
  let hasRowMoved = false
  let hasEnded = false
  let isReleased = false
  let cancelPlacement: (() => void) | null = null
  let frame: number | undefined

  const followReader = () => {
    // With new rows, the list scrolls by itself, and the offset no longer tells what the reader wants.
    if (findIndex() === index) viewOffset = viewOffsetOf(view, rowId)
  }
  const stopListening = onUserInterrupt(element, () => {
    if (hasRowMoved) end()
    else element.addEventListener('scroll', followReader)
  })
  const end = () => {
    if (hasEnded) return
    hasEnded = true
    cancelPlacement?.()
    stopListening()
    element.removeEventListener('scroll', followReader)
    if (frame !== undefined) cancelAnimationFrame(frame)
    onEnd()
  }

  const itemsChanged = () => {
    if (hasEnded || cancelPlacement) return
    const nextIndex = findIndex()
    if (nextIndex === undefined) return end()
    if (nextIndex === index) return
    index = nextIndex
    hasRowMoved = true
    cancelPlacement = placeRow(view, { rowId, viewOffset }, (reason) => {
      cancelPlacement = null
      if (reason === 'reader') return end()
      itemsChanged()
      if (isReleased && !cancelPlacement) end()
    })
  }

  const endWhenIdle = (idleFrames = 0) => {
    frame = requestAnimationFrame(() => {
      itemsChanged()
      if (hasEnded || cancelPlacement) return
      if (idleFrames + 1 >= HOLD_IDLE_FRAMES) end()
      else endWhenIdle(idleFrames + 1)
    })
  }

  return {
    itemsChanged,
    release() {
      if (isReleased || hasEnded) return
      isReleased = true
      if (!cancelPlacement) endWhenIdle()
    },
    cancel: end,
  }
}
