/*
 * Draws filter groups as the items of a dropdown menu and turns each choice into a new list of
 * filter tokens. No selection is stored here: `selected` comes from the caller, `toggleFilter`
 * derives the next list, and `onChange` hands it back, so a choice shows once the caller passes
 * the new list down. Flag groups become checkbox items of the menu itself, other groups become
 * submenus, and those with a section sit one level deeper. Alternatives are written out as text
 * and have no control of their own.
 */
import { Ban, TriangleAlert, X } from 'lucide-react'
import { useState, type KeyboardEvent } from 'react'
import type { TaskQueryContext } from '#common/task-query/context.ts'
import { groupKeyOf, type FilterGroup as AnyOfGroup, type FilterToken } from '#common/task-query/tokens.ts'
import type { Translator } from '#contract/messages/translator.ts'
import {
  DropdownMenuCheckboxItem,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { matchesSearch } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { GroupSwatch, MenuCountCell, MenuRowLabel } from '#ui/components/menus/menu-labels.tsx'
import { SearchableSubContent } from '#ui/components/menus/searchable-sub-content.tsx'
import { optionLabel, optionToken, type FilterGroup, type FilterOption } from './facet-groups.ts'
import { listFacetSelection, summarizeFacetSelection, toggleFilter, withSelectedOptions } from './facet-selection.ts'
import styles from './filters.module.css'
import { OptionsSubmenu } from './options-submenu.tsx'

export interface FilterMenuProps {
  groups: readonly FilterGroup[]
  selected: readonly FilterToken[]
  onChange: (filters: FilterToken[]) => void
  /** Alternatives, which only the search field can change. */
  anyOf: readonly AnyOfGroup[]
  onClearAll: () => void
  context: TaskQueryContext
}

/** More options than that are found by typing. */
const mostWithoutSearch = 8

/** What a list can be filtered by, as the items of a menu. It stays open while one chooses. */
export function FilterMenu({ groups, selected, onChange, anyOf, onClearAll, context }: FilterMenuProps) {
  const t = useTranslation()
  // Flags are taken out first because they are drawn as single checkboxes behind the submenus.
  // What remains goes into `lists`.
  const flags = groups.filter(({ isFlag }) => isFlag)
  // Emptiness is judged by the options that `withSelectedOptions` returns, not by those the group
  // came with. A group whose own list is empty therefore still appears if that call gives it
  // options.
  const lists = groups
    .filter((group) => !flags.includes(group))
    .map((group) => withSelectedOptions(group, selected))
    .filter(({ options }) => options.length > 0)
  const drawList = (group: FilterGroup) => (
    <FacetSubmenu key={group.key} group={group} selected={selected} onChange={onChange} context={context} />
  )
  // Sections stand in the order in which they first occur, and their groups needn't be neighbours
  // for that. The filter before it is what makes `section!` hold; groups without a section are
  // drawn directly in the menu.
  const sections = Map.groupBy(
    lists.filter(({ section }) => section !== undefined),
    ({ section }) => section!,
  )
  return (
    <>
      <DropdownMenuLabel>{t('dashboard.filter.title')}</DropdownMenuLabel>
      <DropdownMenuGroup>
        {lists.filter(({ section }) => section === undefined).map(drawList)}
        {[...sections].map(([section, ofSection]) => (
          <OptionsSubmenu key={section} label={section} value={countText(t, ofSection, selected)}>
            {ofSection.map(drawList)}
          </OptionsSubmenu>
        ))}
        {flags.flatMap((group) =>
          withSelectedOptions(group, selected).options.map((option) => (
            <FilterOptionItem key={group.key} group={group} option={option} selected={selected} onChange={onChange} />
          )),
        )}
      </DropdownMenuGroup>
      {anyOf.length > 0 && (
        <>
          <DropdownMenuSeparator />
          <AnyOfLines groups={groups} anyOf={anyOf} context={context} />
        </>
      )}
      {selected.length + anyOf.length > 0 && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem onSelect={onClearAll}>
            <X aria-hidden />
            {t('dashboard.empty.clearFilters')}
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}

/** How many conditions are set in a section. */
function countText(t: Translator, groups: readonly FilterGroup[], selected: readonly FilterToken[]) {
  // Tokens are counted, not groups: two tokens of one group in this section give 2.
  const keys = new Set(groups.map(({ key }) => key))
  const count = selected.filter((token) => keys.has(groupKeyOf(token))).length
  // Zero becomes `undefined`, so that the row of the section has no hint instead of a "0".
  return count > 0 ? count.toLocaleString(t.locale) : undefined
}

interface FacetProps extends Pick<FilterMenuProps, 'selected' | 'onChange'> {
  group: FilterGroup
}

/**
 * A group as a submenu, with its present choice summed up in the row that opens it. Items are
 * built from the options that match the typed text, and each item reports its own change through
 * `onChange`.
 */
function FacetSubmenu({ group, selected, onChange, context }: FacetProps & Pick<FilterMenuProps, 'context'>) {
  const t = useTranslation()
  // Emptied whenever the submenu closes, so that it opens with the full list the next time.
  const [query, setQuery] = useState('')
  const excluded = (value: string) => t('dashboard.filter.excludedValue', { value })
  const summary = summarizeFacetSelection(group, selected, context, excluded)
  // Without a summary both numbers count as 0. With 2 more included and 1 more excluded, the hint
  // is the label followed by "+3".
  const more = (summary?.moreIncluded ?? 0) + (summary?.moreExcluded ?? 0)
  // The label is searched, as it is what one sees; the token serves as the key. Whether there is a
  // search field depends on `group.options` and not on `items`: with 9 options of which 2 match,
  // the field must stay while somebody types in it.
  const items = group.options
    .filter((option) => matchesSearch(optionLabel(group, option), query))
    .map((option) => (
      <FilterOptionItem
        key={optionToken(group, option)}
        group={group}
        option={option}
        selected={selected}
        onChange={onChange}
      />
    ))
  const hint = summary && (more > 0 ? `${summary.label} +${more}` : summary.label)
  return (
    <DropdownMenuSub onOpenChange={(open) => !open && setQuery('')}>
      <DropdownMenuSubTrigger>
        <MenuRowLabel label={group.label} hint={hint} />
      </DropdownMenuSubTrigger>
      {group.options.length > mostWithoutSearch ? (
        <SearchableSubContent
          parts={dropdownMenuParts}
          query={query}
          onQuery={setQuery}
          placeholder={t('dashboard.filter.search')}
        >
          {items.length > 0 ? items : <DropdownMenuItem disabled>{t('dashboard.filter.nothing')}</DropdownMenuItem>}
        </SearchableSubContent>
      ) : (
        <DropdownMenuSubContent>{items}</DropdownMenuSubContent>
      )}
    </DropdownMenuSub>
  )
}

/**
 * An option has three states, told by two tokens: `token` in `selected` means included, the same
 * with a `!` before it means excluded, and neither means unset. The tick stands for inclusion
 * alone, so an excluded option is unticked and is told by its label.
 */
function FilterOptionItem({ group, option, selected, onChange }: FacetProps & { option: FilterOption }) {
  const t = useTranslation()
  const label = optionLabel(group, option)
  const token = optionToken(group, option)
  // Serves both as the spoken description of the item and as the label of the button. Where a
  // group can't exclude, it is `undefined`, which leaves out both.
  const exclusion = group.excludable ? `${t('dashboard.filter.exclude', { value: label })} (Shift+Enter)` : undefined
  const isExcluded = selected.includes(`!${token}`)
  // The key and the button both end here, so that they can't drift apart.
  const exclude = () => onChange(toggleFilter(selected, `!${token}`))
  // Preventing the default of `onSelect` is what keeps the menu open after a choice. `textValue`
  // gives the menu the bare label for typing ahead, without the count and the other content of the
  // row.
  const item = (
    <DropdownMenuCheckboxItem
      checked={selected.includes(token)}
      textValue={label}
      aria-description={exclusion}
      indicatorSide={group.isFlag ? 'right' : 'left'}
      className={styles.option}
      onSelect={(event) => event.preventDefault()}
      onCheckedChange={() => onChange(toggleFilter(selected, token))}
      onKeyDown={(event: KeyboardEvent) => {
        // Enter without Shift is left to the item, which then toggles the inclusion. For
        // Shift+Enter the default is prevented, as the same key press would otherwise choose the
        // item too.
        if (!group.excludable || event.key !== 'Enter' || !event.shiftKey) return
        event.preventDefault()
        exclude()
      }}
    >
      {option.color && <GroupSwatch color={option.color} />}
      {isExcluded ? <ExcludedValueLabel label={label} /> : <span className={styles.optionLabel}>{label}</span>}
      {option.warning && <TriangleAlert aria-hidden className={iconClass('sm', styles.warning)} />}
      {exclusion && <ExcludeOptionButton label={exclusion} isExcluded={isExcluded} onToggle={exclude} />}
      <MenuCountCell count={option.count} warn={option.warning !== undefined} />
    </DropdownMenuCheckboxItem>
  )
  // With `asChild` the item itself is the trigger, so no further element comes between the menu
  // and its item.
  if (!option.warning) return item
  return (
    <Tooltip>
      <TooltipTrigger asChild>{item}</TooltipTrigger>
      <TooltipContent side="right">{option.warning}</TooltipContent>
    </Tooltip>
  )
}

/**
 * The label is there twice: once for the eye, where the style alone marks it as excluded, and once
 * in words for screen readers. The visible one is hidden from them, or they would read both.
 */
export function ExcludedValueLabel({ label }: { label: string }) {
  const t = useTranslation()
  return (
    <span className={styles.excluded}>
      <span aria-hidden>{label}</span>
      <VisuallyHidden>{t('dashboard.filter.excludedValue', { value: label })}</VisuallyHidden>
    </span>
  )
}

interface ExcludeOptionButtonProps {
  label: string
  isExcluded: boolean
  onToggle: () => void
}

/** For the pointer alone: a screen reader reaches nothing within an item, and hears of the key. */
function ExcludeOptionButton({ label, isExcluded, onToggle }: ExcludeOptionButtonProps) {
  // `|| undefined` makes React leave the attribute out instead of writing "false", so a style for
  // `[data-excluded]` applies to excluded options alone.
  return (
    <span
      aria-hidden
      data-excluded={isExcluded || undefined}
      title={label}
      className={styles.exclude}
      // The item around it must not be chosen as well.
      onPointerUp={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation()
        onToggle()
      }}
    >
      <Ban className={iconClass('sm')} />
    </span>
  )
}

/**
 * Writes a line for each entry of `anyOf`. An entry is a list of sides, and a side is a list of
 * tokens.
 */
export function AnyOfLines({ groups, anyOf, context }: Pick<FilterMenuProps, 'groups' | 'anyOf' | 'context'>) {
  const t = useTranslation()
  const text = useAnyOfTexts()
  const exclusion = (value: string) => t('dashboard.filter.excludedValue', { value })
  return (
    <>
      <p className={styles.anyOf}>{text.readOnly}</p>
      {anyOf.map((sides) => {
        // Values within a side are joined by "and", the sides by "or", in the user's language.
        // Sides with the values A, B and with C thus read "A and B or C". An excluded value is put
        // into words before it is joined.
        const line = sides
          .map((side) =>
            listFacetSelection(groups, side, context)
              .map(({ value, excluded }) => (excluded ? exclusion(value) : value))
              .join(` ${text.and} `),
          )
          .join(` ${text.or} `)
        return (
          <p key={line} className={styles.anyOf}>
            {line}
          </p>
        )
      })}
    </>
  )
}

/** How alternatives read, which menus show and don't change. */
function useAnyOfTexts() {
  const t = useTranslation()
  return {
    readOnly: t('dashboard.filter.anyOfReadOnly'),
    or: t('dashboard.filter.anyOfOr'),
    and: t('dashboard.filter.anyOfAnd'),
  }
}
