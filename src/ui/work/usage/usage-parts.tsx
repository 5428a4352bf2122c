/*
 * Supplies the pieces that the usage card and its error states are put together from, and the menu
 * item that turns usage reading on. The blocks turn figures of a snapshot into text and, where
 * there is a limit, a bar. The refresh and error parts keep no state about the reading: the caller
 * passes in the callbacks and whether a refresh is running. Turning usage on goes through the
 * app's settings instead of a callback.
 */
import { CircleAlert, Gauge, RotateCw } from 'lucide-react'
import type { ComponentType } from 'react'
import type { UsageBalance, UsageSnapshot } from '#common/agents/usage.ts'
import { settings } from '#contract/settings/values.ts'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { HoverCard, HoverCardAnchor, HoverCardPanel } from '#ui/components/primitives/hover-cards/hover-card.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { floatingSurface } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { normalizePercent, ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { formatIncluded, formatPercent, formatPlanBalance } from './usage-text.ts'
import styles from './usage.module.css'

/** What was used beyond the plan, and its cost. */
export function ExtraUsageBlock({ extraUsage }: { extraUsage: NonNullable<UsageSnapshot['extraUsage']> }) {
  const t = useTranslation()
  const { usedCredits, monthlyLimit } = extraUsage
  // Rounds to at most two decimals in the person's locale and adds no currency: 12.5 stays "12.5"
  // in English.
  const amount = (value: number) => new Intl.NumberFormat(t.locale, { maximumFractionDigits: 2 }).format(value)
  // Null means that the amount isn't known. The dash keeps it apart from a real 0.
  const used = usedCredits === null ? '–' : amount(usedCredits)
  // 12.5 used of a limit of 50 gives 25 per cent. The share is null, and the bar left out, when
  // either figure is missing or the limit is 0, which would mean dividing by zero.
  const share =
    usedCredits !== null && monthlyLimit !== null && monthlyLimit > 0
      ? normalizePercent((usedCredits / monthlyLimit) * 100)
      : null
  return (
    <section className={styles.block}>
      <h4>{t('chat.usage.extraUsageLabel')}</h4>
      <p>
        {monthlyLimit === null
          ? t('chat.usage.extraUsedOnly', { used })
          : t('chat.usage.extraUsed', { used, limit: amount(monthlyLimit) })}
        {monthlyLimit === null && <small> {t('chat.usage.noLimit')}</small>}
      </p>
      {share !== null && (
        <ProgressBar percent={share} label={t('chat.usage.extraProgressLabel', { percent: formatPercent(t, share) })} />
      )}
    </section>
  )
}

export function PlanBalanceBlock({ balance }: { balance: UsageBalance }) {
  const t = useTranslation()
  // Can come back empty, and then the line below the balance is left out.
  const included = formatIncluded(t, balance)
  return (
    <section className={styles.block}>
      <h4>{balance.planName ?? t('chat.usage.planLabel')}</h4>
      <p>{formatPlanBalance(t, balance)}</p>
      {included && <small>{included}</small>}
    </section>
  )
}

interface RefreshProps {
  onRefresh: () => void
  refreshing: boolean
}

/**
 * While a refresh runs, the button ignores clicks and reports itself as busy. It isn't disabled,
 * so it keeps the keyboard focus.
 */
export function UsageRefreshButton({ onRefresh, refreshing }: RefreshProps) {
  const t = useTranslation()
  return (
    <IconButton
      size="xs"
      label={t('chat.usage.refresh')}
      aria-busy={refreshing || undefined}
      onClick={() => refreshing || onRefresh()}
    >
      <RotateCw aria-hidden className={refreshing ? spinning : undefined} />
    </IconButton>
  )
}

/**
 * Both actions are optional. A caller that can neither refresh nor sign in gets the message alone,
 * without an empty row of buttons.
 */
interface UsageErrorProps extends Partial<RefreshProps> {
  message: string
  onSignIn?: (() => void) | undefined
}

/**
 * `refreshing` defaults to false for callers that pass no refresh state, as `RefreshProps` is
 * taken over only in part.
 */
export function UsageErrorPanel({ message, onRefresh, onSignIn, refreshing = false }: UsageErrorProps) {
  const t = useTranslation()
  return (
    <div className={styles.block}>
      <p>{message}</p>
      {(onRefresh ?? onSignIn) && (
        <div className={styles.actions}>
          {onRefresh && <UsageRefreshButton onRefresh={onRefresh} refreshing={refreshing} />}
          {onSignIn && (
            <Button size="xs" onClick={onSignIn}>
              {t('chat.usage.error.signIn')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}

/**
 * The trigger is a bare icon, so the message is also its accessible name and a screen reader can
 * tell the error before the popover opens. All props go on to the panel, which offers the actions.
 */
export const UsageErrorButton = (props: UsageErrorProps) => (
  <Popover>
    <PopoverTrigger asChild>
      <Button variant="quiet" size="xs" iconOnly aria-label={props.message} data-usage-error="">
        <CircleAlert aria-hidden />
      </Button>
    </PopoverTrigger>
    <PopoverContent align="end" aria-label={props.message} className={styles.card}>
      <UsageErrorPanel {...props} />
    </PopoverContent>
  </Popover>
)

/**
 * Offers no refresh or sign-in, unlike the error button: the meter shows it for an account whose
 * usage is unsupported. The explanation can be pinned with a click, so it doesn't depend on
 * hovering.
 */
export function UsageUnavailableBadge() {
  const t = useTranslation()
  return (
    <HoverCard pinOnClick>
      <HoverCardAnchor>
        <Button variant="quiet" size="xs" data-usage-unavailable="">
          {t('chat.usage.unavailable.label')}
        </Button>
      </HoverCardAnchor>
      <HoverCardPanel className={mergeClassNames(floatingSurface, styles.card)}>
        {t('chat.usage.unavailable.tooltip')}
      </HoverCardPanel>
    </HoverCard>
  )
}

/**
 * Returns a function for event handlers. It starts the change and returns at once, so a caller
 * can't tell from it whether the setting was saved.
 */
export function useTurnOnUsageChecks(): () => void {
  const { mutate } = useSetSetting()
  // The setting takes its value as text, hence 'true' in quotes and not a boolean.
  return () => mutate({ key: settings['agents.token-usage'].key, value: 'true' })
}

/**
 * Turns on the reading of usage. It stands once below a menu's accounts, and leaves the menu open, which then shows
 * their usage.
 */
export function TurnOnUsageChecksButton({ Item }: { Item: ComponentType<MenuItemProps> }) {
  const t = useTranslation()
  const turnOn = useTurnOnUsageChecks()
  return (
    <Item
      onSelect={(event) => {
        // Selecting an item closes its menu by default. Preventing that has to happen here, during
        // the event.
        event.preventDefault()
        turnOn()
      }}
    >
      <Gauge aria-hidden className={iconClass()} />
      {t('chat.usage.turnOnChecks')}
    </Item>
  )
}
