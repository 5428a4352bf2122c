import { isPillTarget } from '../rules/drop-keys.ts'
import type { Point } from './drag-machine.ts'

/** What lies under the pointer. */
export interface Hit {
  /** The drop target; null for nothing that takes cards. */
  key: string | null
  /** The card there. */
  hoveredId: string | null
  element: Element | null
}

export interface HitFinder {
  /** What the last look found. */
  readonly last: Hit
  look(point: Point): Hit
  /** Forgets what was found, as the drag is over. */
  reset(): void
}

/** The pill of a card takes the drag only once the pointer has rested on it. */
const pillRestMs = 250
const noHit: Hit = { key: null, hoveredId: null, element: null }

/**
 * Finds what lies under the pointer within `root`. A pill lets what is below it through until the pointer has rested there,
 * and then `onPillRested` asks for another look.
 */
export function createHitFinder(root: HTMLElement, onPillRested: () => void): HitFinder {
  let last = noHit
  let pill: { key: string; since: number } | null = null
  let pillTimer: ReturnType<typeof setTimeout> | undefined

  function restsOnPill(key: string): boolean {
    if (pill?.key !== key) {
      pill = { key, since: performance.now() }
      clearTimeout(pillTimer)
      pillTimer = setTimeout(onPillRested, pillRestMs)
    }
    return performance.now() - pill.since >= pillRestMs - 1
  }

  function find({ x, y }: Point): Hit {
    let isInPill = false
    // All that lie there are only asked for where the uppermost is nothing of the list.
    const first = document.elementFromPoint(x, y)
    for (const element of first && root.contains(first) ? [first] : document.elementsFromPoint(x, y)) {
      const key = element.closest<HTMLElement>('[data-drop-key]')?.dataset.dropKey ?? null
      if (key !== null && isPillTarget(key)) {
        isInPill = true
        if (restsOnPill(key)) return { key, hoveredId: last.hoveredId, element }
        continue
      }
      if (!isInPill) pill = null
      if (element.closest('[data-drop-bar]')) return { key, hoveredId: null, element }
      if (!root.contains(element)) {
        // The drop bar's surroundings and other overlays of the drag don't hide the list.
        if (element === document.documentElement || element === document.body) break
        continue
      }
      const hoveredId = element.closest<HTMLElement>('[data-stage-card]')?.dataset.stageCard ?? null
      return { key, hoveredId, element }
    }
    return noHit
  }

  return {
    get last() {
      return last
    },
    look: (point) => (last = find(point)),
    reset() {
      last = noHit
      pill = null
      clearTimeout(pillTimer)
    },
  }
}
