/*
 * Holds what is seen of a stack and the reads in force, and derives from them the files to read,
 * which grow during a scroll and shrink at rest.
 */
import { useMemo, useState } from 'react'
import { aheadOf, nextReads, readsOfWindow, type VisibleWindow } from './reading-window.ts'

interface WindowOptions {
  order: readonly string[]
  pinned: readonly string[]
}

const noReads: ReadonlySet<string> = new Set()

/** Which files of a stack to read, by what is seen of it. */
export function useReadingWindow({ order, pinned }: WindowOptions) {
  const indexOf = useMemo(() => new Map(order.map((path, index) => [path, index])), [order])
  const [window, setWindow] = useState<VisibleWindow>()
  const [inForce, setInForce] = useState({ order, reads: noReads })
  const computed = useMemo(
    () => readsOfWindow({ order, indexOf, window, ahead: window ? aheadOf(window) : 0, pinned }),
    [order, indexOf, window, pinned],
  )
  const isNewList = inForce.order !== order
  const reads = nextReads(inForce.reads, computed, { isRested: window?.reason === 'rested', isNewList })
  // Set during render, which React then repeats at once. The loop ends because `nextReads` returns
  // the set in force when nothing is new.
  if (isNewList || reads !== inForce.reads) setInForce({ order, reads })
  return {
    reads,
    /** Does nothing while what is read covers what is seen. */
    onWindow: (next: VisibleWindow) => {
      const isCovered = readsOfWindow({ order, indexOf, window: next, ahead: aheadOf(next), pinned }).isSubsetOf(reads)
      // The first rest gets through even when covered, as it lets the reads shrink.
      if (window && isCovered && (next.reason !== 'rested' || window.reason === 'rested')) return
      setWindow(next)
    },
  }
}
