/*
 * Lets a menu be searched by typing, with a search field that can also head a sub-menu. The query
 * is held by the caller: each change goes out through a callback and comes back as a prop, and
 * filtering the children is left to the caller. A letter typed on an item is added to the query
 * and moves the focus to the field, which takes the following ones itself.
 */
import { useRef, type ReactNode, type Ref } from 'react'
import { Input } from '../inputs/text-inputs.tsx'
import type { MenuParts } from './menu-kinds.ts'
import styles from './menu-labels.module.css'

interface MenuSearchFieldProps {
  value: string
  onChange: (text: string) => void
  placeholder: string
  inputRef?: Ref<HTMLInputElement>
}

/**
 * Keys that go on from the field to the menu. Home, End and the sideways arrows are not among
 * them, so they move the caret in the text.
 */
const menuKeys = new Set(['ArrowDown', 'ArrowUp', 'Escape', 'Tab'])

/** Heads the items of a menu. */
export const MenuSearchField = ({ value, onChange, placeholder, inputRef }: MenuSearchFieldProps) => (
  <div className={styles.search}>
    <Input
      ref={inputRef}
      type="search"
      size="xs"
      value={value}
      placeholder={placeholder}
      aria-label={placeholder}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={(event) => {
        // The menu would take letters for a search among its items.
        if (!menuKeys.has(event.key)) event.stopPropagation()
      }}
    />
  </div>
)

interface SearchableSubContentProps {
  parts: Pick<MenuParts, 'SubContent'>
  query: string
  onQuery: (text: string) => void
  placeholder: string
  children: ReactNode
}

/** A sub-menu of many items: whoever types anywhere in it looks for one. */
export function SearchableSubContent({ parts, query, onQuery, placeholder, children }: SearchableSubContentProps) {
  const field = useRef<HTMLInputElement>(null)
  return (
    <parts.SubContent
      className={styles.searchable}
      onKeyDown={(event) => {
        const { altKey, ctrlKey, metaKey, key, target } = event
        // Named keys such as `Enter` are longer than one character and stay with the menu, as does
        // a space. Shift isn't tested, since `A` is text too.
        const isTyped = key.length === 1 && key !== ' ' && !altKey && !ctrlKey && !metaKey
        if (!isTyped || target instanceof HTMLInputElement) return
        // Otherwise the browser would also put the letter into the field that is focused below:
        // `ma` and `p` would give `mapp`.
        event.preventDefault()
        event.stopPropagation()
        onQuery(query + key)
        field.current?.focus()
      }}
    >
      <MenuSearchField value={query} onChange={onQuery} placeholder={placeholder} inputRef={field} />
      {children}
    </parts.SubContent>
  )
}
