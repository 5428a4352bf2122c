/*
 * Lays out the filters of an explorer in a row, or behind a button on a compact layout, and adds
 * the linked filter after those it is given. `FilterBar` holds only whether the row is open; the
 * filters come as children, and what they are set to belongs to the parent. `LinkedFilterChip`
 * reads and writes its value through the panel context, so it needs no props.
 */
import { Link2, SlidersHorizontal } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import {
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { linkedFilters, type LinkedFilter } from '../criteria/active-filters.ts'
import styles from './explorer.module.css'
import { FilterChip } from './filter-menu.tsx'
import { useExplorerPanel } from './panel-context.ts'

/**
 * `satisfies` makes a missing label for a filter a type error, while `as const` keeps each
 * translation key as a literal type. The results list uses these labels too, to name the filter
 * that hides its items.
 */
export const linkedLabels = {
  all: 'taskDetail.addDialog.provider.linkedFilterAll',
  'no-current': 'taskDetail.addDialog.provider.linkedFilterNoCurrent',
  none: 'taskDetail.addDialog.provider.linkedFilterNone',
  archived: 'taskDetail.addDialog.provider.linkedFilterArchived',
  current: 'taskDetail.addDialog.provider.linkedFilterCurrent',
} as const satisfies Record<LinkedFilter, string>

/** On a phone, the filters are out of the way until they are asked for, and their number says whether any is set. */
export function FilterBar({ activeCount, children }: { activeCount: number; children: ReactNode }) {
  const t = useTranslation()
  const isPhone = useCompactLayout()
  const [isOpen, setOpen] = useState(false)
  // On a wide layout the filters are shown whatever `isOpen` says. Closing them on a phone
  // unmounts the children, so a filter must not keep its choice in its own state.
  const isShown = !isPhone || isOpen
  // The badge is left out at 0, so a bare button means that no filter is set.
  return (
    <div className={styles.filters}>
      {isPhone && (
        <Button size="sm" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <SlidersHorizontal aria-hidden />
          {t('taskDetail.addDialog.phone.provider.filters')}
          {activeCount > 0 && <span className={styles.badge}>{activeCount}</span>}
        </Button>
      )}
      {isShown && children}
      {isShown && <LinkedFilterChip />}
    </div>
  )
}

function LinkedFilterChip() {
  const t = useTranslation()
  const { linked, setLinked } = useExplorerPanel()
  const label = t('taskDetail.addDialog.phone.provider.filterLinked')
  return (
    <FilterChip label={label} value={t(linkedLabels[linked])} icon={<Link2 aria-hidden size={12} />}>
      <DropdownMenuContent className={styles.menu}>
        <DropdownMenuLabel aria-hidden>{label}</DropdownMenuLabel>
        <DropdownMenuRadioGroup aria-label={label} value={linked}>
          {linkedFilters.map((each) => (
            <DropdownMenuRadioItem key={each} value={each} onSelect={() => setLinked(each)}>
              {t(linkedLabels[each])}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </FilterChip>
  )
}
