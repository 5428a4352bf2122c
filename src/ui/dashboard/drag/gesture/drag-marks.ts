/*
 * Sets and removes the data attributes that show a drag on the elements below `root`. Two sets
 * remember which elements were marked, so that a change of target or the end of the gesture can
 * undo just those marks.
 */
import type { DragPlan } from '../rules/drag-plan.ts'

/** The attributes by which style sheets show, on the list itself, what is carried and where it would go. */
export interface DragMarks {
  /** Null for no target. */
  markTarget(key: string | null, plan: DragPlan | undefined): void
  markCarried(card: HTMLElement): void
  clear(): void
}

export function createDragMarks(root: HTMLElement): DragMarks {
  const targets = new Set<Element>()
  const carried = new Set<HTMLElement>()

  function markTarget(key: string | null, plan: DragPlan | undefined): void {
    // A key without a verdict marks nothing, and neither does an accepted drop that only reorders.
    const verdict = key === null ? null : plan?.verdicts.get(key)
    const zones =
      key !== null && verdict && !(verdict.kind === 'accepts' && verdict.drop.action.kind === 'reorder')
        ? root.querySelectorAll(`[data-drop-key="${CSS.escape(key)}"]`)
        : []
    // Where zones with the same key lie directly within each other, only the outer one is marked.
    const isOutermost = (zone: Element) =>
      zone.parentElement?.closest('[data-drop-key]')?.getAttribute('data-drop-key') !== key
    const wanted = new Set<Element>([...zones].filter(isOutermost))
    // A zone that stays the target keeps its attribute throughout.
    for (const element of targets) {
      if (!wanted.has(element)) element.removeAttribute('data-drop-over')
    }
    targets.clear()
    for (const element of wanted) {
      element.setAttribute('data-drop-over', verdict!.kind)
      targets.add(element)
    }
  }

  return {
    markTarget,
    markCarried(card) {
      if (carried.has(card)) return
      card.dataset.stageCarried = ''
      carried.add(card)
    },
    clear() {
      markTarget(null, undefined)
      for (const card of carried) delete card.dataset.stageCarried
      carried.clear()
    },
  }
}
