import { useLayoutEffect, useRef } from 'react'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { decideAnchoring } from '../navigation/anchoring.ts'
import type { KeyboardLease } from '#ui/shell/panels/keyboard-lease.ts'

interface HeldItemFollowOptions {
  /** Another one whenever something on the board has changed. */
  change: unknown
  lease: KeyboardLease
  /** The list in which an item stands now. */
  locate: (itemId: string) => string | undefined
  onFollow: (listKey: string, itemId: string, reveals: boolean) => void
}

/** Lets the focus go along with an item that moves from one list of a board to another. */
export function useHeldItemFollow({ change, lease, ...callbacks }: HeldItemFollowOptions) {
  const held = useRef<string>(undefined)
  const latest = useLatest(callbacks)
  useLayoutEffect(() => {
    const itemId = held.current
    const listKey = itemId === undefined ? undefined : latest.current.locate(itemId)
    if (itemId === undefined || listKey === undefined || !isFocusLost()) return
    const facts = { leased: lease.held(), moved: true, wasInView: true, sameRun: false, clamps: false }
    const reveals = decideAnchoring(facts) === 'reveal'
    // The other list can't draw the row while this drawing isn't over.
    queueMicrotask(() => latest.current.onFollow(listKey, itemId, reveals))
  }, [change, lease, latest])
  return {
    onHeld: (itemId: string | undefined) => void (held.current = itemId),
    boardLists: (itemId: string) => callbacks.locate(itemId) !== undefined,
  }
}
