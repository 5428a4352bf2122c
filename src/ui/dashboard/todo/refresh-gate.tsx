/*
 * Puts a gate around a refresh control that swaps it for a disabled look-alike while a cooldown
 * runs. The gate reads the cooldown and chooses between the real control and the blocked one,
 * which shows the seconds left in a tooltip. As that swap replaces the element in the page, the
 * gate also remembers whether it had the focus and gives it back afterwards. The to-do list's own
 * refresh button is one use of it.
 */
import { RefreshCw } from 'lucide-react'
import { useEffect, useLayoutEffect, useReducer, useRef, useState, type ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useIsProviderChanging } from '#ui/providers/data/connections/mutation-key.ts'
import { useProviderRefreshCooldown } from '#ui/providers/data/connections/refresh.ts'
import styles from './todo.module.css'

/** Counts down until everything may be read anew again. */
export function RefreshCooldownText({ unblocksAt }: { unblocksAt: number | undefined }) {
  const t = useTranslation()
  // The reducer ignores its state and reads the clock, so `tick` can be handed to the timer as it
  // is.
  const [now, tick] = useReducer(
    () => Date.now(),
    undefined,
    () => Date.now(),
  )
  // Renders once a second while mounted. The cleanup stops the timer when the tooltip's content
  // goes away.
  useEffect(() => {
    const timer = setInterval(tick, 1000)
    return () => clearInterval(timer)
  }, [])
  if (unblocksAt === undefined) return t('provider.refreshCooldownPending')
  // Rounds up and stops at 1: with 2400 ms left it says 3, and with the moment reached or just
  // past it still says 1 until the gate opens.
  return t('provider.refreshCooldown', { seconds: Math.max(1, Math.ceil((unblocksAt - now) / 1000)) })
}

interface ProviderRefreshGateProps {
  label: string
  busy?: boolean
  /** The control that reads everything anew. */
  children: ReactNode
}

/** Holds a refresh back for a moment after the last one. The control stays in its place, and says how long. */
export function ProviderRefreshGate({ label, busy = false, children }: ProviderRefreshGateProps) {
  const { blocked, unblocksAt } = useProviderRefreshCooldown()
  const isChanging = useIsProviderChanging()
  // While a refresh runs or a provider is being changed the real control stays, so that its own
  // busy look is seen in place of the countdown.
  const isBlocked = blocked && !isChanging && !busy
  const gate = useRef<HTMLSpanElement>(null)
  // A ref, since a change of it needs no render. Focus that moves to an element outside clears it;
  // a blur that leads nowhere keeps it, as the focus may have gone with the replaced control.
  const hadFocus = useRef(false)
  useLayoutEffect(() => {
    // Acts just when the focus was here and nothing else has taken it, so a swap in the background
    // never pulls the person away from another control.
    if (!hadFocus.current || !isFocusLost()) return
    gate.current?.querySelector<HTMLElement>(isBlocked ? '[role=button]' : 'button')?.focus()
  }, [isBlocked])
  return (
    <span
      ref={gate}
      className={styles.gate}
      onFocus={() => void (hadFocus.current = true)}
      onBlur={({ currentTarget, relatedTarget }) =>
        void (hadFocus.current = relatedTarget === null || currentTarget.contains(relatedTarget))
      }
    >
      {isBlocked ? (
        <BlockedRefreshControl label={label} unblocksAt={unblocksAt}>
          {children}
        </BlockedRefreshControl>
      ) : (
        children
      )}
    </span>
  )
}

interface BlockedRefreshControlProps {
  label: string
  unblocksAt: number | undefined
  children: ReactNode
}

/**
 * Used in the capture phase, so the event ends here before it reaches the control inside.
 */
const swallow = (event: { preventDefault: () => void; stopPropagation: () => void }) => {
  event.preventDefault()
  event.stopPropagation()
}

/**
 * Stays focusable with `aria-disabled`, because a truly disabled button could neither keep the
 * focus nor explain itself. The control inside is drawn for its looks alone: it is inert and
 * hidden from assistive technology. Tab and Escape are let through, so that the keyboard can leave
 * the control; other keys are swallowed.
 */
function BlockedRefreshControl({ label, unblocksAt, children }: BlockedRefreshControlProps) {
  const [isOpen, setOpen] = useState(false)
  return (
    <Tooltip open={isOpen} onOpenChange={setOpen}>
      <TooltipTrigger asChild>
        <span
          role="button"
          aria-label={label}
          aria-disabled="true"
          tabIndex={0}
          className={styles.blocked}
          onPointerDownCapture={swallow}
          onClickCapture={(event) => {
            swallow(event)
            // A finger can't hover.
            setOpen(true)
          }}
          onKeyDownCapture={(event) => event.key !== 'Tab' && event.key !== 'Escape' && swallow(event)}
        >
          <span inert aria-hidden>
            {children}
          </span>
        </span>
      </TooltipTrigger>
      <TooltipContent>
        <RefreshCooldownText unblocksAt={unblocksAt} />
      </TooltipContent>
    </Tooltip>
  )
}

interface RefreshTodoButtonProps {
  isRefreshing: boolean
  onRefresh: () => void
}

/**
 * `isRefreshing` goes to the gate as `busy` too, so that the spinner isn't replaced by the blocked
 * control if the cooldown starts during the refresh.
 */
export function RefreshTodoButton({ isRefreshing, onRefresh }: RefreshTodoButtonProps) {
  const t = useTranslation()
  const label = t('dashboard.todo.refresh')
  return (
    <ProviderRefreshGate label={label} busy={isRefreshing}>
      <IconButton size="xs" label={label} disabled={isRefreshing} onClick={onRefresh}>
        <RefreshCw aria-hidden className={isRefreshing ? spinning : undefined} />
      </IconButton>
    </ProviderRefreshGate>
  )
}
