/*
 * Remembers how far each path was scrolled and leads back there while the content is still
 * growing. `restore` gives a pending state, which the caller passes through `restoreScroll` with
 * the current measures until it is settled. While a restore is under way nothing is saved, so
 * steps on the way don't replace the remembered place.
 */
import { listen } from '#ui/foundation/helpers/dom-elements.ts'

export interface ScrollOffset {
  top: number
  left: number
}

export type ScrollRestore =
  | { kind: 'settled' }
  | { kind: 'pending'; target: ScrollOffset; deadline?: number; applied?: ScrollOffset }

interface Viewport {
  visible: boolean
  maxTop: number
  maxLeft: number
}

const restoreLimitMs = 3000
const tolerancePx = 2

/** A text may still grow to where the person left it. `apply`: where to scroll now. */
export function restoreScroll(
  state: ScrollRestore,
  { visible, maxTop, maxLeft }: Viewport,
  now: number,
): { state: ScrollRestore; apply?: ScrollOffset } {
  if (state.kind === 'settled' || !visible) return { state }
  // The 3 seconds start at the first call with a visible view, not when the restore was asked for.
  const { target, deadline = now + restoreLimitMs } = state
  if (now > deadline) return { state: { kind: 'settled' } }
  const apply = { top: Math.min(target.top, maxTop), left: Math.min(target.left, maxLeft) }
  // For a target of 500, a `maxTop` of 300 scrolls to 300 and stays pending; at 498 it is settled,
  // being within 2 px.
  const isReached = maxTop + tolerancePx >= target.top && maxLeft + tolerancePx >= target.left
  return { state: isReached ? { kind: 'settled' } : { kind: 'pending', target, deadline, applied: apply }, apply }
}

const userScrolls = ['wheel', 'touchmove', 'pointerdown', 'keydown'] as const

export interface ScrollMemory {
  save: (path: string, offset: ScrollOffset) => void
  /** What is saved until the person scrolls themselves would be a place on the way. */
  restore: (path: string, view: HTMLElement) => ScrollRestore
  /** False once the person scrolls themselves. */
  isRestoring: () => boolean
}

export function createScrollMemory(): ScrollMemory {
  const offsets = new Map<string, ScrollOffset>()
  let endRestoring: (() => void) | undefined
  return {
    save(path, offset) {
      if (!endRestoring) offsets.set(path, offset)
    },
    restore(path, view) {
      // Ends a restore that is still running, also one for another path, so its listeners don't
      // pile up.
      endRestoring?.()
      const target = offsets.get(path)
      if (!target) return { kind: 'settled' }
      const stops = userScrolls.map((type) => listen(view, type, () => endRestoring?.(), { passive: true }))
      endRestoring = () => {
        for (const stop of stops) stop()
        endRestoring = undefined
      }
      return { kind: 'pending', target }
    },
    isRestoring: () => endRestoring !== undefined,
  }
}
