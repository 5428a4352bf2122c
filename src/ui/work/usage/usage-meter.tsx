/*
 * Draws how much of an account's plan is used, either as a button that opens a card with details
 * or as a small cell for lists. Both leave out windows whose reset time has passed, and both
 * prefer the windows of the whole plan for their bars. When the usage holds a credit that would
 * reset something, the card hands it with its snapshot to the outer component, which keeps the two
 * in state and shows the redemption dialog next to the meter.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { isPlanWindow, type ResetCredit, type UsageResult } from '#common/agents/usage.ts'
import type { UsageSnapshot, UsageWindow } from '#common/agents/usage.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { HoverCard, HoverCardAnchor, HoverCardPanel } from '#ui/components/primitives/hover-cards/hover-card.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { floatingSurface } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { normalizePercent, ProgressBar, UsageBars } from '#ui/components/surfaces/meters.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { adapterAuthStatusQuery } from '../agents/adapter-queries.ts'
import { messageAgeText } from '../time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useAgentUsageAutoRefresh } from './auto-refresh.ts'
import { usageFreshness } from './freshness.ts'
import { assessUsagePace } from './pace.ts'
import { RedeemUsageResetDialog } from './redeem-dialog.tsx'
import { offeredCredit, windowsOfCredit } from './redeem-reset.ts'
import {
  ExtraUsageBlock,
  PlanBalanceBlock,
  UsageErrorButton,
  UsageRefreshButton,
  UsageUnavailableBadge,
} from './usage-parts.tsx'
import { formatPaceValue, formatPercent, usageErrorMessage, windowLabel } from './usage-text.ts'
import { useAgentUsage, useUsageRefresh, useUsageSupport } from './use-agent-usage.ts'
import styles from './usage.module.css'

interface AccountUsageMeterProps {
  adapterId: string
  accountId: string | null
  /** The account's name for the person. */
  accountName: string
  onSignIn?: (() => void) | undefined
}

/**
 * How much of an account's plan is used, kept current while it is shown. Draws nothing for agents that don't report it.
 */
export function AccountUsageMeter(props: AccountUsageMeterProps) {
  const { accountId, accountName } = props
  // Kept here rather than in `UsageMeter`, which draws no card once the snapshot is null. A failed
  // redemption can empty the snapshot, and a dialog inside the card would then vanish before the
  // person could read the error or try again.
  const [spent, spend] = useState<SpentCredit | null>(null)
  return (
    <>
      <UsageMeter {...props} onSpend={spend} />
      {spent && <RedeemUsageResetDialog {...spent} {...{ accountId, accountName }} onClose={() => spend(null)} />}
    </>
  )
}

interface SpentCredit {
  /**
   * The snapshot at the moment of the click. The dialog falls back on it while the cache holds
   * none.
   */
  snapshot: UsageSnapshot
  credit: ResetCredit
}

interface UsageMeterProps extends AccountUsageMeterProps {
  onSpend: (credit: SpentCredit) => void
}

function UsageMeter({ adapterId, accountId, accountName, onSignIn, onSpend }: UsageMeterProps) {
  const t = useTranslation()
  const now = useNow()
  const { supportsUsage, usageEnabled } = useUsageSupport([adapterId])
  const isShown = supportsUsage(adapterId)
  // Support alone decides whether the meter may be drawn. Reading also needs the person's setting.
  const isRead = isShown && usageEnabled
  // The owner has to be known before the live read below, which takes it as an argument.
  const owner = useUsageOwner(adapterId, accountId, isRead)
  const { data } = useAgentUsage(adapterId, accountId, isRead, 'live', owner)
  const { refresh, refreshing } = useUsageRefresh(adapterId, accountId, {
    onError: ({ message: reason }) => toast.error({ title: t('chat.usage.refreshFailed'), message: reason }),
  })
  // Stands after all hooks, since React needs them to run in the same order on every render.
  if (!isShown || !data) return null

  const { snapshot, error } = data
  // Used twice: as the whole content when there is no snapshot, and as a note at the foot of the
  // card when an error comes along with a snapshot.
  const message = error && usageErrorMessage(t, error, accountName)
  // Without a snapshot there are three cases: an unsupported account gets a badge, another error
  // gets a button with its message, and no error draws nothing.
  if (!snapshot) {
    if (error?.code === 'unsupported') return <UsageUnavailableBadge />
    return message ? <UsageErrorButton {...{ message, onSignIn, refreshing }} onRefresh={refresh} /> : null
  }
  // May be empty when all windows have ended. The button then gets a single bar at 0, so that the
  // card can still be opened.
  const bars = planWindows(snapshot, now).map(({ usedPct }) => usedPct)
  const credit = offeredCredit(snapshot)
  // A credit isn't offered when it would reset nothing. One that names only `five_hour` disappears
  // from the card as soon as the five-hour window has ended, even if the weekly one is full.
  const canReset = credit !== undefined && windowsOfCredit(snapshot, credit, now).length > 0
  return (
    <HoverCard openDelay={120} pinOnClick>
      <HoverCardAnchor>
        <Button
          variant="ghost"
          size="sm"
          iconOnly
          aria-label={t('chat.usage.label', { account: accountName })}
          className={mergeClassNames(usageFreshness(snapshot, now) === 'stale' && styles.ghosted)}
        >
          <UsageBars bars={bars.length > 0 ? bars : [0]} ariaLabel="" decorative />
        </Button>
      </HoverCardAnchor>
      <HoverCardPanel align="end" sideOffset={6} className={mergeClassNames(floatingSurface, styles.card)}>
        <header className={styles.head}>
          <h3>{accountName}</h3>
          <UsageRefreshButton onRefresh={refresh} refreshing={refreshing} />
        </header>
        <UsageDetails result={{ ...data, snapshot }} now={now} />
        {canReset && (
          <div className={styles.credits}>
            <span>{t('chat.usage.redeem.available', { count: snapshot.resetCredits?.availableCount ?? 1 })}</span>
            <Button size="xs" onClick={() => onSpend({ snapshot, credit })}>
              {t('chat.usage.redeem.use')}
            </Button>
          </div>
        )}
        {message && <p className={styles.quiet}>{message}</p>}
      </HoverCardPanel>
    </HoverCard>
  )
}

/** Whose plan the account uses now; undefined for agents that don't report it. */
function useUsageOwner(adapterId: string, accountId: string | null, enabled: boolean): string | null | undefined {
  // The live read needs the owner as input, so the hint whether there is one comes from a separate
  // cached read.
  const { data: usage } = useAgentUsage(adapterId, accountId, enabled, 'cached')
  // Only undefined means that the agent doesn't report an owner. Null counts as told.
  const isTold = usage?.usageOwner !== undefined
  // The sign-in status is asked for only when the usage names an owner, which spares other agents
  // the call.
  const { data: status } = useQuery({
    ...adapterAuthStatusQuery(useBackendClient(), adapterId, accountId),
    enabled: enabled && isTold,
  })
  // The owner comes from the sign-in status, not from the usage, which may have been read under an
  // earlier plan. It is also undefined until that status has loaded.
  return isTold ? status?.usageOwner : undefined
}

/** The windows that haven't been reset since they were read. */
const shownWindows = ({ windows }: UsageSnapshot, now: number) =>
  windows.filter(({ resetAt }) => resetAt === null || resetAt > now)

/**
 * The windows that count for the whole plan, if the agent reports any: a window of one model says nothing of the
 * others.
 */
function planWindows(snapshot: UsageSnapshot, now: number): UsageWindow[] {
  // Ended windows go first, so a plan window that has ended doesn't keep the others from being
  // shown. With windows at 40, 30 and 100 of which `isPlanWindow` accepts the first two, the
  // result is 40 and 30. If it accepts none, all three stay.
  const windows = shownWindows(snapshot, now)
  const ofPlan = windows.filter(isPlanWindow)
  return ofPlan.length > 0 ? ofPlan : windows
}

/**
 * Lists all current windows, also those of single models that the bars on the button leave out.
 */
function UsageDetails({ result, now }: { result: UsageResult & { snapshot: UsageSnapshot }; now: number }) {
  const t = useTranslation()
  const { snapshot } = result
  const { extraUsage, fetchedAt, planBalance } = snapshot
  // A `fetchedAt` of 0 gives false and no age line, where formatting it would tell of a reading
  // from 1970.
  const age = fetchedAt > 0 && messageAgeText(t, new Date(fetchedAt).toISOString(), now)
  return (
    <>
      {shownWindows(snapshot, now).map((window) => {
        const { resetAt, usedPct } = window
        // The text uses the normalized percentage, while the tone of the bar goes by the raw one
        // and turns to danger from 100 upwards.
        const percent = formatPercent(t, normalizePercent(usedPct))
        // Can be missing, in which case the paragraph below falls back on the plain percentage
        // used.
        const value = formatPaceValue(t, { usedPct, resetAt, pace: assessUsagePace(window, fetchedAt, now), now })
        // Serves as the React key too. The kind wouldn't do, since a weekly window of the plan and
        // one of a model are both `7d`.
        const label = windowLabel(t, window)
        return (
          <section key={label} className={styles.block}>
            <h4>{label}</h4>
            <ProgressBar percent={usedPct} tone={usedPct >= 100 ? 'danger' : 'brand'} label={`${label}, ${percent}`} />
            <p className={styles.quiet}>{value ?? t('chat.usage.used', { percent })}</p>
          </section>
        )
      })}
      {extraUsage && <ExtraUsageBlock extraUsage={extraUsage} />}
      {planBalance && <PlanBalanceBlock balance={planBalance} />}
      {age && <small className={styles.quiet}>{t('chat.usage.stale', { when: age })}</small>}
    </>
  )
}

interface UsageCellProps {
  adapterId: string
  accountId: string | null
  /** Whether the agent reports usage. */
  shown: boolean
  /** Whether the person lets Orvane read usage. */
  usageEnabled: boolean
}

/** The usage of an account as small bars, for lists of accounts. Draws nothing where usage isn't read. */
export function AccountUsageSlot({ adapterId, accountId, shown, usageEnabled }: UsageCellProps) {
  const t = useTranslation()
  const now = useNow()
  const { data, isPending } = useAgentUsageAutoRefresh(adapterId, accountId, {
    enabled: shown && usageEnabled,
    refresh: true,
  })
  const { refreshing } = useUsageRefresh(adapterId, accountId)
  // Has to come before the pending check: a query that is turned off and has no data stays
  // pending, so the placeholder would never go away.
  if (!shown || !usageEnabled) return null
  // A refresh hides the old figures as well, so the cell shows either settled numbers or the
  // placeholder.
  if (isPending || refreshing) return <span aria-hidden className={styles.skeleton} />
  // A failed read without a snapshot ends up as an empty list, so the cell shows no error and
  // stays blank.
  const windows = data?.snapshot ? planWindows(data.snapshot, now) : []
  if (windows.length === 0) return null
  // The text names the fullest window: 40 and 30 give 40 per cent. The list can't be empty here,
  // for which `Math.max` would return -Infinity.
  const highest = formatPercent(t, Math.max(...windows.map(({ usedPct }) => normalizePercent(usedPct))))
  return (
    <span className={styles.cell}>
      <UsageBars bars={windows.map(({ usedPct }) => usedPct)} ariaLabel="" decorative />
      {t('chat.usage.used', { percent: highest })}
    </span>
  )
}
