import type { OrderAnchor } from '#common/tasks/organising.ts'
import styles from '../drag.module.css'

export const cardId = (card: HTMLElement) => card.dataset.stageCard!

/** The cards of a section that are drawn now, from the top. Those of a section inside it don't count. */
export const cardsIn = (root: HTMLElement, key: string): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>('[data-stage-card]')].filter(
    (card) => card.closest<HTMLElement>('[data-drop-key]')?.dataset.dropKey === key,
  )

export interface FloatingDropLine {
  /** Null hides it. */
  place: (target: { key: string; anchor: OrderAnchor } | null) => void
  remove: () => void
}

/** The line between two cards where the dragged ones would go. */
export function createFloatingDropLine(root: HTMLElement): FloatingDropLine {
  const line = document.createElement('div')
  line.className = styles.line!
  line.setAttribute('aria-hidden', 'true')
  line.hidden = true
  document.body.append(line)
  return {
    place(target) {
      const anchor = target?.anchor
      const isAfter = anchor !== undefined && 'after' in anchor
      const cardId = anchor && ('after' in anchor ? anchor.after : anchor.before)
      const card = target && cardsIn(root, target.key).find(({ dataset }) => dataset.stageCard === cardId)
      // Setting what is set has the browser style it anew, with each frame.
      if (line.hidden !== !card) line.hidden = !card
      if (!card) return
      const { bottom, left, top, width } = card.getBoundingClientRect()
      const pinned = card.closest('ul')?.querySelector(':scope > [data-pinned-header]')
      const least = pinned ? pinned.getBoundingClientRect().bottom + 3 : 0
      line.dataset.dropLine = isAfter ? 'after' : 'before'
      line.style.left = `${left + 2}px`
      line.style.width = `${width - 4}px`
      line.style.top = `${Math.max(isAfter ? bottom : top, least)}px`
    },
    remove: () => line.remove(),
  }
}
