import { memo, useRef, useState } from 'react'
import { ariaKeyShortcuts } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform, matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import { QuerySuggestionInput, type QuerySuggestionInputProps } from './query/query-input.tsx'

/** Where a person types what the dashboard is to show: words, and filters as `repo:web is:starred`. */
export const DashboardSearchField = memo(function DashboardSearchField(props: Omit<QuerySuggestionInputProps, 'ref'>) {
  const { onKeyDown, className, ...others } = props
  const t = useTranslation()
  const field = useRef<HTMLInputElement>(null)
  const [isTipOpen, setTipOpen] = useState(false)
  const combo = useEffectiveCombo('dashboard-find')
  const find = () => {
    field.current?.focus()
    field.current?.select()
  }
  useAppCommand('dashboard-find', find)
  useAppCommand('dashboard-find-slash', find)
  // Whoever types has no use for it.
  const mayOpen = () => props.value === '' && document.activeElement !== field.current
  return (
    <Tooltip open={isTipOpen} onOpenChange={(open) => setTipOpen(open && mayOpen())}>
      <TooltipTrigger asChild>
        <div className={className}>
          <QuerySuggestionInput
            aria-label={t('dashboard.search.label')}
            aria-keyshortcuts={combo ? ariaKeyShortcuts(combo, isMacPlatform()) : undefined}
            placeholder={t('dashboard.search.label')}
            {...others}
            ref={field}
            onKeyDown={(event) => {
              onKeyDown?.(event)
              if (event.defaultPrevented || !combo || !matchesCombo(event, combo)) return
              event.preventDefault()
              event.currentTarget.select()
            }}
          />
        </div>
      </TooltipTrigger>
      <TooltipContent>
        <ShortcutLabel shortcut="dashboard-find">{props['aria-label'] ?? t('dashboard.search.label')}</ShortcutLabel>
      </TooltipContent>
    </Tooltip>
  )
})
