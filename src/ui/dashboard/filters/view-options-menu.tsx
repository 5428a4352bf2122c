/*
 * Builds the menu that sets how a tab shows its tasks: the layout, and for layouts with a list
 * also grouping, sorting and filters. The values and their handlers come in through the props, and
 * a choice goes back through its onChange, so the menu itself stores none of them. The same props
 * yield a one-line summary, which the button carries as its tooltip and spoken name. Whatever
 * belongs to the list hangs on one optional object, and without it only the layouts are left.
 */
import { ArrowDownWideNarrow, Rows3, SlidersHorizontal } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSegmentedRadioGroup,
  DropdownMenuSegmentedRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { DashboardLayout } from '../page/dashboard-search.ts'
import { layoutIcons } from '../tabs/view-icons.ts'
import { FilterMenu, type FilterMenuProps } from './filter-menu.tsx'
import styles from './filters.module.css'
import { OptionsSubmenu } from './options-submenu.tsx'
import { groupBySummary, layoutSummaryText, type ViewOption } from './view-summaries.ts'

/**
 * A controlled choice: the value is expected among the options, and onChange receives the value of
 * the option picked.
 */
export interface ViewChoice {
  value: string
  options: readonly ViewOption[]
  onChange: (value: string) => void
}

export interface ViewOptionsProps {
  layout: DashboardLayout
  layouts: readonly DashboardLayout[]
  onLayoutChange: (layout: DashboardLayout) => void
  /** Missing where the layout has its own options. */
  list?: {
    groupBy: ViewChoice
    /** The person's own groups around them; missing while there are none. */
    yourGroups: { on: boolean; colors: readonly (string | null)[]; onChange: (on: boolean) => void } | undefined
    sort: ViewChoice
    /** Read when the menu opens: options are counted. */
    filters: () => FilterMenuProps
    /**
     * Given apart from the filters themselves, so the badge on the closed button doesn't need the
     * options counted.
     */
    filterCount: number
  }
}

/**
 * Undefined when the value is not among the options.
 */
const labelOf = ({ options, value }: ViewChoice) => options.find((option) => option.value === value)?.label

export function useViewSummary({ layout, list }: ViewOptionsProps) {
  const t = useTranslation()
  // Without a list the axis is empty, and grouping and group below stay undefined, so the summary
  // is built from the layout alone.
  const axis = list?.groupBy.value ?? ''
  const grouping =
    list && groupBySummary(list.groupBy.options, axis, list.yourGroups && { on: list.yourGroups.on, axis }, t)
  // Several levels of grouping become one text, with the outer and inner parts set apart by the
  // arrow.
  const group = grouping?.parts.join(' › ')
  return {
    group,
    text: layoutSummaryText(t, t(`dashboard.layout.${layout}`), { group, sort: list && labelOf(list.sort) }),
  }
}

/** How a tab shows its tasks, and which. */
export function ViewOptionsMenu(props: ViewOptionsProps) {
  const { layout, layouts, onLayoutChange, list } = props
  const t = useTranslation()
  const { group, text } = useViewSummary(props)
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <ViewOptionsButton summary={text} filterCount={list?.filterCount ?? 0} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className={styles.viewMenu}>
        {layouts.length > 1 && (
          <DropdownMenuSegmentedRadioGroup
            aria-label={t('dashboard.layout.label')}
            value={layout}
            onValueChange={(value) => {
              // The radio group hands back a plain string. Looking it up gives a proper layout,
              // and an unknown value changes nothing.
              const next = layouts.find((each) => each === value)
              if (next) onLayoutChange(next)
            }}
          >
            {layouts.map((value) => {
              const Icon = layoutIcons[value]
              // Cancelling the select event keeps the menu open, so that a layout can be tried and
              // the other options set in one go.
              return (
                <DropdownMenuSegmentedRadioItem key={value} value={value} onSelect={(event) => event.preventDefault()}>
                  <Icon aria-hidden className={iconClass('sm')} />
                  {t(`dashboard.layout.${value}`)}
                </DropdownMenuSegmentedRadioItem>
              )
            })}
          </DropdownMenuSegmentedRadioGroup>
        )}
        {list && (
          <>
            <RadioSubmenu
              icon={Rows3}
              label={t('dashboard.toolbar.groupBy')}
              displayValue={group}
              {...list.groupBy}
              radioLabel={t('dashboard.toolbar.groupBy')}
            >
              {list.yourGroups && (
                <>
                  <DropdownMenuCheckboxItem
                    checked={list.yourGroups.on}
                    onCheckedChange={list.yourGroups.onChange}
                    onSelect={(event) => event.preventDefault()}
                  >
                    {t('dashboard.groupBy.groups')}
                    <TaskGroupsGlyph colors={list.yourGroups.colors} on={list.yourGroups.on} />
                  </DropdownMenuCheckboxItem>
                  <DropdownMenuSeparator />
                </>
              )}
            </RadioSubmenu>
            <RadioSubmenu
              icon={ArrowDownWideNarrow}
              label={t('dashboard.toolbar.sort')}
              {...list.sort}
              radioLabel={t('dashboard.toolbar.sort')}
            />
            <DropdownMenuSeparator />
            <Filters read={list.filters} />
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * A component of its own, so that the read happens when the menu's content is drawn. Called
 * directly in the menu above, it would count the options on every render, also while the menu is
 * closed.
 */
const Filters = ({ read }: { read: () => FilterMenuProps }) => <FilterMenu {...read()} />

/**
 * Children are ruled out because the button draws its own icon, text and badge.
 */
interface ViewOptionsButtonProps extends Omit<ButtonProps, 'children'> {
  summary: string
  filterCount: number
}

/**
 * The menu's trigger passes its handlers and attributes in through the remaining props, so they
 * have to reach the button. They are spread before the label, title and class, which a caller
 * therefore can't replace, but after variant and size, which it can. The badge is hidden from
 * screen readers and is left out at zero.
 */
export function ViewOptionsButton({ summary, filterCount, ...props }: ViewOptionsButtonProps) {
  const t = useTranslation()
  return (
    <Button
      variant="ghost"
      size="xs"
      {...props}
      aria-label={`${t('dashboard.viewOptions.label')}: ${summary}`}
      title={summary}
      className={styles.viewButton}
    >
      <SlidersHorizontal aria-hidden className={iconClass()} />
      {t('dashboard.viewOptions.short')}
      {filterCount > 0 && (
        <Badge variant="brand" size="compact" aria-hidden>
          {filterCount}
        </Badge>
      )}
    </Button>
  )
}

interface TaskGroupsGlyphProps {
  /** The colours of the groups, in their order. */
  colors: readonly (string | null)[]
  /**
   * When off, the squares take the colour of the text instead of the groups' own.
   */
  on: boolean
}

/**
 * The glyph has room for four; further groups aren't drawn.
 */
const glyphCells = [0, 1, 2, 3]

/** The person's own groups as four small squares. */
const TaskGroupsGlyph = ({ colors, on }: TaskGroupsGlyphProps) => (
  <svg aria-hidden viewBox="0 0 12 12" width={12} height={12} className={styles.groupsGlyph}>
    {glyphCells.map((cell) => {
      // Undefined past the last group and null for a group without a colour; a filled square then
      // falls back to the text colour.
      const color = colors[cell]
      // With two groups the first two squares are filled and the others are faint outlines. With
      // none, all four are outlines at full strength, so the glyph doesn't look disabled.
      const isFilled = cell < colors.length
      // Two columns and two rows, 6.5 apart: cell 3 starts at 7 and ends at 11.5 both ways, which
      // leaves the same margin of 0.5 as cell 0 has.
      return (
        <rect
          key={cell}
          x={(cell % 2) * 6.5 + 0.5}
          y={Math.floor(cell / 2) * 6.5 + 0.5}
          width={4.5}
          height={4.5}
          rx={1}
          fill={isFilled ? (on && color ? `oklch(var(--group-${color}))` : 'currentColor') : 'none'}
          stroke={isFilled ? 'none' : 'currentColor'}
          opacity={isFilled || colors.length === 0 ? 1 : 0.4}
        />
      )
    })}
  </svg>
)

/**
 * A submenu with one choice, whose current value shows beside its label.
 */
interface RadioSubmenuProps extends ViewChoice {
  icon: IconComponent
  label: string
  radioLabel: string
  /** In place of the chosen option's label. */
  displayValue?: string | undefined
  /** Above the options. */
  children?: ReactNode
}

function RadioSubmenu({ icon, label, radioLabel, displayValue, children, ...choice }: RadioSubmenuProps) {
  // The choice is kept together as one object, so that its label can be looked up when no text is
  // given to show instead.
  const { value, options, onChange } = choice
  // Picking the option that is already chosen isn't reported, so onChange means a real change.
  return (
    <OptionsSubmenu icon={icon} label={label} value={displayValue ?? labelOf(choice)}>
      {children}
      <DropdownMenuRadioGroup
        aria-label={radioLabel}
        value={value}
        onValueChange={(next) => next !== value && onChange(next)}
      >
        {options.map((option) => (
          <DropdownMenuRadioItem key={option.value} value={option.value}>
            {option.label}
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
    </OptionsSubmenu>
  )
}
