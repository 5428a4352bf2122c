import { isRowVisible } from '#ui/dashboard/lists/navigation/row-visibility.ts'
import { pendingLanding } from '#ui/dashboard/lists/navigation/landing.ts'
import { readStyleDurationMs } from '#ui/components/primitives/style-duration.ts'
import styles from '../drag.module.css'
import type { Point } from './drag-machine.ts'

interface DragGhostOptions {
  card: HTMLElement
  /** The pointer that the ghost follows and, while it does, holds. */
  pointerId: number
  /** How many other cards come along. */
  others: number
  /** Where in the card it was grabbed. */
  grab: Point
  /** The ghost stands beside the pointer, so that what lies below stays in sight. */
  beside: boolean
  reducedMotion: boolean
}

export interface DragGhost {
  moveTo: (point: Point) => void
  /** Flies to where the card stands now, or fades out where it can't be seen. */
  settle: (findCard: () => HTMLElement | null) => void
  remove: () => void
}

const besidePx = 14
/** A list may have to scroll before the card is there. */
const longestWaitMs = 500

/** The copy of a card that follows the pointer. It is moved without React: it has to keep up with every frame. */
export function createDragGhost(options: DragGhostOptions): DragGhost {
  const { card, pointerId, others, grab, beside, reducedMotion } = options
  const ghost = document.createElement('div')
  ghost.className = styles.ghost!
  ghost.setAttribute('aria-hidden', 'true')
  ghost.inert = true
  // What moves has hardly a look of its own: the browser works that out anew for each move.
  const face = ghost.appendChild(document.createElement('div'))
  const copy = card.cloneNode(true) as HTMLElement
  for (const element of [copy, ...copy.querySelectorAll('*')]) {
    for (const name of ['id', 'data-stage-card', 'data-stage-carried', 'data-row-focus', 'data-index']) {
      element.removeAttribute(name)
    }
  }
  const { width, height } = card.getBoundingClientRect()
  copy.style.width = `${width}px`
  copy.style.height = `${height}px`
  face.append(copy)
  if (others > 0) {
    const badge = document.createElement('span')
    badge.className = styles.others!
    badge.textContent = `+${others}`
    face.append(badge)
  }
  document.body.append(ghost)
  try {
    // Its cursor is then shown wherever the pointer is. One that the whole page takes on would have all of it styled anew.
    ghost.setPointerCapture(pointerId)
  } catch {
    // The pointer is gone by now, and its release comes in another way.
  }

  const ghostWidth = ghost.offsetWidth
  const isClipped = width - ghostWidth > 1
  if (isClipped) face.dataset.clipped = ''
  const grabX = beside ? -besidePx : Math.min(grab.x, ghostWidth)
  const durationMs = readStyleDurationMs('--duration-slow', 260)
  let timer: ReturnType<typeof setTimeout> | undefined
  if (beside && !reducedMotion) {
    face.animate([{ translate: `${-grab.x - besidePx}px` }, { translate: 0 }], {
      duration: durationMs,
      easing: 'ease-out',
    })
  }

  function remove(): void {
    clearTimeout(timer)
    ghost.remove()
  }
  function finish(keyframe: Keyframe): void {
    const animation = ghost.animate([{}, keyframe], { duration: durationMs, easing: 'ease-out', fill: 'forwards' })
    // An animation that the browser drops must not leave the ghost behind.
    animation.onfinish = animation.oncancel = remove
  }
  return {
    moveTo({ x, y }) {
      ghost.style.transform = `translate3d(${x - grabX}px, ${y - grab.y}px, 0)`
    },
    settle(findCard) {
      if (ghost.hasPointerCapture(pointerId)) ghost.releasePointerCapture(pointerId)
      if (reducedMotion || isClipped) return finish({ opacity: 0 })
      const giveUpAt = performance.now() + longestWaitMs
      const fly = () => {
        if (pendingLanding.read() && performance.now() < giveUpAt) {
          timer = setTimeout(fly, 16)
          return
        }
        const target = pendingLanding.read() ? null : findCard()
        if (!target || !isRowVisible(target)) return finish({ opacity: 0 })
        const { left, top } = target.getBoundingClientRect()
        const from = ghost.getBoundingClientRect()
        if (Math.abs(left - from.left) <= 1 && Math.abs(top - from.top) <= 1) return remove()
        finish({ transform: `translate3d(${left}px, ${top}px, 0)` })
      }
      // The list draws the card's new place first.
      timer = setTimeout(fly, 16)
    },
    remove,
  }
}
