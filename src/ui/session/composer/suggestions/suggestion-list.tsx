import { useEffect, useRef } from 'react'
import { AnchoredLayerContent } from '#ui/components/primitives/layers/anchored-layer.tsx'
import styles from './suggestions.module.css'
import { suggestionId, type OpenSuggestions } from './use-suggestions.ts'

/** Floats above the `PopperAnchor` of the composer; the focus and the keys stay in the text. */
export function SuggestionList({ suggestions, label }: { suggestions: OpenSuggestions; label: string }) {
  const { items, active, accept } = suggestions
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    list.current?.children[active]?.scrollIntoView({ block: 'nearest' })
  }, [active])
  return (
    <AnchoredLayerContent side="top" className={styles.list}>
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
              event.preventDefault()
              accept(item)
            }}
          >
            <span className={styles.label}>{item.label}</span>
            {item.detail && <span className={styles.detail}>{item.detail}</span>}
          </div>
        ))}
      </div>
    </AnchoredLayerContent>
  )
}
