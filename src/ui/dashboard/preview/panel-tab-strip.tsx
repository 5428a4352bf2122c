/*
 * Draws a row of tabs of which the caller holds the list and the choice. Clicks and keys report
 * through `onActivate` and `onClose`, and the strip changes once new props arrive. It takes care
 * of the focus itself: arrow keys move it along with the choice, and after a closed tab it goes to
 * a neighbour. The chosen tab is scrolled into view whenever the choice changes.
 */
import { useEffect, useMemo, useState, type KeyboardEvent, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useScrollEdges } from '#ui/components/primitives/scroll-edges.ts'
import fades from '#ui/components/primitives/scroll-fade.module.css'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { revealInStrip } from '#ui/foundation/helpers/strip-reveal.ts'
import { focusTextFieldIn } from '#ui/session/workspace/stacks/restore-focus.ts'
import { TabCloseButton } from '#ui/session/workspace/strips/strip-tab.tsx'
import { useFocusNeighbourAfterRemoval } from '../panels/use-focus-neighbour.ts'
import styles from './panel-tab-strip.module.css'

interface PanelTab {
  id: string
  title: string
  mark?: ReactNode
  /**
   * Decides on the close button and on the Delete key alike.
   */
  closable: boolean
}

interface PanelTabStripProps {
  'aria-label': string
  tabs: readonly PanelTab[]
  activeId: string | undefined
  /** The id of the element that shows the chosen tab. */
  panelId: string
  onActivate: (id: string) => void
  /**
   * The focus moves on only after the caller has taken the tab out of `tabs`.
   */
  onClose: (id: string) => void
  /** At the end of the strip. */
  children?: ReactNode
}

/**
 * Carries a tab's id on its button, so that the button can be found again for the focus and for
 * key presses.
 */
const tabAttribute = 'data-panel-tab'

/** Tabs inside a column beside the list. */
export function PanelTabStrip({
  tabs,
  activeId,
  panelId,
  onActivate,
  onClose,
  children,
  ...props
}: PanelTabStripProps) {
  // Kept as state and not as a ref, so that the effects and the scroll edges run again once the
  // element is there.
  const [strip, setStrip] = useState<HTMLElement | null>(null)
  const edges = useScrollEdges(strip, 'x', strip?.lastElementChild)
  useEffect(() => {
    const tab = strip?.querySelector('[aria-selected="true"]')
    if (strip && tab) revealInStrip(strip, tab)
  }, [strip, activeId])

  // Stays the same array while `tabs` does, which spares the focus hook from checking at every
  // render.
  const ids = useMemo(() => tabs.map(({ id }) => id), [tabs])
  const focusNeighbour = useFocusNeighbourAfterRemoval(ids, (neighbour) =>
    strip?.querySelector<HTMLElement>(`[${tabAttribute}="${CSS.escape(neighbour ?? '')}"]`)?.focus(),
  )
  function closeTab(id: string) {
    // Has to come before `onClose`: the neighbour is looked up in the list that still holds the
    // tab.
    focusNeighbour.mark(id)
    onClose(id)
  }
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // Keys pressed on anything but a tab find no place, and `tabs[-1]` is undefined, so they are
    // left alone below.
    const place = ids.findIndex(
      (id) => event.target instanceof Element && event.target.getAttribute(tabAttribute) === id,
    )
    const tab = tabs[place]
    if (!tab || event.altKey || event.ctrlKey || event.metaKey) return
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    // The ends are joined. Of three tabs, ArrowLeft on the first gives `at(-1)`, the last one, and
    // ArrowRight on the last gives 3 % 3 = 0. A key without a meaning here yields the tab's own
    // place.
    const next = ids.at(step ? (place + step) % ids.length : ({ Home: 0, End: -1 }[event.key] ?? place))!
    if (next !== tab.id) {
      onActivate(next)
      strip?.querySelector<HTMLElement>(`[${tabAttribute}="${CSS.escape(next)}"]`)?.focus()
    } else if (event.key === 'Delete' && tab.closable) closeTab(tab.id)
    else return
    // Reached only when the key did something; other keys keep their usual effect.
    event.preventDefault()
  }
  return (
    <div className={styles.bar}>
      {/* oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its tabs take the focus */}
      <div
        {...props}
        ref={setStrip}
        role="tablist"
        data-overflow-start={edges.start || undefined}
        data-overflow-end={edges.end || undefined}
        className={mergeClassNames(styles.strip, fades.fade)}
        onKeyDown={onKeyDown}
      >
        {tabs.map(({ id, title, mark, closable }) => {
          // The chosen tab alone can be reached with the Tab key, and the arrow keys lead to the
          // others. A click on it goes on to a text field in its panel instead of choosing it
          // again.
          const isSelected = id === activeId
          return (
            <span key={id} role="presentation" data-selected={isSelected || undefined} className={styles.tab}>
              <TruncationTooltip content={title}>
                <button
                  type="button"
                  role="tab"
                  {...{ [tabAttribute]: id }}
                  aria-selected={isSelected}
                  aria-controls={isSelected ? panelId : undefined}
                  tabIndex={isSelected ? 0 : -1}
                  className={styles.name}
                  onClick={() => (isSelected ? focusTextFieldIn(document.getElementById(panelId)) : onActivate(id))}
                >
                  {mark}
                  <span className={styles.text}>{title}</span>
                </button>
              </TruncationTooltip>
              {closable && (
                <span className={styles.close}>
                  <TabCloseButton onClose={() => closeTab(id)} />
                </span>
              )}
            </span>
          )
        })}
      </div>
      {children}
    </div>
  )
}
