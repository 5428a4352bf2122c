/*
 * Draws the search field of the dashboard with its tooltip and its keyboard shortcuts. The outer
 * component holds the ref to the input and the state of the tooltip, while the inner one turns the
 * current search into text and reports a changed search through onSearch. Both use the same ref,
 * so the commands can reach the input from outside.
 */
import { useRef, useState, type RefObject } from 'react'
import type { TaskFilterState } from '#common/task-query/tokens.ts'
import { ariaKeyShortcuts } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform, matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import type { TaskSearch } from '../model/search/task-filters.ts'
import { QuerySuggestionInput } from './query/query-input.tsx'
import { useQueryText } from './query/use-query-text.ts'
import type { FilterSource } from './use-filter-source.ts'

interface SearchedQuery {
  /** What the list shows. */
  search: TaskSearch
  source: FilterSource
  onSearch: (search: TaskFilterState) => void
}

interface DashboardSearchFieldProps extends SearchedQuery {
  label: string
  className: string | undefined
}

/** Where a person types what the dashboard is to show: words, and filters as `repo:web is:starred`. */
export function DashboardSearchField({ label, className, ...query }: DashboardSearchFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const [isTipOpen, setTipOpen] = useState(false)
  // Selects the old query after focusing, so that the next letter replaces it. Two commands lead
  // here.
  const find = () => {
    field.current?.focus()
    field.current?.select()
  }
  useAppCommand('dashboard-find', find)
  useAppCommand('dashboard-find-slash', find)
  // Whoever types has no use for it.
  const mayOpen = () => field.current?.value === '' && document.activeElement !== field.current
  return (
    <Tooltip open={isTipOpen} onOpenChange={(open) => setTipOpen(open && mayOpen())}>
      <TooltipTrigger asChild>
        <div className={className}>
          <QueryField {...query} label={label} field={field} />
        </div>
      </TooltipTrigger>
      <TooltipContent>
        <ShortcutLabel shortcut="dashboard-find">{label}</ShortcutLabel>
      </TooltipContent>
    </Tooltip>
  )
}

interface QueryFieldProps extends SearchedQuery {
  label: string
  field: RefObject<HTMLInputElement | null>
}

/** The field, which owns its text, so that a letter draws nothing else. */
function QueryField({ search, source, onSearch, label, field }: QueryFieldProps) {
  // May be missing; then no shortcut is announced and the key handler below does nothing.
  const combo = useEffectiveCombo('dashboard-find')
  return (
    <QuerySuggestionInput
      {...useQueryText(search, source.context, onSearch)}
      source={source}
      aria-label={label}
      aria-keyshortcuts={combo ? ariaKeyShortcuts(combo, isMacPlatform()) : undefined}
      placeholder={label}
      ref={field}
      onKeyDown={(event) => {
        // Covers the shortcut pressed inside the field: the browser's own action for these keys is
        // held back, and the whole text is selected.
        if (!combo || !matchesCombo(event, combo)) return
        event.preventDefault()
        event.currentTarget.select()
      }}
    />
  )
}
