/*
 * Draws a searchable list of branches from items that the caller has already built and put in
 * order. The search text lives here and narrows the items on each render; the caller is told of it
 * through `onQueryChange` but doesn't control it. From the narrowed items come the rows that are
 * drawn, the number of those held back and the message for an empty list. Choosing a row runs that
 * item's own `onSelect`, then the list's `onAfterSelect`.
 */
import { GitBranch } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import {
  CommandInput,
  CommandItem,
  CommandItems,
  CommandList,
  matchesSearch,
} from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { RefItem, RefListItem } from './ref-rows.ts'
import styles from './pickers.module.css'

/** The most branches that are listed. A repository may have thousands, and the search finds the others. */
const mostShown = 200

/**
 * `loading`, `error` and `emptyLabel` share one place, which appears only while no branch fits the
 * search. Loading goes before the error, and the error before the empty label. With rows on
 * screen, none of the three is drawn.
 */
export interface RefListProps {
  items: readonly RefListItem[]
  /** The key of the current choice. */
  selected?: string | null | undefined
  searchLabel: string
  emptyLabel: string
  ariaLabel: string
  loading?: boolean
  /** Why the branches couldn't be read. */
  error?: string | undefined
  /** Stands beside the search field. */
  searchAccessory?: ReactNode
  header?: ReactNode
  footer?: ReactNode
  onQueryChange?: (query: string) => void
  onAfterSelect?: () => void
  autoFocus?: boolean
}

/**
 * Headings have no `ref`, so its presence tells the two kinds apart. A heading type that gained a
 * `ref` would be drawn as a branch.
 */
const isItem = (item: RefListItem): item is RefItem => 'ref' in item

/** Branches to choose from, found by typing. */
export function RefList(props: RefListProps) {
  const { items, selected, searchAccessory, header, footer, onQueryChange, onAfterSelect, autoFocus = false } = props
  const t = useTranslation()
  const [search, setSearch] = useState('')
  // Headings pass every search, since it isn't known here whether a branch below them fits. When
  // drawing, a heading is left out unless a branch directly follows it.
  const fitting = items.filter((item) => !isItem(item) || matchesSearch(item.searchText, search))
  // Counts branches only, because the headings that stay in `fitting` would otherwise keep the
  // message for an empty list from showing.
  const count = fitting.filter(isItem).length
  // The current choice is kept even beyond the limit, as long as it fits the search. With 250
  // fitting branches and the chosen one at index 230, 201 are shown and 49 are reported as hidden.
  const shown = fitting.filter((item, index) => index < mostShown || item.key === selected)
  const hidden = fitting.length - shown.length
  return (
    <CommandList filtersItself className={styles.picker}>
      {header}
      <CommandInput
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- a picker that was just opened is typed into
        autoFocus={autoFocus}
        aria-label={props.searchLabel}
        placeholder={props.searchLabel}
        value={search}
        trailing={searchAccessory}
        onValueChange={(value) => {
          setSearch(value)
          onQueryChange?.(value)
        }}
      />
      <CommandItems aria-label={props.ariaLabel} className={styles.items}>
        {shown.map((item, index) =>
          isItem(item) ? (
            <CommandItem
              key={item.key}
              disabled={item.disabled}
              aria-current={item.key === selected || undefined}
              onSelect={() => {
                // The choice is passed on before `onAfterSelect`, which a caller may use to close
                // the picker.
                item.onSelect()
                onAfterSelect?.()
              }}
            >
              <GitBranch aria-hidden className={iconClass()} />
              <TruncationTooltip content={item.ref}>
                <span className={styles.ref}>{item.ref}</span>
              </TruncationTooltip>
              {item.marks.map((mark) => (
                <Badge key={mark} size="compact">
                  {mark}
                </Badge>
              ))}
            </CommandItem>
          ) : (
            shown[index + 1] &&
            isItem(shown[index + 1]!) && (
              <p key={item.key} className={styles.heading}>
                {item.heading}
              </p>
            )
          ),
        )}
        {hidden > 0 && <p className={styles.heading}>{t('sync.update.basePicker.more', { count: hidden })}</p>}
        {count === 0 && (
          <p role="status" className={styles.empty}>
            {props.loading ? t('common.loading') : (props.error ?? props.emptyLabel)}
          </p>
        )}
      </CommandItems>
      {footer}
    </CommandList>
  )
}
