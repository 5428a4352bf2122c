import { readStyleDurationMs } from '#ui/components/primitives/style-duration.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

/** A task that a list shall lead the person to, once it draws it. */
export interface Landing {
  id: string
  /** The row gets the focus, unless the person is in another place. */
  focus: boolean
  /** The row is marked for a moment; where it can't be seen, its group's heading stands for it. */
  locate: boolean
  /** The person has asked for it, so the list scrolls there. */
  reveals?: true
}

export const pendingLanding = createPageValue<Landing | null>(null)

/** Marks a card for a moment, so that the eye finds it. */
export function playLocateCue(card: Element): void {
  const colour = 'color-mix(in oklab, oklch(var(--brand)) 28%, transparent)'
  card.animate([{ backgroundColor: colour }, {}], {
    duration: 4 * readStyleDurationMs('--duration-slow', 260),
    easing: 'ease-out',
  })
}
