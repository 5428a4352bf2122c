/*
 * Draws a row's buttons as a toolbar with a single roving tab stop, between which the arrow keys
 * move. The id of the focused button is the one piece of state: focus sets it, and leaving the
 * toolbar clears it, so that the next visit starts at the first button that can run. What the
 * buttons do comes ready made in `actions`.
 */
import { useState, type KeyboardEvent } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './list.module.css'

export interface RowAction {
  id: string
  /** In the tooltip. */
  label: string
  ariaLabel: string
  hint?: string | undefined
  icon: IconComponent
  busy?: boolean
  disabled?: boolean
  run: () => void
}

interface RowToolbarProps {
  path: string
  actions: readonly RowAction[]
  /** The row is the list's tab stop; otherwise none of its buttons is one. */
  isReachable: boolean
}

const canRun = ({ busy, disabled }: RowAction) => !busy && !disabled

/** What can be done with one row. */
export function RowToolbar({ path, actions, isReachable }: RowToolbarProps) {
  const t = useTranslation()
  const [focusedId, setFocusedId] = useState<string>()
  // Has to follow the hooks, which React needs to run in the same order on each render.
  if (actions.length === 0) return null
  // The focused button stays the stop even when it turns busy, so the focus isn't lost on a click.
  // If its id is gone, the first that can run takes over; if none can, there is no stop and Tab
  // passes the toolbar by.
  const stop = actions.find(({ id }) => id === focusedId) ?? actions.find(canRun)
  return (
    <TooltipProvider delayDuration={120} skipDelayDuration={300} disableHoverableContent>
      <span
        role="toolbar"
        aria-orientation="horizontal"
        aria-label={t('changesOverlay.rowActions', { path })}
        className={styles.toolbar}
        onBlur={({ currentTarget, relatedTarget }) => {
          // Going from one button to the next blurs as well, but then the target is still inside.
          // When the focus goes nowhere the target is null, which is not contained, and the id is
          // cleared.
          if (!currentTarget.contains(relatedTarget)) setFocusedId(undefined)
        }}
        onKeyDown={(event: KeyboardEvent<HTMLSpanElement>) => {
          const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
          if (step !== undefined) {
            const buttons = [...event.currentTarget.querySelectorAll('button')]
            // There is no wrapping around: from the first of three, index -1 finds no button, and
            // from the last, index 3 doesn't either, so the focus stays.
            buttons[buttons.findIndex((button) => button === document.activeElement) + step]?.focus()
            event.preventDefault()
          }
          // The keys of the list are not meant.
          if (event.key !== 'Escape' && event.key !== 'Tab') event.stopPropagation()
        }}
      >
        {actions.map((action) => {
          const { id, label, ariaLabel, hint, icon: Icon, busy = false } = action
          return (
            <Tooltip key={id}>
              <TooltipTrigger asChild>
                <Button
                  data-action-id={id}
                  variant="ghost"
                  size="xs"
                  iconOnly
                  aria-label={ariaLabel}
                  aria-busy={busy || undefined}
                  aria-disabled={!canRun(action)}
                  tabIndex={isReachable && action === stop ? 0 : -1}
                  className={mergeClassNames(busy && styles.busy)}
                  onFocus={() => setFocusedId(id)}
                  onClick={action.run}
                >
                  <Icon />
                </Button>
              </TooltipTrigger>
              <TooltipContent>
                {label}
                {hint && <small className={styles.hint}>{hint}</small>}
              </TooltipContent>
            </Tooltip>
          )
        })}
      </span>
    </TooltipProvider>
  )
}
