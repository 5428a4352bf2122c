/*
 * Draws the open suggestions as a listbox in a portal, placed beside the anchor. It keeps no
 * choice of its own: the active place and the way to accept an item come from `useSuggestions`,
 * which also handles the keys. A press of the mouse goes through the same `accept` as Enter.
 */
import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { floatingSurface } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useLayerContainer } from '#ui/components/primitives/layers/layer-contexts.ts'
import { useSlashPopupPlacement } from '#ui/work/composer/slash-popup-placement.ts'
import styles from './suggestions.module.css'
import { suggestionId, type OpenSuggestions } from './use-suggestions.ts'

const maxHeight = 256

interface SuggestionListProps {
  suggestions: OpenSuggestions
  label: string
  /** The composer beside which the list stands. */
  anchor: HTMLElement | null
}

/** The list of suggestions beside a composer. The focus stays in the text. */
export function SuggestionList({ suggestions, label, anchor }: SuggestionListProps) {
  const container = useLayerContainer()
  const placement = useSlashPopupPlacement(anchor, maxHeight)
  const { items, active, accept } = suggestions
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The options are the only children, in the order of `items`, so `active` finds the right one.
    // With `nearest`, the list scrolls no further than needed, and not at all when the option is
    // in view.
    list.current?.children[active]?.scrollIntoView({ block: 'nearest' })
  }, [active])
  return createPortal(
    <div className={mergeClassNames(floatingSurface, styles.list)} style={placement}>
      <div ref={list} role="listbox" aria-label={label}>
        {items.map((item, place) => (
          <div
            key={item.token}
            id={suggestionId(suggestions, place)}
            role="option"
            tabIndex={-1}
            aria-selected={place === active}
            className={styles.item}
            onMouseDown={(event) => {
              // Without this, pressing the mouse would take the focus from the text.
              event.preventDefault()
              accept(item)
            }}
          >
            <span className={styles.label}>{item.label}</span>
            {item.detail && <span className={styles.detail}>{item.detail}</span>}
          </div>
        ))}
      </div>
    </div>,
    container,
  )
}
