/*
 * Draws each dot twice, once behind and once in front of the centre, and lets opposite opacities
 * show one copy at a time. The animations start before the first paint, unless the pane is hidden
 * or the person prefers reduced motion, and are cancelled on cleanup.
 */
import { useLayoutEffect, useRef } from 'react'
import { useIsHidden } from '#ui/components/panes/hidden-scope.tsx'
import { getThinkingMotion } from './thinking-motion.ts'
import styles from './launch-wait.module.css'

const dots = [0, 1, 2]

/** Three dots that circle a centre while the agent thinks. The animation stops while it is out of sight. */
export function ThinkingOrbit() {
  const box = useRef<HTMLSpanElement>(null)
  const isHidden = useIsHidden()

  useLayoutEffect(() => {
    const element = box.current
    if (!element || isHidden || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const { durationMs: duration, back, front } = getThinkingMotion()
    // Children are matched by position: 0 to 2 take the back tracks and 3 to 5 the front ones, so
    // the markup must keep that order.
    const animations = [...element.children].map((dot, index) =>
      dot.animate([...back, ...front][index]!, { duration, iterations: Infinity, easing: 'linear' }),
    )
    // Pausing keeps the current time, so the copies go on together.
    const sight = new IntersectionObserver(([entry]) => {
      for (const animation of animations) {
        if (entry?.isIntersecting) animation.play()
        else animation.pause()
      }
    })
    sight.observe(element)
    return () => {
      sight.disconnect()
      for (const animation of animations) animation.cancel()
    }
  }, [isHidden])

  return (
    <span ref={box} aria-hidden className={styles.orbit}>
      {dots.map((dot) => (
        <i key={`back-${dot}`} data-layer="back" />
      ))}
      {dots.map((dot) => (
        <i key={`front-${dot}`} data-layer="front" />
      ))}
    </span>
  )
}
