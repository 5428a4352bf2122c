import { readStyleDurationMs } from '#ui/components/primitives/style-duration.ts'

/** Shows that nothing came of a drop: the card shakes its head. */
export function bounceCard(taskId: string): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const card = document.querySelector(`[data-stage-card="${CSS.escape(taskId)}"]`)
  card?.animate(
    [0, -5, 4, -2, 0].map((x) => ({ transform: `translateX(${x}px)` })),
    {
      duration: readStyleDurationMs('--duration-slow', 260),
    },
  )
}
