/*
 * Wraps the composer, adds a hint below it and draws an arrow from the hint to the tabs. The boxes
 * are measured in the browser, `placeGuidanceArrow` turns them into a route or null, and the route
 * stays in state for `ActionsArrow` to draw.
 */
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { arrowPath, placeGuidanceArrow, type ArrowRoute } from './guidance-arrow.ts'
import styles from './empty-state.module.css'

/** Says below the composer what else a task can begin with, and points at it. */
export function ComposerGuidance({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const t = useTranslation()
  const container = useRef<HTMLDivElement>(null)
  const label = useRef<HTMLSpanElement>(null)
  const [route, setRoute] = useState<ArrowRoute | null>(null)
  useLayoutEffect(() => {
    const [outer, words] = [container.current, label.current]
    if (!isShown || !outer || !words) return
    const observer = new ResizeObserver(() => {
      // Looked up at each notice. Without tabs or card their boxes are undefined, which gives a
      // null route and no arrow.
      const tabs = outer.querySelector('[data-slot="composer-tabs"]')
      const next = placeGuidanceArrow({
        container: outer.getBoundingClientRect(),
        label: words.getBoundingClientRect(),
        pillsBox: tabs?.lastElementChild?.getBoundingClientRect(),
        card: tabs?.closest('[data-slot="prompt-composer"]')?.getBoundingClientRect(),
      })
      // `next` is a new object each time. Keeping the old one when the numbers agree spares a
      // render.
      setRoute((now) => (JSON.stringify(now) === JSON.stringify(next) ? now : next))
    })
    // Observing also reports once at the start, which gives the first route.
    for (const element of [outer, ...outer.children]) observer.observe(element)
    return () => observer.disconnect()
  }, [isShown])
  return (
    <div ref={container} className={isShown ? styles.guided : undefined}>
      {children}
      {isShown && (
        <p className={styles.hint}>
          <span ref={label}>{t('onboarding.emptyState.tasks.items')}</span>
        </p>
      )}
      {isShown && route && <ActionsArrow route={route} />}
    </div>
  )
}

const ActionsArrow = ({ route }: { route: ArrowRoute }) => (
  <svg aria-hidden className={styles.arrow}>
    <path d={arrowPath(route)} />
  </svg>
)
