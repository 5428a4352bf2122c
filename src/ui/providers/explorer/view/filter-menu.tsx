/*
 * Provides the chip that opens a filter's menu and two kinds of menu to go with it. `FilterMenu`
 * builds its rows from the options of its caller, works out the text of the chip from the checked
 * ones and reports a choice as new criteria. `SearchableMenu` is only the content of a menu, for
 * long lists narrowed by typing, and leaves each choice to the option's own callback. Both show
 * the counts through `OptionCount`.
 */
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { ChipButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText, PickerMenuContent } from '#ui/components/menus/picker.tsx'
import { CheckboxBox } from '#ui/components/surfaces/check-mark.tsx'
import {
  CommandInput,
  CommandItem,
  CommandItems,
  CommandList,
  matchesSearch,
} from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { capNote, capOptions, type ExplorerFilterOption } from '../criteria/filter-options.ts'
import styles from './explorer.module.css'

interface FilterChipProps {
  /** What is filtered by. */
  label: string
  value: string
  icon?: ReactNode
  /**
   * Called with true on opening and with false on closing.
   */
  onOpenChange?: (open: boolean) => void
  /** The menu. */
  children: ReactNode
}

/**
 * The chip shows only the value, so its accessible name puts the label before it. The children are
 * rendered inside `DropdownMenu` and have to be its content.
 */
export const FilterChip = ({ label, value, icon, onOpenChange, children }: FilterChipProps) => (
  <SegmentedChip>
    <DropdownMenu onOpenChange={onOpenChange}>
      <DropdownMenuTrigger asChild>
        <ChipButton chevron aria-label={`${label}: ${value}`}>
          {icon}
          {value}
        </ChipButton>
      </DropdownMenuTrigger>
      {children}
    </DropdownMenu>
  </SegmentedChip>
)

/**
 * Nothing is shown for an unknown count unless counting goes on, which shows "…". Only undefined
 * is unknown: a count of 0 is written out.
 */
function OptionCount({ count, isCounting }: { count: number | undefined; isCounting: boolean }) {
  const t = useTranslation()
  if (count === undefined && !isCounting) return null
  return (
    <span className={styles.optionCount}>
      {count === undefined ? '…' : t('launcher.explorer.optionCount', { count: count.toLocaleString(t.locale) })}
    </span>
  )
}

/**
 * `value` and `children` are left out because `FilterMenu` makes both from the options.
 */
interface FilterMenuProps<Criteria> extends Omit<FilterChipProps, 'children' | 'value'> {
  /**
   * Called on every render with whether the last choice was a custom one, so the caller can keep
   * the custom row checked even when the values match a named row.
   */
  options: (customChosen: boolean) => readonly ExplorerFilterOption<Criteria>[]
  onApply: (criteria: Criteria) => void
  isCounting?: boolean
}

/** One filter of the search, with all that it can be set to. */
export function FilterMenu<Criteria>(props: FilterMenuProps<Criteria>) {
  const { options, onApply, isCounting = false, onOpenChange, ...chip } = props
  // Lasts only while the menu is open; closing it sets this back to false.
  const [customChosen, setCustomChosen] = useState(false)
  const rows = options(customChosen)
  const checked = rows.find((row) => row.checked)
  // If the checked row has children, the checked ones among them name the chip: A and B give "A,
  // B". With none checked the row's own label is used, and with no checked row at all the chip
  // falls back to the name of the filter.
  const named = checked?.children?.filter((row) => row.checked) ?? []
  const current = named.length > 0 ? named.map(({ label }) => label).join(', ') : checked?.label
  const content = useRef<HTMLDivElement>(null)
  const [wantsFocus, setWantsFocus] = useState(false)
  // The nested checkboxes exist only after the render in which their row becomes checked, so the
  // focus waits for an effect. It goes to the first checkbox in the menu.
  useEffect(() => {
    if (wantsFocus) content.current?.querySelector<HTMLElement>('[role=menuitemcheckbox]')?.focus()
  }, [wantsFocus])

  function choose(event: Event, row: ExplorerFilterOption<Criteria>): void {
    // Preventing the default of the select event keeps the menu open for rows that don't close it,
    // so that several can be chosen in turn.
    if (!row.closes) event.preventDefault()
    setCustomChosen(row.holdsCustom)
    setWantsFocus(row.focusesChildren === true)
    // The time is taken at the press, not at the render, so criteria that depend on it don't start
    // from when the menu was drawn.
    onApply(row.apply(Date.now()))
  }
  // Calls itself for nested options, which are drawn only under a checked radio row. The wrapper
  // has the role "none" so that it doesn't come between the radio group and its items for
  // assistive technology.
  const renderRow = (row: ExplorerFilterOption<Criteria>): ReactNode => {
    const text = (
      <>
        <PickerItemText name={row.label} description={row.description} />
        <OptionCount count={row.count} isCounting={isCounting && row.count === undefined && !row.children} />
      </>
    )
    const shared = { textValue: row.label, onSelect: (event: Event) => choose(event, row) }
    return row.kind === 'checkbox' ? (
      <DropdownMenuCheckboxItem key={row.key} {...shared} checked={row.checked}>
        {text}
      </DropdownMenuCheckboxItem>
    ) : (
      <div key={row.key} role="none">
        <DropdownMenuRadioItem {...shared} value={row.key}>
          {text}
        </DropdownMenuRadioItem>
        {row.checked && row.children && (
          <div role="group" aria-label={row.label} className={styles.nestedOptions}>
            {row.children.map(renderRow)}
          </div>
        )}
      </div>
    )
  }
  return (
    <FilterChip
      {...chip}
      value={current ?? chip.label}
      onOpenChange={(open) => {
        // Whatever was chosen one by one may add up to a name.
        if (!open) setCustomChosen(false)
        // Without this the flag could stay true after closing, and choosing the same row next time
        // would be no change for the effect, so the focus wouldn't move.
        setWantsFocus(false)
        onOpenChange?.(open)
      }}
    >
      <DropdownMenuContent ref={content} className={styles.menu}>
        <DropdownMenuLabel aria-hidden>{chip.label}</DropdownMenuLabel>
        <DropdownMenuRadioGroup aria-label={chip.label} value={checked?.key ?? ''}>
          {rows.map(renderRow)}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </FilterChip>
  )
}

/**
 * Each option brings its own `onSelect`, so the menu needs to know nothing of the criteria behind
 * it.
 */
export interface SearchableOption {
  key: string
  label: string
  checked: boolean
  count?: number | undefined
  capped?: boolean
  onSelect: () => void
}

/** Longer lists are found through by typing. */
const mostListed = 100

interface SearchableMenuProps {
  label: string
  placeholder: string
  options: readonly SearchableOption[]
  isCounting?: boolean
  /** False while there may be others, which `children` tells. */
  isComplete?: boolean
  /** In place of the options, or below them. */
  children?: ReactNode
}

/** The menu of a filter with many values, several of which can be chosen. */
export function SearchableMenu(props: SearchableMenuProps) {
  const { label, placeholder, options, isCounting = false, isComplete = true, children } = props
  const t = useTranslation()
  const [search, setSearch] = useState('')
  // The search goes over all options before the list is cut. Cut first, an option past the
  // hundredth could never be found by typing.
  const found = options.filter((option) => matchesSearch(option.label, search))
  const { options: shown, cut } = capOptions(found, mostListed)
  // `filtersItself` goes with the filtering done above. "No matches" is shown only when the list
  // is complete and had options to begin with; an empty or incomplete list is left to `children`
  // to explain.
  return (
    <PickerMenuContent side="bottom" className={styles.menu}>
      <CommandList filtersItself>
        <CommandInput aria-label={placeholder} placeholder={placeholder} value={search} onValueChange={setSearch} />
        <CommandItems aria-label={label} aria-multiselectable>
          {shown.map(({ key, label: name, checked, count, onSelect }) => (
            <CommandItem key={key} value={name} aria-checked={checked} onSelect={onSelect}>
              <CheckboxBox checked={checked} size="sm" />
              <PickerItemText name={name} />
              <OptionCount count={count} isCounting={isCounting && count === undefined} />
            </CommandItem>
          ))}
        </CommandItems>
        {cut && <p className={styles.note}>{capNote(t, cut)}</p>}
        {isComplete && options.length > 0 && found.length === 0 && (
          <p className={styles.note}>{t('taskDetail.addDialog.provider.noMatches')}</p>
        )}
        {children}
      </CommandList>
    </PickerMenuContent>
  )
}
