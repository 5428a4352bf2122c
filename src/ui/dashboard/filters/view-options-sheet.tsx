/*
 * Puts the dashboard's view options behind a button that opens a phone sheet with the layout, the
 * grouping, the sorting and the filters. Nothing is buffered: a choice goes straight to a callback
 * from the props, so closing the sheet neither confirms nor discards anything. The state kept here
 * is whether the sheet is open. Filters are a list of string tokens, in which a leading ! marks an
 * exclusion; chips, checkboxes and exclude buttons read that same list and hand a new one back.
 * Grouping, sorting and filters appear only if the props carry a list.
 */
import { Ban, X } from 'lucide-react'
import { useId, useState, type ReactNode } from 'react'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { RadioList, RadioListOption } from '#ui/components/inputs/radio-groups.tsx'
import { SegmentedControl, type Segment } from '#ui/components/inputs/segmented-control.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { CollapsibleGroup } from '#ui/components/surfaces/groups.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PhoneSheet } from '#ui/components/sheet/phone-sheet.tsx'
import { MenuCountCell } from '#ui/components/menus/menu-labels.tsx'
import { fullGroupLabel, optionLabel, optionToken, type FilterGroup } from './facet-groups.ts'
import { listFacetSelection, summarizeFacetSelection, toggleFilter, withSelectedOptions } from './facet-selection.ts'
import { AnyOfLines, ExcludedValueLabel, type FilterMenuProps } from './filter-menu.tsx'
import { layoutIcons } from '../tabs/view-icons.ts'
import styles from './filters.module.css'
import { useViewSummary, ViewOptionsButton, type ViewChoice, type ViewOptionsProps } from './view-options-menu.tsx'

/** The view options for fingers: one sheet, in which everything opens in its place. */
export function ViewOptionsSheet(props: ViewOptionsProps) {
  const { layout, layouts, onLayoutChange, list } = props
  const t = useTranslation()
  // Also decides whether list.filters() is called at all: while the sheet is closed, the filters
  // are neither worked out nor rendered.
  const [isOpen, setOpen] = useState(false)
  // The text goes on the button. The group goes on the heading of the grouping, where the label of
  // the chosen option alone would leave out the checkbox for the person's own groups.
  const { group, text } = useViewSummary(props)
  return (
    <>
      <ViewOptionsButton
        summary={text}
        filterCount={list?.filterCount ?? 0}
        aria-haspopup="dialog"
        onClick={() => setOpen(true)}
      />
      <PhoneSheet open={isOpen} onOpenChange={setOpen} title={t('dashboard.viewOptions.label')}>
        <div className={styles.sheet}>
          {layouts.length > 1 && (
            <SegmentedField
              label={t('dashboard.layout.label')}
              value={layout}
              options={layouts.map((value) => {
                // The layout's value picks the icon and ends the message key, so a new layout
                // needs an entry in both places.
                const Icon = layoutIcons[value]
                return {
                  value,
                  label: t(`dashboard.layout.${value}`),
                  icon: <Icon aria-hidden className={iconClass('sm')} />,
                }
              })}
              onChange={onLayoutChange}
            />
          )}
          {list && (
            <>
              <ChoiceGroup label={t('dashboard.toolbar.groupBy')} choice={list.groupBy} summary={group}>
                {list.yourGroups && (
                  <LabelledCheckbox
                    className={styles.check}
                    checked={list.yourGroups.on}
                    onCheckedChange={list.yourGroups.onChange}
                    label={t('dashboard.groupBy.groups')}
                  />
                )}
              </ChoiceGroup>
              <ChoiceGroup label={t('dashboard.toolbar.sort')} choice={list.sort} />
              {isOpen && <SheetFilters {...list.filters()} />}
            </>
          )}
        </div>
      </PhoneSheet>
    </>
  )
}

/**
 * Value ties the options, the chosen one and the callback together, so that onChange hands back
 * one of the layouts and not just some string.
 */
interface SegmentedFieldProps<Value extends string> {
  label: string
  value: Value
  options: readonly Segment<Value>[]
  onChange: (value: Value) => void
}

/**
 * The visible label is hidden from screen readers because the control carries the same text as its
 * own name; otherwise it would be read twice.
 */
function SegmentedField<Value extends string>({ label, ...control }: SegmentedFieldProps<Value>) {
  return (
    <div className={styles.segmentedField}>
      <span aria-hidden className={styles.fieldLabel}>
        {label}
      </span>
      <SegmentedControl aria-label={label} className={styles.segments} {...control} />
    </div>
  )
}

interface ChoiceGroupProps {
  label: string
  choice: ViewChoice
  /**
   * Stands in for the label of the chosen option. If it is missing and the value is not among the
   * options either, the heading has no summary.
   */
  summary?: string | undefined
  /**
   * Stands above the radio options, inside the same collapsible part.
   */
  children?: ReactNode
}

function ChoiceGroup({ label, choice: { value, options, onChange }, summary, children }: ChoiceGroupProps) {
  // Radio inputs that share a name form one set in the browser, so the grouping and the sorting
  // each need a name of their own.
  const name = useId()
  return (
    <CollapsibleGroup label={label} summary={summary ?? options.find((option) => option.value === value)?.label}>
      {children}
      <RadioList aria-label={label} name={name} value={value} onValueChange={onChange}>
        {options.map((option) => (
          <RadioListOption key={option.value} value={option.value} title={option.label} />
        ))}
      </RadioList>
    </CollapsibleGroup>
  )
}

/**
 * Chips come first, then the collapsible groups, then the flags, which have no heading to open.
 * Removing a chip drops exactly its token: without !a, a selection of !a and b becomes b. The
 * button that clears the filters counts anyOf too, so it is there even when no single token is
 * selected.
 */
function SheetFilters({ groups, selected, onChange, anyOf, onClearAll, context }: FilterMenuProps) {
  const t = useTranslation()
  const excludedLabel = (value: string) => t('dashboard.filter.excludedValue', { value })
  // Emptiness is judged after withSelectedOptions has run, so what counts is the options it
  // returns and not those the group came with. A group left without options gets no heading.
  const shown = groups.map((group) => withSelectedOptions(group, selected)).filter(({ options }) => options.length > 0)
  // The key is needed for the flags, which are mapped straight through this function and stand
  // side by side.
  const optionsOf = (group: FilterGroup) => <SheetOptions key={group.key} {...{ group, selected, onChange }} />
  return (
    <section aria-label={t('dashboard.filter.title')}>
      <h3 className={styles.fieldLabel}>{t('dashboard.filter.title')}</h3>
      <div className={styles.chips}>
        {listFacetSelection(groups, selected, context).map(({ facet, value, excluded, token }) => (
          <RemovableChip
            key={token}
            label={t('dashboard.filter.remove', { name: facet ? `${facet}: ${value}` : value })}
            onClick={() => onChange(selected.filter((each) => each !== token))}
          >
            {excluded ? excludedLabel(value) : value}
          </RemovableChip>
        ))}
      </div>
      {shown
        .filter(({ isFlag }) => !isFlag)
        .map((group) => (
          <CollapsibleGroup
            key={group.key}
            label={fullGroupLabel(group)}
            summary={summarizeFacetSelection(group, selected, context, excludedLabel)?.label}
          >
            {optionsOf(group)}
          </CollapsibleGroup>
        ))}
      {shown.filter(({ isFlag }) => isFlag).map(optionsOf)}
      {anyOf.length > 0 && <AnyOfLines groups={groups} anyOf={anyOf} context={context} />}
      {selected.length + anyOf.length > 0 && (
        <Button size="sm" onClick={onClearAll}>
          {t('dashboard.empty.clearFilters')}
        </Button>
      )}
    </section>
  )
}

interface RemovableChipProps {
  /**
   * What a screen reader hears in place of the children: that pressing removes the filter, not
   * just the filter's value.
   */
  label: string
  onClick: () => void
  children: ReactNode
}

const RemovableChip = ({ label, onClick, children }: RemovableChipProps) => (
  <button type="button" aria-label={label} className={styles.chip} onClick={onClick}>
    {children}
    <X aria-hidden className={iconClass('sm')} />
  </button>
)

interface SheetOptionsProps extends Pick<FilterMenuProps, 'selected' | 'onChange'> {
  group: FilterGroup
}

/**
 * Gives one row per option, with no element around them, so that the rows fit into a collapsible
 * group as well as straight into the section.
 */
const SheetOptions = ({ group, selected, onChange }: SheetOptionsProps) =>
  group.options.map((option) => {
    const token = optionToken(group, option)
    const label = optionLabel(group, option)
    // Both states are read from the one list: for a token a, the entry a ticks the checkbox and !a
    // presses the exclude button. What turning on one means for the other is left to toggleFilter.
    const isExcluded = selected.includes(`!${token}`)
    return (
      <div key={token} className={styles.sheetOption}>
        <label className={styles.check}>
          <Checkbox
            checked={selected.includes(token)}
            onCheckedChange={() => onChange(toggleFilter(selected, token))}
          />
          <span className={styles.sheetLabel}>
            {isExcluded ? <ExcludedValueLabel label={label} /> : <span className={styles.optionLabel}>{label}</span>}
            {option.warning && <span className={styles.warning}>{option.warning}</span>}
          </span>
          <MenuCountCell count={option.count} warn={option.warning !== undefined} />
        </label>
        {group.excludable && (
          <ExcludeToggle
            label={label}
            isExcluded={isExcluded}
            onToggle={() => onChange(toggleFilter(selected, `!${token}`))}
          />
        )}
      </div>
    )
  })

interface ExcludeToggleProps {
  label: string
  isExcluded: boolean
  onToggle: () => void
}

/**
 * The label names the value, so that the buttons of different rows can be told apart by ear. It
 * stays the same in both states, since pressed already tells whether the value is excluded.
 */
function ExcludeToggle({ label, isExcluded, onToggle }: ExcludeToggleProps) {
  const t = useTranslation()
  return (
    <IconToggleButton label={t('dashboard.filter.exclude', { value: label })} pressed={isExcluded} onClick={onToggle}>
      <Ban aria-hidden />
    </IconToggleButton>
  )
}
