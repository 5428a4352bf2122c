import { memo, Suspense, useEffect, useLayoutEffect, useState, type ReactNode } from 'react'
import { createKeptView, isResting, KeptViewContext, type KeptView } from '#ui/foundation/kept-view.ts'
import { hasOpenLayer } from '../primitives/layers/focused-element.ts'
import styles from './kept-views.module.css'
import { layoutChanges } from './stored-layout.ts'

interface KeptViewsProps {
  /** Names the view that is shown. */
  shownId: string
  /** Views of other names are gone. */
  ids: ReadonlySet<string>
  children: ReactNode
}

/** With the one that is shown. */
const maxViews = 3
/** Whoever stays away longer finds a new one. */
const restMs = 5 * 60_000

interface DrawnView extends KeptView {
  id: string
  /** Elements that are moved lose such things as how far they were scrolled, so views stand in the order of their first drawing. */
  number: number
}

/**
 * Draws one view at a time. Whoever goes back to one of the last finds it as it was, and up to date, without it being drawn
 * again. A view in which something goes on isn't kept: see `useEndsWithView`.
 */
export function KeptViews({ shownId, ids, children }: KeptViewsProps) {
  /** The one that is shown stands last. */
  const [drawn, setDrawn] = useState<readonly DrawnView[]>([])
  let views = drawn.filter(({ id }) => id === shownId || ids.has(id))
  if (views.at(-1)?.id !== shownId) {
    const number = Math.max(0, ...drawn.map((view) => view.number)) + 1
    const shown = views.find(({ id }) => id === shownId) ?? { ...createKeptView(), id: shownId, number }
    views = [...views.filter((view) => view !== shown), shown].slice(-maxViews)
  }
  if (views.length !== drawn.length || views.at(-1) !== drawn.at(-1)) setDrawn(views)

  useLayoutEffect(() => {
    const forget = (gone: DrawnView) => setDrawn((known) => known.filter((view) => view !== gone))
    const resting = drawn.slice(0, -1)
    // What was open over the page would now lie over another one.
    const left = resting.find(({ isShown }) => isShown.read())
    if (left && hasOpenLayer()) forget(left)
    leaveResting()
    for (const view of resting) view.isShown.set(false)
    drawn.at(-1)?.isShown.set(true)
    const cleanUps = resting.map((view) => {
      const look = () => view.underWay.read() > 0 && forget(view)
      look()
      return view.underWay.subscribe(look)
    })
    return () => cleanUps.forEach((cleanUp) => cleanUp())
  }, [drawn])
  useEffect(() => {
    const forgetOthers = () => setDrawn((known) => (known.length > 1 ? known.slice(-1) : known))
    const timer = setTimeout(forgetOthers, restMs)
    const unsubscribe = layoutChanges.add(forgetOthers)
    return () => {
      clearTimeout(timer)
      unsubscribe()
    }
  }, [shownId])

  return views
    .toSorted((one, other) => one.number - other.number)
    .map((view) => (
      <div key={view.id} className={styles.view} data-resting={view.id === shownId ? undefined : ''}>
        <KeptViewContext value={view}>
          {/* What a view loads while nobody sees it takes nothing away from the one that is shown. */}
          <Suspense>
            <Drawing>{view.id === shownId ? children : null}</Drawing>
          </Suspense>
        </KeptViewContext>
      </div>
    ))
}

/** What is typed or copied from now on must have nothing to do with what nobody sees, and a text there is stored. */
function leaveResting(): void {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement && isResting(activeElement)) activeElement.blur()
  const selection = getSelection()
  const selected = selection?.anchorNode?.parentElement
  if (selected && isResting(selected)) selection.removeAllRanges()
}

/** Keeps what it had while it gets nothing. */
const Drawing = memo(
  ({ children }: { children: ReactNode }) => children,
  (_, { children }) => children === null,
)
